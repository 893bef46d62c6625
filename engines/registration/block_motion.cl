#include "engines/registration/block_motion.clh"

CONSTANT_INT(group_size, 32);   // one work item for each column of positions, and one more

// Beyond the edges, the plane repeats them.
static inline void copy_part(global const uint8_t* samples, DevicePlane plane, int2 corner, int2 size,
                             local uint8_t* to) {
    for (int i = get_local_id(0); i < size.x * size.y; i += group_size)
        to[i] = samples[place(plane, clamp(corner.x + i % size.x, 0, plane.width - 1),
                              clamp(corner.y + i / size.x, 0, plane.height - 1))];
}

static inline uint64_t best_in_column(local const uint8_t* block, local const uint8_t* vicinity, int column) {
    uint64_t best = ~(uint64_t)0;
    for (int row = 0; row < rows_tried; ++row) {
        local const uint8_t* const from = vicinity + (row + 1) * vicinity_width + column + 1;
        ushort16 sums = 0;   // of the block's columns
        for (int y = 0; y < block_side; ++y) {
            const uchar16 a = vload16(y, block), b = vload16(0, from + y * vicinity_width);
            sums += convert_ushort16(max(a, b) - min(a, b));   // quicker than abs_diff on some devices
        }
        const ushort8 halves = sums.lo + sums.hi;
        const ushort4 quarters = halves.lo + halves.hi;
        const uint32_t difference = quarters.x + quarters.y + quarters.z + quarters.w;
        best = min(best, rank_of(difference, column, row));
    }
    return best;
}

// A group for each block
kernel void blocks_found(global const uint8_t* samples, DevicePlane plane,
                         global const uint8_t* other_samples, DevicePlane other,
                         global const BlockVector* predictions, global BlockVector* found) {
    local uint8_t block[block_samples], vicinity[vicinity_width * vicinity_height];
    local uint64_t ranks[group_size];
    local int differences[8];
    const int item = get_local_id(0), x = get_group_id(0), y = get_group_id(1), i = y * get_num_groups(0) + x;
    const int dx = whole_sample(predictions[i].x), dy = whole_sample(predictions[i].y);
    copy_part(samples, plane, (int2)(x, y) * block_side, (int2)(block_side, block_side), block);
    copy_part(other_samples, other,
              (int2)(x * block_side + dx - reach_across - 1, y * block_side + dy - reach_down - 1),
              (int2)(vicinity_width, vicinity_height), vicinity);
    barrier(CLK_LOCAL_MEM_FENCE);

    if (item < columns_tried) ranks[item] = best_in_column(block, vicinity, item);
    barrier(CLK_LOCAL_MEM_FENCE);
    uint64_t best = ranks[0];
    for (int column = 1; column < columns_tried; ++column) best = min(best, ranks[column]);
    Match match = match_of(best);
    for (int step = 2; step > 0; --step) {
        if (item < 8) differences[item] = difference_at(block, vicinity, beside(match, step, item));
        barrier(CLK_LOCAL_MEM_FENCE);
        match = better(match, step, differences);
        barrier(CLK_LOCAL_MEM_FENCE);
    }
    if (item == 0) found[i] = vector_of(match, dx, dy);
}
