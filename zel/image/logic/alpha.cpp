#include "zel/image/logic/alpha.h"

#include "zel/core/rows.h"

namespace zel::ZEL_LEVEL {

// x * alpha / 255, rounded down
static u16 product(u16 x, u16 alpha) {
    const u16 t = x * alpha;
    return static_cast<u16>(t + (t >> 8) + 1) >> 8;
}

// What a sample is multiplied by, one factor after the other. 255 leaves it, 0 takes it away.
namespace {
struct Factors {
    u8 first, second;
    u16 operator()(u16 x) const { return product(product(x, first), second); }
};
}

static void composite_row(const u8* a, const u8* b, u8* dst, int64_t count, Factors of_a, Factors of_b) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const u16 sum = of_a(a[i]) + of_b(b[i]);
        dst[i] = static_cast<u8>(sum < 255 ? sum : 255);
    }
}

ZelStatus zelImgAlphaCompC_8u_c1(const uint8_t* a, int a_step, uint8_t alpha_a, const uint8_t* b, int b_step,
                                 uint8_t alpha_b, uint8_t* dst, int dst_step, ZelSize roi,
                                 ZelAlphaType type) {
    if (const ZelStatus wrong = check(a && b && dst, roi)) return wrong;
    if (type < zelAlphaOver || type > zelAlphaPlusPremul) return zelStsAlphaTypeErr;
    const auto [second_a, second_b] = alpha_weights(type, alpha_a, alpha_b);
    if (!second_b) b = a, b_step = a_step;   // b has no weight, and may point to nothing
    if (type >= zelAlphaOverPremul) alpha_a = alpha_b = 255;
    return for_each_row(composite_row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi,
                        Factors{alpha_a, second_a}, Factors{alpha_b, second_b});
}
}
