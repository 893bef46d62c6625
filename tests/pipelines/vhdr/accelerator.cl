#include "core/opencl/host_and_device.clh"

#undef LOCAL
#define LOCAL private   // each work item searches a block alone
#include "engines/registration/block_motion.clh"

constant sampler_t nearest = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;

static inline void copy_part(read_only image2d_t image, int left, int top, int width, int height,
                             BlockSample* to) {
    for (int i = 0; i < width * height; ++i)
        to[i] = convert_uchar_sat_rte(
            255 * read_imagef(image, nearest, (int2)(left + i % width, top + i / width)).x);
}

// Takes what the vendor's kernel takes. An item for each sample; the first one of a block searches it.
kernel void block_motion_estimate_tavix(ulong accelerator, read_only image2d_t source,
                                        read_only image2d_t reference, global const BlockVector* predictions,
                                        global BlockVector* vectors, global uint16_t* differences) {
    const int left = get_global_id(0), top = get_global_id(1);
    if (left % block_side || top % block_side || accelerator != 4711 || differences) return;
    const int i =
        top / block_side * ((get_image_width(source) + block_side - 1) / block_side) + left / block_side;
    const int dx = whole_sample(predictions[i].x), dy = whole_sample(predictions[i].y);
    BlockSample block[block_samples], vicinity[vicinity_width * vicinity_height];
    copy_part(source, left, top, block_side, block_side, block);
    copy_part(reference, left + dx - reach_across - 1, top + dy - reach_down - 1, vicinity_width,
              vicinity_height, vicinity);
    uint64_t best = ~(uint64_t)0;
    for (int column = 0; column < columns_tried; ++column)
        for (int row = 0; row < rows_tried; ++row) {
            const Match place = {4 * (column + 1), 4 * (row + 1), 0};
            best = min(best, rank_of(difference_at(block, vicinity, place, 0, 1), column, row));
        }
    Match match = match_of(best);
    for (int step = 2; step > 0; --step) {
        int sums[8];
        for (int place = 0; place < 8; ++place)
            sums[place] = difference_at(block, vicinity, beside(match, step, place), 0, 1);
        match = better(match, step, sums);
    }
    vectors[i] = vector_of(match, dx, dy);
}
