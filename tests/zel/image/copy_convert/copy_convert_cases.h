#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "tests/support/pixel_case.h"
#include "zel/image/copy_convert/operations.h"
#include "zel/vector/operations.h"

template <class D> D saturate(double value) {
    return static_cast<D>(
        std::clamp<double>(value, std::numeric_limits<D>::min(), std::numeric_limits<D>::max()));
}
template <class T> T same(T sample) { return sample; }

inline const OneSourceCase<uint8_t> copies_8u[] = {
    {"VecCopy_8u", rows_of<uint8_t>(zelVecCopy_8u), same<uint8_t>},
    {"Copy_8u", zelImgCopy_8u_c1, same<uint8_t>},
};
inline const OneSourceCase<uint16_t> copies_16u[] = {{"Copy_16u", zelImgCopy_16u_c1, same<uint16_t>}};
// Pixels of four channels have the size of an integer.
inline ZelStatus copy_8u_c4(const int32_t* src, int src_step, int32_t* dst, int dst_step, ZelSize roi) {
    return zelImgCopy_8u_c4(reinterpret_cast<const uint8_t*>(src), src_step, reinterpret_cast<uint8_t*>(dst),
                            dst_step, roi);
}
inline const OneSourceCase<int32_t> copies_32s[] = {
    {"VecCopy_32s", rows_of<int32_t>(zelVecCopy_32s), same<int32_t>},
    {"Copy_8u_c4", copy_8u_c4, same<int32_t>},
};
inline const OneSourceCase<float> copies_32f[] = {
    {"VecCopy_32f", rows_of<float>(zelVecCopy_32f), same<float>},
    {"Copy_32f", zelImgCopy_32f_c1, same<float>},
};

inline const OneSourceCase<uint8_t, uint16_t> from_8u_to_16u[] = {
    {"Convert_8u16u", zelImgConvert_8u16u_c1, same<int>}};
inline const OneSourceCase<uint8_t, int16_t> from_8u_to_16s[] = {
    {"Convert_8u16s", zelImgConvert_8u16s_c1, same<int>}};
inline const OneSourceCase<int8_t, int16_t> from_8s_to_16s[] = {
    {"Convert_8s16s", zelImgConvert_8s16s_c1, same<int>}};
inline const OneSourceCase<int32_t, double> from_32s_to_64f[] = {
    {"VecConvert_32s64f", rows_of<int32_t, double>(zelVecConvert_32s64f), same<double>}};
inline const OneSourceCase<uint16_t, uint8_t> from_16u_to_8u[] = {
    {"Convert_16u8u", zelImgConvert_16u8u_c1, saturate<uint8_t>},
    {"Scale_16u8u", with(zelImgScale_16u8u_c1, zelHintAccurate), [](int a) { return int(a / 257.0 + 0.5); }},
    {"Scale_16u8u fast", with(zelImgScale_16u8u_c1, zelHintNone),
     [](int a) { return int(a / 257.0 + 0.5) + (a % 257 == 128 && a < 32768); }},
};
inline const OneSourceCase<int16_t, uint8_t> from_16s_to_8u[] = {
    {"Convert_16s8u", zelImgConvert_16s8u_c1, saturate<uint8_t>},
    {"Scale_16s8u", with(zelImgScale_16s8u_c1, zelHintAccurate),
     [](int a) { return int((a + 32768) / 257.0 + 0.5); }},
    {"Scale_16s8u fast", with(zelImgScale_16s8u_c1, zelHintNone),
     [](int a) { return int((a + 32768) / 257.0 + 0.5) + ((a + 32768) % 257 == 128 && a < 0); }},
};
inline const OneSourceCase<uint16_t, int32_t> from_16u_to_32s[] = {
    {"Convert_16u32s", zelImgConvert_16u32s_c1, same<int>}};
inline const OneSourceCase<int16_t, int32_t> from_16s_to_32s[] = {
    {"Convert_16s32s", zelImgConvert_16s32s_c1, same<int>}};
inline const OneSourceCase<uint16_t, float> from_16u_to_32f[] = {
    {"Convert_16u32f", zelImgConvert_16u32f_c1, same<float>}};
inline const OneSourceCase<int16_t, float> from_16s_to_32f[] = {
    {"Convert_16s32f", zelImgConvert_16s32f_c1, same<float>}};

inline const OneSourceCase<int32_t, int16_t> from_32s_to_16s[] = {
    {"Convert_32s16s", with(zelImgConvert_32s16s_c1_sfs, zelRoundNearestEven, 12),
     [](int a) { return saturate<int16_t>(std::nearbyint(a / 4096.0)); }},
    {"Convert_32s16s unscaled", with(zelImgConvert_32s16s_c1_sfs, zelRoundNearestEven, 0), saturate<int16_t>},
};
inline const OneSourceCase<int32_t, uint16_t> from_32s_to_16u[] = {
    {"Convert_32s16u to even", with(zelImgConvert_32s16u_c1_sfs, zelRoundNearestEven, 14),
     [](int a) { return saturate<uint16_t>(std::nearbyint(a / 16384.0)); }},
    {"Convert_32s16u", with(zelImgConvert_32s16u_c1_sfs, zelRoundZero, 12),
     [](int a) { return saturate<uint16_t>(std::trunc(a / 4096.0)); }},
};
inline const OneSourceCase<float, int16_t> from_32f_to_16s[] = {
    {"Convert_32f16s to even", with(zelImgConvert_32f16s_c1_sfs, zelRoundNearestEven, -6),
     [](float a) { return saturate<int16_t>(std::nearbyint(a * 64.0)); }},
    {"Convert_32f16s", with(zelImgConvert_32f16s_c1_sfs, zelRoundHalfAway, -6),
     [](float a) { return saturate<int16_t>(std::round(a * 64.0)); }},
};
inline const OneSourceCase<double, int32_t> from_64f_to_32s[] = {
    {"VecConvert_64f32s", rows_of<double, int32_t>(with(zelVecConvert_64f32s_sfs, zelRoundNearestEven, -22)),
     [](double a) { return saturate<int32_t>(std::nearbyint(std::ldexp(a, 22))); }},
};
inline const OneSourceCase<float, int32_t> from_32f_to_32s[] = {
    {"VecConvert_32f32s", rows_of<float, int32_t>(with(zelVecConvert_32f32s_sfs, zelRoundHalfAway, -6)),
     [](float a) { return saturate<int32_t>(std::round(a * 64.0)); }},
};
