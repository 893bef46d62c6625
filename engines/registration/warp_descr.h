#pragma once
#include "core/context.h"
#include "core/memory.h"
#include "engines/registration/motion.h"

// The grid by which the image-processing unit warps a frame: for every 64 columns and 32 rows of the result,
// where the frame shows that point.
struct ko_qv_warp_descr {
    static constexpr int most_columns = 8064;   // of a frame
    // The context must outlive the grid.
    ko_qv_warp_descr(const ko_qv_context* context, ZelSize frame);

    using Table = UnitMemory<int32_t>;

    static constexpr int row_length = 128;   // of a table, in entries
    int32_t table_width, table_height;       // in use
    Table x_coords, y_coords;                // in fractions of a pixel
    int32_t last_block_width, last_block_height;
    int32_t channel_height = 0;   // rows of the frame that a row of blocks needs, once there is a motion
};

// The format of its coordinates in HDR: 2 on units that want 10 fraction bits, 0 on others and without one
// (4 bits). In low light it is always 2.
int32_t ko_qv_isp_warp_mode(const ko_qv_acceleration_api* unit);
inline int fraction_bits(int32_t mode) { return mode == 2 ? 10 : 4; }

// Fills in the grid of a motion, as positions in the padded frame. False where the unit can't follow it: a
// corner moves too far, a vertex leaves the padded frame, or a row of blocks needs too few or too many rows.
bool ko_qv_warp_calc_coordinates(ko_qv_warp_descr& grid, ZelSize frame, const Motion& motion, int32_t mode);
