// Pyramids: a picture and its reductions. The record says how large each level is; the caller keeps the
// pictures.
#pragma once
#include <stdint.h>

#include "zel/core/status.h"
#include "zel/core/types.h"

struct ZelPyramid {
    uint8_t** pImage;   // null, until the caller sets it
    ZelSize* pRoi;
    double* pRate;   // size compared with the first level
    int* pStep;      // 0, until the caller sets it
    void* pState;
    int level;   // the last one. The arrays have one entry more.
};

// `rate` is how many times smaller each level is, above 1 and up to 10. There are at most `level` reductions,
// and none after the first picture of a single pixel.
ZelStatus zelImgPyramidCreate(ZelPyramid** pyramid, int level, ZelSize size, float rate);
ZelStatus zelImgPyramidFree(ZelPyramid* pyramid);   // not the caller's pictures

// The size of the next level: at rate 2 half, rounded up. Every side above 1 shrinks.
ZelStatus zelImgPyramidDownRoi(ZelSize src, ZelSize* dst, float rate);
// The smallest and the largest size that are reduced to this one
ZelStatus zelImgPyramidUpRoi(ZelSize size, ZelSize* smallest, ZelSize* largest, float rate);

// Reduces a plane by one level, and serves one call at a time.
struct ZelPyramidLayerDownState;

// For planes up to `largest`. They are smoothed with the kernel, of an odd number of taps from 3 on, along
// both axes and divided by its sum. `mode` is 2. A kernel that isn't symmetric gives the warning
// zelStsSymKernelExpected, and its first half counts.
ZelStatus zelImgPyramidLayerDownCreate_8u_c1(ZelPyramidLayerDownState** state, ZelSize largest, float rate,
                                             const int16_t* kernel, int kernel_size, int mode);
// Pixel x, y of the result lies at x * rate, y * rate. Its size is what zelImgPyramidDownRoi gives, and edges
// are mirrored.
ZelStatus zelImgPyramidLayerDown_8u_c1(const uint8_t* src, int src_step, ZelSize src_roi, uint8_t* dst,
                                       int dst_step, ZelSize dst_roi, ZelPyramidLayerDownState* state);
ZelStatus zelImgPyramidLayerDownFree_8u_c1(ZelPyramidLayerDownState* state);
