#include "zel/image/arith/accumulate.h"

using zel::byte_offset;

// Replaces each pixel by sum(old value, x, y).
template <class Sum> static void accumulate(float* dst, int64_t dst_step, ZelSize roi, const Sum& sum) {
    for (int64_t y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x) {
            float& to = byte_offset(dst, y * dst_step)[x];
            to = sum(to, x, y);
        }
}
template <class Sample> static float sample(const Sample* src, int64_t step, int64_t x, int64_t y) {
    return byte_offset(src, y * step)[x];
}

template <class Sample>
void ZelAccumulate<Sample>::add(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi) {
    accumulate(dst, dst_step, roi,
               [&](float sum, int64_t x, int64_t y) { return sum + sample(src, src_step, x, y); });
}
template <class Sample> void ZelAccumulate<Sample>::add_square(const Sample* src, int src_step, float* dst,
                                                               int dst_step, ZelSize roi) {
    add_product(src, src_step, src, src_step, dst, dst_step, roi);
}
template <class Sample> void ZelAccumulate<Sample>::add_product(const Sample* a, int a_step, const Sample* b,
                                                                int b_step, float* dst, int dst_step,
                                                                ZelSize roi) {
    accumulate(dst, dst_step, roi, [&](float sum, int64_t x, int64_t y) {
        return sum + sample(a, a_step, x, y) * sample(b, b_step, x, y);
    });
}
template <class Sample> void ZelAccumulate<Sample>::approach(const Sample* src, int src_step, float* dst,
                                                             int dst_step, ZelSize roi, float weight) {
    accumulate(dst, dst_step, roi, [&](float sum, int64_t x, int64_t y) {
        return (sample(src, src_step, x, y) - sum) * weight + sum;
    });
}
template struct ZelAccumulate<uint8_t>;
template struct ZelAccumulate<int8_t>;
template struct ZelAccumulate<uint16_t>;
template struct ZelAccumulate<float>;
