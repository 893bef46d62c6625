// Scales planes to any size, as a whole or tile by tile: how a picture is cut changes no pixel.
//
// The caller asks for the sizes of a specification and of its buffers, sets the specification up once for a
// pair of sizes, and passes it to every call. It may be moved by any multiple of 64 bytes.
#pragma once
#include "zel/core/operation.h"

struct ZelResizeSpec;

// Bytes for the specification and for the set-up of cubic and Lanczos ones. There are sizes for antialiasing,
// but nothing is resized with it.
using ZelResizeGetSize = ZelStatus(ZelSize src, ZelSize dst, int interpolation, int antialiasing,
                                   int* spec_size, int* init_buffer_size);
ZelResizeGetSize zelImgResizeGetSize_8u, zelImgResizeGetSize_16u;

using ZelResizeInit = ZelStatus(ZelSize src, ZelSize dst, ZelResizeSpec* spec);
ZelResizeInit zelImgResizeNearestInit_8u, zelImgResizeNearestInit_16u;
ZelResizeInit zelImgResizeLinearInit_8u, zelImgResizeLinearInit_16u;
ZelResizeInit zelImgResizeSuperInit_8u, zelImgResizeSuperInit_16u;   // never larger than the source

// Any cubic of the family with the parameters B and C: 0 and 0.5 are sharp, 1 and 0 soft.
using ZelResizeCubicInit = ZelStatus(ZelSize src, ZelSize dst, float b, float c, ZelResizeSpec* spec,
                                     uint8_t* init_buffer);
ZelResizeCubicInit zelImgResizeCubicInit_8u, zelImgResizeCubicInit_16u;

// Lanczos windows have 2 or 3 lobes.
using ZelResizeLanczosInit = ZelStatus(ZelSize src, ZelSize dst, int lobes, ZelResizeSpec* spec,
                                       uint8_t* init_buffer);
ZelResizeLanczosInit zelImgResizeLanczosInit_8u, zelImgResizeLanczosInit_16u;

// Bytes of the work buffer for tiles of this size. Super-sampling may ask for hundreds of megabytes and use
// few: the buffer needn't be cleared.
ZelStatus zelImgResizeGetBufferSize(const ZelResizeSpec* spec, ZelSize tile, int channels, int* buffer_size);

// `dst` points to the tile, `src` to the pixel where its source begins. In doubles, and in both directions,
// that is for
//     nearest          floor(offset * src length / dst length)
//     super-sampling   the first pixel that the tile covers
//     all others       floor(offset * (src length / dst length)), which is now and then one less
// The warning zelStsSizeWrn says that the tile was larger than the picture.
template <class Sample> using ResizeTile = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                     int dst_step, ZelPoint offset, ZelSize tile,
                                                     const ZelResizeSpec* spec, uint8_t* buffer);
ResizeTile<uint8_t> zelImgResizeNearest_8u_c1, zelImgResizeSuper_8u_c1;
ResizeTile<uint16_t> zelImgResizeNearest_16u_c1, zelImgResizeSuper_16u_c1;

// `border` is zelBorderReplicate, to which sides in memory may be added, or zelBorderInMemory. On such sides
// one row or column beyond the source is read (two for cubic, as many as lobes for Lanczos), even where it
// has no weight, and between two of them the corner as well. The border value isn't used.
template <class Sample> using ResizeTileWithBorder = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                               int dst_step, ZelPoint offset, ZelSize tile,
                                                               int border, const Sample* border_value,
                                                               const ZelResizeSpec* spec, uint8_t* buffer);
ResizeTileWithBorder<uint8_t> zelImgResizeLinear_8u_c1, zelImgResizeCubic_8u_c1, zelImgResizeLanczos_8u_c1;
ResizeTileWithBorder<uint16_t> zelImgResizeLinear_16u_c1, zelImgResizeCubic_16u_c1,
    zelImgResizeLanczos_16u_c1;
