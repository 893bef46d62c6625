// Scales planes to any size, as a whole or tile by tile: how a picture is cut changes no pixel.
//
// The caller asks for the sizes of a specification and of its buffers, sets the specification up once for a
// pair of sizes, and passes it to every call. It may be moved and copied.
#pragma once
#include "zel/core/operation.h"

struct ZelResizeSpec;

// Bytes for the specification and for the set-up of cubic and Lanczos ones. Nothing is resized with
// antialiasing yet.
using ZelResizeGetSize = ZelStatus(ZelSize src, ZelSize dst, int interpolation, int antialiasing,
                                   int* spec_size, int* init_buffer_size);
ZelResizeGetSize zelImgResizeGetSize_8u, zelImgResizeGetSize_16u;

using ZelResizeInit = ZelStatus(ZelSize src, ZelSize dst, ZelResizeSpec* spec);
ZelResizeInit zelImgResizeNearestInit_8u, zelImgResizeNearestInit_16u;
ZelResizeInit zelImgResizeLinearInit_8u, zelImgResizeLinearInit_16u;

// Bytes of the work buffer for tiles of this size
ZelStatus zelImgResizeGetBufferSize(const ZelResizeSpec* spec, ZelSize tile, int channels, int* buffer_size);

// `dst` points to the tile, `src` to the pixel where its source begins: floor(offset * (src length / dst
// length)) in both directions. The warning zelStsSizeWrn says that the tile was larger than the picture.
template <class Sample> using ResizeTile = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                     int dst_step, ZelPoint offset, ZelSize tile,
                                                     const ZelResizeSpec* spec, uint8_t* buffer);
ResizeTile<uint8_t> zelImgResizeNearest_8u_c1;
ResizeTile<uint16_t> zelImgResizeNearest_16u_c1;

// `border` is zelBorderReplicate or zelBorderInMemory. The latter reads one row and column beyond the source
// (two for cubic, as many as lobes for Lanczos), even where they have no weight. The border value isn't used.
template <class Sample> using ResizeTileWithBorder = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                               int dst_step, ZelPoint offset, ZelSize tile,
                                                               int border, const Sample* border_value,
                                                               const ZelResizeSpec* spec, uint8_t* buffer);
ResizeTileWithBorder<uint8_t> zelImgResizeLinear_8u_c1;
ResizeTileWithBorder<uint16_t> zelImgResizeLinear_16u_c1;
