#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

static void convert(const s32* src, f64* dst, int64_t len) {
    for (int64_t i = 0; i < len; ++i) dst[i] = src[i];
}
ZelStatus zelVecConvert_32s64f(const int32_t* src, double* dst, int len) {
    return for_each_row(convert, {src, 0}, {dst, 0}, {len, 1});
}

constexpr f64 least = lowest<s32>, most = highest<s32>;
// What NaNs become at each processor level with zelRoundZero and zelRoundNearestEven.
constexpr NanBySign nan_from_double[] = {{least, least}, {0, 0},         {0, 0},        {0, 0},
                                         {0, 0},         {least, least}, {least, least}};
constexpr NanBySign nan_from_float[] = {{least, least}, {0, 0}, {0, least},   {0, least},
                                        {0, 0},         {0, 0}, {most, least}};

template <class S> static NanBySign nan_value(ZelRoundMode mode) {
    constexpr bool from_double = sizeof(S) == sizeof(f64);
    if (mode == zelRoundZero || mode == zelRoundNearestEven)
        return from_double ? nan_from_double[level] : nan_from_float[level];
    if (level == zelCpuLevelPortable) return {least, least};
    return {most, from_double ? most : least};
}

template <class S>
static ZelStatus convert_scaled(const S* src, s32* dst, int len, ZelRoundMode mode, int scale) {
    const UsualRounding guard;
    return with_rounding(mode, [&](auto round) {
        return for_each_row(convert_scaled_row<S, s32, decltype(round), NanBySign>, {src, 0}, {dst, 0},
                            {len, 1}, scale_factor(scale), round, nan_value<S>(mode));
    });
}
ZelStatus zelVecConvert_64f32s_sfs(const double* src, int32_t* dst, int len, ZelRoundMode mode, int scale) {
    return convert_scaled(src, dst, len, mode, scale);
}
ZelStatus zelVecConvert_32f32s_sfs(const float* src, int32_t* dst, int len, ZelRoundMode mode, int scale) {
    return convert_scaled(src, dst, len, mode, scale);
}
}
