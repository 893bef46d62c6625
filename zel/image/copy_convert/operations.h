// Copies pixels, changes their type or their layout. Steps are the distances of rows in bytes.
#pragma once
#include "zel/core/operation.h"

OneSource<uint8_t> zelImgCopy_8u_c1, zelImgCopy_8u_c4;
OneSource<uint16_t> zelImgCopy_16u_c1;
OneSource<float> zelImgCopy_32f_c1;

template <class Sample> using Fill = ZelStatus(Sample value, Sample* dst, int dst_step, ZelSize roi);
ZEL_OPERATION(zelImgSet_8u_c1, Fill<uint8_t>);
ZEL_OPERATION(zelImgSet_16u_c1, Fill<uint16_t>);
ZEL_OPERATION(zelImgSet_16s_c1, Fill<int16_t>);
ZEL_OPERATION(zelImgSet_32f_c1, Fill<float>);

// The source with a border around it: `top` rows above and `left` columns beside it, and what is left of
// dst_size. With the source already in place inside the destination (src == dst, both its first pixel), only
// the border is written.
template <class Sample> using CopyWithBorder = ZelStatus(const Sample* src, int src_step, ZelSize src_size,
                                                         Sample* dst, int dst_step, ZelSize dst_size, int top,
                                                         int left);
CopyWithBorder<uint8_t> zelImgCopyReplicateBorder_8u_c1;
CopyWithBorder<uint16_t> zelImgCopyReplicateBorder_16u_c1;
CopyWithBorder<int16_t> zelImgCopyReplicateBorder_16s_c1;
// Borders of one value are never added in place.
template <class Sample> using ConstBorder = ZelStatus(const Sample* src, int src_step, ZelSize src_size,
                                                      Sample* dst, int dst_step, ZelSize dst_size, int top,
                                                      int left, Sample value);
ConstBorder<uint8_t> zelImgCopyConstBorder_8u_c1;
ConstBorder<uint16_t> zelImgCopyConstBorder_16u_c1;
ConstBorder<int16_t> zelImgCopyConstBorder_16s_c1;

// Three planes become pixels of three samples.
template <class Sample> using FromPlanes = ZelStatus(const Sample* const src[3], int src_step, Sample* dst,
                                                     int dst_step, ZelSize roi);
ZEL_OPERATION(zelImgCopy_8u_p3c3, FromPlanes<uint8_t>);
ZEL_OPERATION(zelImgCopy_16u_p3c3, FromPlanes<uint16_t>);

// NV12 to packed 4:2:2 (Y0 U Y1 V) and back. An odd last column or row is left out; each chroma row serves
// two rows, and comes from the upper one.
ZEL_OPERATION(zelImgYuv420ToYuv422_8u_p2c2,
              ZelStatus(const uint8_t* luma, int luma_step, const uint8_t* chroma, int chroma_step,
                        uint8_t* dst, int dst_step, ZelSize roi));
ZEL_OPERATION(zelImgYuv422ToYuv420_8u_c2p2,
              ZelStatus(const uint8_t* src, int src_step, uint8_t* luma, int luma_step, uint8_t* chroma,
                        int chroma_step, ZelSize roi));

// Samples are saturated to the other type.
template <class Source, class Destination> using Convert = OneSource<Source, Destination>;
ZEL_OPERATION(zelImgConvert_8u16u_c1, Convert<uint8_t, uint16_t>);
ZEL_OPERATION(zelImgConvert_8u16s_c1, Convert<uint8_t, int16_t>);
ZEL_OPERATION(zelImgConvert_8s16s_c1, Convert<int8_t, int16_t>);
ZEL_OPERATION(zelImgConvert_16u8u_c1, Convert<uint16_t, uint8_t>);
ZEL_OPERATION(zelImgConvert_16u8u_c3, Convert<uint16_t, uint8_t>);
ZEL_OPERATION(zelImgConvert_16s8u_c1, Convert<int16_t, uint8_t>);
ZEL_OPERATION(zelImgConvert_16u32s_c1, Convert<uint16_t, int32_t>);
ZEL_OPERATION(zelImgConvert_16s32s_c1, Convert<int16_t, int32_t>);
ZEL_OPERATION(zelImgConvert_16u32f_c1, Convert<uint16_t, float>);
ZEL_OPERATION(zelImgConvert_16s32f_c1, Convert<int16_t, float>);

// Times 2^-scale, rounded once, saturated. A NaN becomes 0.
template <class Source, class Destination>
using ConvertScaled = ZelStatus(const Source* src, int src_step, Destination* dst, int dst_step, ZelSize roi,
                                ZelRoundMode mode, int scale);
ZEL_OPERATION(zelImgConvert_32s16s_c1_sfs, ConvertScaled<int32_t, int16_t>);
ZEL_OPERATION(zelImgConvert_32s16u_c1_sfs, ConvertScaled<int32_t, uint16_t>);
ZEL_OPERATION(zelImgConvert_32f16s_c1_sfs, ConvertScaled<float, int16_t>);

// From the whole range of 16 bits to that of 8. With zelHintAccurate to the nearest code, else it may be one
// higher.
template <class Source> using ScaleTo8 = ZelStatus(const Source* src, int src_step, uint8_t* dst,
                                                   int dst_step, ZelSize roi, ZelHint hint);
ZEL_OPERATION(zelImgScale_16u8u_c1, ScaleTo8<uint16_t>);
ZEL_OPERATION(zelImgScale_16s8u_c1, ScaleTo8<int16_t>);

// Samples between two levels, the first of them included, become that interval's value, or move in a straight
// line to the value of the next level. Samples beyond the levels stay as they are.
template <class Sample> using Lut = ZelStatus(const Sample* src, int src_step, Sample* dst, int dst_step,
                                              ZelSize roi, const int32_t* values, const int32_t* levels,
                                              int level_count);
Lut<uint8_t> zelImgLut_8u_c1, zelImgLutLinear_8u_c1;
Lut<uint16_t> zelImgLut_16u_c1;

// Each new sample is the sum of the three old ones, weighted by a row of the matrix, and the row's last
// number, to the nearest integer.
ZEL_OPERATION(zelImgColorTwist_16s_p3,
              ZelStatus(const int16_t* const src[3], int src_step, int16_t* const dst[3], int dst_step,
                        ZelSize roi, const float* twist));   // 3 rows of 4

// Planes Y, U and V become R, G and B. An odd last column or row is left out, with the warning
// zelStsDoubleSize.
ZEL_OPERATION(zelImgYuv420ToRgb_8u_p3, ZelStatus(const uint8_t* const src[3], const int* src_steps,
                                                 uint8_t* const dst[3], int dst_step, ZelSize roi));
