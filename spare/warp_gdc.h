// The image-processing unit's two ways to warp a plane: in blocks of 64x32 samples, each filled from between
// the places where a grid has its corners. Positions beyond the source are an error.
#pragma once
#include "core/view.h"
#include "engines/registration/warp_descr.h"

// For grids with 4 fraction bits. `halvings` is 1 for colours of half the size, else 0. The source is the
// padded frame of the grid.
void warp_plane_gdc_v1(Plane<const uint8_t> src, const ko_qv_warp_descr& grid, int halvings,
                       Plane<uint8_t> dst);

enum class GdcInterpolation { nearest, nearest_mapped, bilinear, four_taps };
struct GdcSettings {
    GdcInterpolation interpolation = GdcInterpolation::bilinear;
    // The unit buffers 2048 samples of the source, for one line of a block or for one column. Errors call
    // that buffer WOI.
    bool by_columns = false;
    int performance_point = 0;   // 1 to 3 limit how steep blocks may be
    // For `four_taps` weights in 1/4096, by the fraction of a position; for `nearest_mapped` what stands for
    // a sample, found by its lower 2 bits and its upper 6
    const int32_t (*coefficients)[1024] = nullptr;
};
// For grids with 10 fraction bits. Blocks that the unit can't do are an error.
void warp_plane_gdc_v2(Plane<const uint8_t> src, const ko_qv_warp_descr& grid, int halvings,
                       Plane<uint8_t> dst, const GdcSettings& settings = {});
