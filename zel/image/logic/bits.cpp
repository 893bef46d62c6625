#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/logic/operations.h"

namespace zel::ZEL_LEVEL {

// Logic knows bytes alone. A constant is a second source that repeats itself: this many bytes hold whole
// vectors and whole pixels of 1, 2, 3, 4, 6, 8, 12 and 16 bytes.
constexpr int period = 96;
namespace {
struct Pattern {
    u8 bytes[period];
};

struct And {
    u8 operator()(u8 a, u8 b) const { return a & b; }
};
struct Or {
    u8 operator()(u8 a, u8 b) const { return a | b; }
};
struct Xor {
    u8 operator()(u8 a, u8 b) const { return a ^ b; }
};
}

// Bytes that `written` masks out stay as they were.
template <class Logic, bool all>
static void combine(const u8* a, const u8* b, u8* dst, int64_t count, const Pattern& written) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const u8 result = Logic()(a[i], b[i]);
        dst[i] = all ? result : dst[i] ^ ((dst[i] ^ result) & written.bytes[i]);
    }
}

// `next` is the distance from one period to the next in b: 0 for a constant.
template <class Logic, bool all> static void combine_row(const u8* a, const u8* b, u8* dst, int64_t pixels,
                                                         int pixel_bytes, int next, Pattern written) {
    int64_t left = pixels * pixel_bytes;
    for (; left >= period; left -= period, a += period, b += next, dst += period)
        combine<Logic, all>(a, b, dst, period, written);
    combine<Logic, all>(a, b, dst, left, written);
}

template <class Logic> static auto row_with(bool all) {
    return all ? combine_row<Logic, true> : combine_row<Logic, false>;
}

// byte(i) of a pixel, again and again
template <class Byte> static Pattern repeated(int pixel_bytes, const Byte& byte) {
    Pattern pattern;
    for (int i = 0; i < period; ++i)
        pattern.bytes[i] = i < pixel_bytes ? byte(i) : pattern.bytes[i - pixel_bytes];
    return pattern;
}

static ZelStatus combine_images(ZelLogic logic, int pixel_bytes, int written_bytes, Rows<const u8> a,
                                Rows<const u8> b, int next, Rows<u8> dst, ZelSize roi) {
    const Pattern written = repeated(pixel_bytes, [=](int i) { return i < written_bytes ? 255 : 0; });
    const bool all = written_bytes == pixel_bytes;
    const auto row = logic == zelLogicAnd  ? row_with<And>(all)
                     : logic == zelLogicOr ? row_with<Or>(all)
                                           : row_with<Xor>(all);
    return for_each_row(row, a, b, dst, roi, pixel_bytes, next, written);
}

static const u8* bytes(const void* p) { return static_cast<const u8*>(p); }

ZelStatus zelImgLogic(ZelLogic logic, int sample_bytes, ZelPixel pixel, const void* a, int a_step,
                      const void* b, int b_step, void* dst, int dst_step, ZelSize roi) {
    if (!a || !b || !dst) return zelStsNullPtrErr;
    if (smaller(smaller(a_step, b_step), dst_step) < 1) return zelStsStepErr;
    return combine_images(logic, sample_bytes * pixel.channels, sample_bytes * pixel.written,
                          {bytes(a), a_step}, {bytes(b), b_step}, period, {static_cast<u8*>(dst), dst_step},
                          roi);
}

ZelStatus zelImgLogicC(ZelLogic logic, int sample_bytes, ZelPixel pixel, const void* src, int src_step,
                       const void* values, void* dst, int dst_step, ZelSize roi) {
    if (!src || !values || !dst) return zelStsNullPtrErr;
    if (smaller(src_step, dst_step) < 1) return zelStsStepErr;
    const int pixel_bytes = sample_bytes * pixel.channels, written_bytes = sample_bytes * pixel.written;
    const Pattern constant =
        repeated(pixel_bytes, [=](int i) { return i < written_bytes ? bytes(values)[i] : 0; });
    return combine_images(logic, pixel_bytes, written_bytes, {bytes(src), src_step}, {constant.bytes, 0}, 0,
                          {static_cast<u8*>(dst), dst_step}, roi);
}

ZelStatus zelImgAndC_8u_c1(const uint8_t* src, int src_step, uint8_t value, uint8_t* dst, int dst_step,
                           ZelSize roi) {
    return zelImgLogicC(zelLogicAnd, 1, {}, src, src_step, &value, dst, dst_step, roi);
}
ZelStatus zelImgXorC_8u_c1(const uint8_t* src, int src_step, uint8_t value, uint8_t* dst, int dst_step,
                           ZelSize roi) {
    return zelImgLogicC(zelLogicXor, 1, {}, src, src_step, &value, dst, dst_step, roi);
}
ZelStatus zelImgXorC_16u_c1(const uint16_t* src, int src_step, uint16_t value, uint16_t* dst, int dst_step,
                            ZelSize roi) {
    return zelImgLogicC(zelLogicXor, 2, {}, src, src_step, &value, dst, dst_step, roi);
}
ZelStatus zelImgAnd_8u_c1(const uint8_t* a, int a_step, const uint8_t* b, int b_step, uint8_t* dst,
                          int dst_step, ZelSize roi) {
    return zelImgLogic(zelLogicAnd, 1, {}, a, a_step, b, b_step, dst, dst_step, roi);
}
}
