#include "engines/registration/block_motion.clh"

// Beyond the edges, the plane repeats them.
static inline void copy_part(global const uint8_t* samples, DevicePlane plane, int2 corner, int2 size,
                             local BlockSample* to) {
    for (int i = get_local_id(0); i < size.x * size.y; i += get_local_size(0))
        to[i] = samples[place(plane, clamp(corner.x + i % size.x, 0, plane.width - 1),
                              clamp(corner.y + i / size.x, 0, plane.height - 1))];
}

static inline uint64_t best_in_column(local const BlockSample* block, local const BlockSample* vicinity,
                                      int column) {
    uint64_t best = ~(uint64_t)0;
    for (int row = 0; row < rows_tried; ++row) {
        local const BlockSample* const from = vicinity + (row + 1) * vicinity_width + column + 1;
        ushort16 columns = 0;
        // All of the block's rows at once would take more registers than a GPU has.
#pragma unroll 4
        for (int y = 0; y < block_side; ++y) {
            const ushort16 a = vload16(y, block), b = vload16(0, from + y * vicinity_width);
            columns += max(a, b) - min(a, b);   // quicker than abs_diff on some devices
        }
        const ushort8 halves = columns.lo + columns.hi;
        const ushort4 quarters = halves.lo + halves.hi;
        const uint32_t difference = quarters.x + quarters.y + quarters.z + quarters.w;
        best = min(best, rank_of(difference, column, row));
    }
    return best;
}

// A group for each block
kernel void blocks_found(PLANE_ARGUMENTS(const uint8_t, samples), PLANE_ARGUMENTS(const uint8_t, other),
                         global const BlockVector* predictions, global BlockVector* found) {
    local BlockSample block[block_samples], vicinity[vicinity_width * vicinity_height];
    local uint64_t ranks[columns_tried];
    local int differences[2][8];
    local Match match;
    const int item = get_local_id(0), items = get_local_size(0);
    const int x = get_group_id(0), y = get_group_id(1), i = y * get_num_groups(0) + x;
    const int dx = whole_sample(predictions[i].x), dy = whole_sample(predictions[i].y);
    copy_part(samples, samples_plane, (int2)(x, y) * block_side, (int2)(block_side, block_side), block);
    copy_part(other, other_plane,
              (int2)(x * block_side + dx - reach_across - 1, y * block_side + dy - reach_down - 1),
              (int2)(vicinity_width, vicinity_height), vicinity);
    barrier(CLK_LOCAL_MEM_FENCE);

    for (int column = item; column < columns_tried; column += items)
        ranks[column] = best_in_column(block, vicinity, column);
    for (int place = item; place < 16; place += items) differences[place / 8][place % 8] = 0;
    barrier(CLK_LOCAL_MEM_FENCE);
    if (item == 0) {
        uint64_t best = ranks[0];
        for (int column = 1; column < columns_tried; ++column) best = min(best, ranks[column]);
        match = match_of(best);
    }
    for (int step = 2; step > 0; --step) {   // Each place has four parts.
        barrier(CLK_LOCAL_MEM_FENCE);
        for (int part = item; part < 32; part += items)
            atomic_add(&differences[step - 1][part % 8],
                       difference_at(block, vicinity, beside(match, step, part % 8), part / 8, 4));
        barrier(CLK_LOCAL_MEM_FENCE);
        if (item == 0) match = better(match, step, differences[step - 1]);
    }
    if (item == 0) found[i] = vector_of(match, dx, dy);
}
