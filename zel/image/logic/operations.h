// Combines the pixels of two images, or of an image and a constant: by their bits, their order or their
// transparency. Steps are the distances of rows in bytes.
#pragma once
#include "zel/core/operation.h"

ZEL_OPERATION(zelImgAndC_8u_c1, WithConstant<uint8_t>);
ZEL_OPERATION(zelImgXorC_8u_c1, WithConstant<uint8_t>);
ZEL_OPERATION(zelImgXorC_16u_c1, WithConstant<uint16_t>);
ZEL_OPERATION(zelImgAnd_8u_c1, TwoSources<uint8_t>);

// The same for pixels of any kind; `values` has a sample for each written channel.
enum ZelLogic : int32_t { zelLogicAnd, zelLogicOr, zelLogicXor };
ZEL_OPERATION(zelImgLogicC,
              ZelStatus(ZelLogic logic, int sample_bytes, ZelPixel pixel, const void* src, int src_step,
                        const void* values, void* dst, int dst_step, ZelSize roi));
ZEL_OPERATION(zelImgLogic,
              ZelStatus(ZelLogic logic, int sample_bytes, ZelPixel pixel, const void* src1, int src1_step,
                        const void* src2, int src2_step, void* dst, int dst_step, ZelSize roi));

// Bits that leave a sample are lost; a shift above 15 leaves 0.
ZEL_OPERATION(zelImgLShiftC_16u_c1, ZelStatus(const uint16_t* src, int src_step, uint32_t shift,
                                              uint16_t* dst, int dst_step, ZelSize roi));

// The smaller or larger of the two samples remains in the second image.
ZEL_OPERATION(zelImgMinEvery_8u_c1_i, OneSource<uint8_t>);
ZEL_OPERATION(zelImgMaxEvery_8u_c1_i, OneSource<uint8_t>);
ZEL_OPERATION(zelImgMinEvery_16u_c1_i, OneSource<uint16_t>);
ZEL_OPERATION(zelImgMaxEvery_16u_c1_i, OneSource<uint16_t>);

// How an image covers another one. Premultiplied samples contain their image's alpha already.
enum ZelAlphaType : int32_t {
    zelAlphaOver,
    zelAlphaIn,
    zelAlphaOut,
    zelAlphaAtop,
    zelAlphaXor,
    zelAlphaPlus,
    zelAlphaOverPremul,
    zelAlphaInPremul,
    zelAlphaOutPremul,
    zelAlphaAtopPremul,
    zelAlphaXorPremul,
    zelAlphaPlusPremul
};

// Alphas go from 0, transparent, to 255, opaque. Products are rounded down.
ZEL_OPERATION(zelImgAlphaCompC_8u_c1, ZelStatus(const uint8_t* src1, int src1_step, uint8_t alpha1,
                                                const uint8_t* src2, int src2_step, uint8_t alpha2,
                                                uint8_t* dst, int dst_step, ZelSize roi, ZelAlphaType type));
