#include "zel/core/rows.h"
#include "zel/image/copy_convert/operations.h"

namespace zel::ZEL_LEVEL {

template <class Sample> static void fill_row(Sample* dst, int64_t count, Sample value) {
    for (int64_t i = 0; i < count; ++i) dst[i] = value;
}

ZelStatus zelImgSet_8u_c1(uint8_t value, uint8_t* dst, int dst_step, ZelSize roi) {
    return for_each_row(fill_row<u8>, {dst, dst_step}, roi, value);
}
ZelStatus zelImgSet_16u_c1(uint16_t value, uint16_t* dst, int dst_step, ZelSize roi) {
    return for_each_row(fill_row<u16>, {dst, dst_step}, roi, value);
}
ZelStatus zelImgSet_16s_c1(int16_t value, int16_t* dst, int dst_step, ZelSize roi) {
    return for_each_row(fill_row<s16>, {dst, dst_step}, roi, value);
}
ZelStatus zelImgSet_32f_c1(float value, float* dst, int dst_step, ZelSize roi) {
    return for_each_row(fill_row<f32>, {dst, dst_step}, roi, value);
}
}
