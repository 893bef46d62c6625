#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/image/arith/operations.h"

namespace zel::ZEL_LEVEL {

[[gnu::noinline]] static void divide_row(const u16* a, const u16* b, u16* dst, int64_t count, f64 factor,
                                         bool* by_zero) {
    int zeros = 0;
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const int divisor = a[i], dividend = b[i];
        const f64 quotient = dividend * factor / larger(divisor, 1);
        const int rounded = NearestEven()(smaller(quotient, 65535.0));
        dst[i] = static_cast<u16>(divisor == 0 && dividend != 0 ? 65535 : rounded);
        zeros |= divisor == 0;
    }
    *by_zero |= zeros;
}

ZelStatus zelImgDiv_16u_c1_sfs(const uint16_t* a, int a_step, const uint16_t* b, int b_step, uint16_t* dst,
                               int dst_step, ZelSize roi, int scale) {
    const UsualRounding guard;
    bool by_zero = false;
    const ZelStatus status = for_each_row(divide_row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi,
                                          scale_factor(scale), &by_zero);
    return by_zero ? zelStsDivByZero : status;
}
}
