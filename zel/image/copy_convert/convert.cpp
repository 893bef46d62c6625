#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/image/copy_convert/operations.h"

namespace zel::ZEL_LEVEL {

template <class S, class D, int channels = 1> static void convert_row(const S* src, D* dst, int64_t pixels) {
    const int64_t count = pixels * channels;
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        if constexpr (sizeof(D) < sizeof(S))
            dst[i] = saturated<D>(s32{src[i]});
        else
            dst[i] = src[i];
    }
}

#define ZEL_CONVERT(name, row, S, D)                                                          \
    ZelStatus name(const S* src, int src_step, D* dst, int dst_step, ZelSize roi) {           \
        if (const ZelStatus wrong = check(src && dst, roi, src_step, dst_step)) return wrong; \
        return for_each_row(row, {src, src_step}, {dst, dst_step}, roi);                      \
    }
ZEL_CONVERT(zelImgConvert_8u16u_c1, (convert_row<u8, u16>), uint8_t, uint16_t)
ZEL_CONVERT(zelImgConvert_8u16s_c1, (convert_row<u8, s16>), uint8_t, int16_t)
ZEL_CONVERT(zelImgConvert_16u8u_c1, (convert_row<u16, u8>), uint16_t, uint8_t)
ZEL_CONVERT(zelImgConvert_16u8u_c3, (convert_row<u16, u8, 3>), uint16_t, uint8_t)
ZEL_CONVERT(zelImgConvert_16s8u_c1, (convert_row<s16, u8>), int16_t, uint8_t)
ZEL_CONVERT(zelImgConvert_16u32f_c1, (convert_row<u16, f32>), uint16_t, float)
ZEL_CONVERT(zelImgConvert_16s32f_c1, (convert_row<s16, f32>), int16_t, float)
#undef ZEL_CONVERT

// These take steps of 0 and below, too.
ZelStatus zelImgConvert_8s16s_c1(const int8_t* src, int src_step, int16_t* dst, int dst_step, ZelSize roi) {
    return for_each_row(convert_row<int8_t, s16>, {src, src_step}, {dst, dst_step}, roi);
}
ZelStatus zelImgConvert_16u32s_c1(const uint16_t* src, int src_step, int32_t* dst, int dst_step,
                                  ZelSize roi) {
    return for_each_row(convert_row<u16, s32>, {src, src_step}, {dst, dst_step}, roi);
}
ZelStatus zelImgConvert_16s32s_c1(const int16_t* src, int src_step, int32_t* dst, int dst_step, ZelSize roi) {
    return for_each_row(convert_row<s16, s32>, {src, src_step}, {dst, dst_step}, roi);
}

template <class S, class D>
static ZelStatus convert_scaled(Rows<const S> src, Rows<D> dst, ZelSize roi, ZelRoundMode mode, int scale) {
    const UsualRounding guard;
    return with_rounding(mode, [&](auto round) {
        return for_each_row(convert_scaled_row<S, D, decltype(round), NanIsZero>, src, dst, roi,
                            scale_factor(scale), round, NanIsZero());
    });
}

// To the nearest number, halves to even: whole numbers need no double precision for that.
template <class D>
static void nearest_of_integers(const s32* src, D* dst, int64_t count, int scale) {   // 1 to 30
    const int half = 1 << (scale - 1);
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const int below = src[i] >> scale, rest = src[i] - (below << scale);
        dst[i] = static_cast<D>(saturated<D>(below + (rest + (below & 1) > half)));
    }
}
template <class D>
static ZelStatus convert_32s(Rows<const s32> src, Rows<D> dst, ZelSize roi, ZelRoundMode mode, int scale) {
    if (scale == 0) return for_each_row(convert_row<s32, D>, src, dst, roi);
    if (mode == zelRoundNearestEven && scale > 0 && scale <= 30)
        return for_each_row(nearest_of_integers<D>, src, dst, roi, scale);
    return convert_scaled(src, dst, roi, mode, scale);
}
ZelStatus zelImgConvert_32s16s_c1_sfs(const int32_t* src, int src_step, int16_t* dst, int dst_step,
                                      ZelSize roi, ZelRoundMode mode, int scale) {
    return convert_32s<s16>({src, src_step}, {dst, dst_step}, roi, mode, scale);
}
ZelStatus zelImgConvert_32s16u_c1_sfs(const int32_t* src, int src_step, uint16_t* dst, int dst_step,
                                      ZelSize roi, ZelRoundMode mode, int scale) {
    return convert_32s<u16>({src, src_step}, {dst, dst_step}, roi, mode, scale);
}

[[gnu::noinline]] static void nearest_of_floats(const f32* src, s16* dst, int64_t count, f64 factor) {
    int64_t i = 0;
    if constexpr (has_vectors) {
        const Vec<f32> times(static_cast<f32>(factor)), most(32767.f);
        const auto converted = [&](const f32* p) {
            const Vec<f32> value = load(p) * times;
            return rounded(smaller(select(value == value, value, Vec<f32>(0.f)), most));
        };
        constexpr int size = Vec<f32>::size;
        for (; i + 2 * size <= count; i += 2 * size)
            store_narrowed(dst + i, converted(src + i), converted(src + i + size));
    }
    convert_scaled_row(src + i, dst + i, count - i, factor, NearestEven(), NanIsZero());
}
ZelStatus zelImgConvert_32f16s_c1_sfs(const float* src, int src_step, int16_t* dst, int dst_step, ZelSize roi,
                                      ZelRoundMode mode, int scale) {
    scale = smaller(larger(scale, -127), 149);   // as far as single precision reaches
    if (mode == zelRoundNearestEven) {
        const UsualRounding guard;
        return for_each_row(nearest_of_floats, {src, src_step}, {dst, dst_step}, roi, scale_factor(scale));
    }
    return convert_scaled<f32, s16>({src, src_step}, {dst, dst_step}, roi, mode, scale);
}

// Signed samples start at -32768, which is 0.
template <class S> static void scale_row(const S* src, u8* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const int centred = is_signed<S> ? src[i] : src[i] - 32768;
        dst[i] = static_cast<u8>(((centred - (centred >> 8)) >> 8) + 128);
    }
}
template <class S> static void scale_row_accurately(const S* src, u8* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const u16 value = is_signed<S> ? src[i] + 32768 : src[i];
        const u16 raised = smaller<u16>(value, 65535 - 128) + 128;   // by half a code
        dst[i] = static_cast<u8>((raised - (raised >> 8)) >> 8);     // raised / 257
    }
}
template <class S> static ZelStatus scale(Rows<const S> src, Rows<u8> dst, ZelSize roi, ZelHint hint) {
    if (const ZelStatus wrong = check(src.data && dst.data, roi, int(src.step), int(dst.step))) return wrong;
    return for_each_row(hint == zelHintAccurate ? scale_row_accurately<S> : scale_row<S>, src, dst, roi);
}
ZelStatus zelImgScale_16u8u_c1(const uint16_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                               ZelHint hint) {
    return scale<u16>({src, src_step}, {dst, dst_step}, roi, hint);
}
ZelStatus zelImgScale_16s8u_c1(const int16_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                               ZelHint hint) {
    return scale<s16>({src, src_step}, {dst, dst_step}, roi, hint);
}
}
