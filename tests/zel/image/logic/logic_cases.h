#pragma once
#include <algorithm>
#include <cstring>

#include "tests/support/pixel_case.h"
#include "zel/image/logic/operations.h"

// An operation that takes its second source from the destination.
template <class T> auto in_place(const ZelOperation<OneSource<T>>& operation) {
    return [&operation](const T* a, int a_step, const T* b, int b_step, T* dst, int dst_step, ZelSize roi) {
        if (a == dst) std::swap(a, b), std::swap(a_step, b_step);
        for (int64_t y = 0; y < roi.height && b != dst; ++y)
            memcpy(zel::byte_offset(dst, y * dst_step), zel::byte_offset(b, y * b_step),
                   roi.width * sizeof(T));
        return operation(a, a_step, dst, dst_step, roi);
    };
}

inline auto composite(uint8_t alpha1, uint8_t alpha2, ZelAlphaType type) {
    return [=](const uint8_t* a, int a_step, const uint8_t* b, int b_step, uint8_t* dst, int dst_step,
               ZelSize roi) {
        return zelImgAlphaCompC_8u_c1(a, a_step, alpha1, b, b_step, alpha2, dst, dst_step, roi, type);
    };
}

inline const OneSourceCase<uint8_t> constants_8u[] = {
    {"AndC_8u", with_constant(zelImgAndC_8u_c1, 0x6D), [](int a) { return a & 0x6D; }},
    {"XorC_8u", with_constant(zelImgXorC_8u_c1, 0x6D), [](int a) { return a ^ 0x6D; }},
};
inline const OneSourceCase<uint16_t> constants_16u[] = {
    {"XorC_16u", with_constant(zelImgXorC_16u_c1, 8191), [](int a) { return a ^ 8191; }},
    {"LShiftC_16u", with_constant(zelImgLShiftC_16u_c1, 2), [](int a) { return a << 2; }},
};
inline const TwoSourcesCase<uint8_t> pairs_8u[] = {
    {"And_8u", zelImgAnd_8u_c1, [](int a, int b) { return a & b; }},
    {"MinEvery_8u", in_place(zelImgMinEvery_8u_c1_i), [](int a, int b) { return std::min(a, b); }},
    {"MaxEvery_8u", in_place(zelImgMaxEvery_8u_c1_i), [](int a, int b) { return std::max(a, b); }},
    {"AlphaCompC_8u plus", composite(191, 64, zelAlphaPlus),
     [](int a, int b) { return a * 191 / 255 + b * 64 / 255; }},
    {"AlphaCompC_8u atop", composite(200, 100, zelAlphaAtop),
     [](int a, int b) { return a * 200 / 255 * 100 / 255 + b * 100 / 255 * 55 / 255; }},
};
inline const TwoSourcesCase<uint16_t> pairs_16u[] = {
    {"MinEvery_16u", in_place(zelImgMinEvery_16u_c1_i), [](int a, int b) { return std::min(a, b); }},
    {"MaxEvery_16u", in_place(zelImgMaxEvery_16u_c1_i), [](int a, int b) { return std::max(a, b); }},
};
