#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/arith/operations.h"

namespace zel::ZEL_LEVEL {
namespace {

// Numbers with room for every result before it is scaled: in a vector twice a sample's size, else 32 bits
template <class T> using Exact = Choose<is_signed<T>, s32, u32>;
template <class T> using ExactInVector = Choose<sizeof(T) == 1, u16, Exact<T>>;

template <class T> struct Add {
    template <class Value> Value operator()(Value a, Value b) const { return a + b; }
};
template <class T> struct Subtract {
    template <class Value> Value operator()(Value a, Value b) const {
        return is_signed<T> ? b - a : larger(a, b) - a;   // unsigned: what is below 0 would end as 0 anyway
    }
};
template <class T> struct Multiply {
    template <class Value> Value operator()(Value a, Value b) const { return a * b; }
};

template <class Operation, class T> auto exact(Operation operation, Vec<T> a, Vec<T> b) {
    using Value = ExactInVector<T>;
    const Wide<Value> x = widen<Value>(a), y = widen<Value>(b);
    return Wide<Value>{operation(x.low, y.low), operation(x.high, y.high)};
}
template <class T> auto exact(Multiply<T>, Vec<T> a, Vec<T> b) requires(sizeof(T) == 2) {
    return multiply_wide<Exact<T>>(a, b);
}

// These multiply an exact result, or a vector of them, by 2^-scale.
struct Unscaled {
    template <class Value> Value operator()(Value value) const { return value; }
};
struct ScaledDown {
    int shift;   // 1 to the bits of a sample: then the sum fits
    // to the nearest number, halves to even
    template <class Value> Value operator()(Value value) const {
        return (value + ((1 << (shift - 1)) - 1) + (value >> shift & 1)) >> shift;
    }
};
struct ScaledFarDown {
    ScaledDown rest;   // by 2 less
    // The lowest bit stands for all that were shifted out: only whether they are 0 matters.
    template <class Value> Value operator()(Value value) const {
        return rest(value >> 2 | ((value | value >> 1) & 1));
    }
};
template <class T> struct ScaledUp {
    int shift;   // 1 to the bits of a sample: whatever isn't 0 then leaves the range
    template <class Value> Value operator()(Value value) const { return saturated<T>(value) << shift; }
};

// Constants take the place of the first image.
template <class T> struct OneConstant {
    T value;
    OneConstant row(int64_t) const { return *this; }
    T operator[](int64_t) const { return value; }
};
template <class T> struct ThreeConstants {
    T values[Vec<T>::size + 2];   // again and again
    ThreeConstants row(int64_t) const { return *this; }
    T operator[](int64_t i) const { return values[i % 3]; }
};
template <class T> Vec<T> vector_at(const T* row, int64_t i) { return load(row + i); }
template <class T> Vec<T> vector_at(const OneConstant<T>& row, int64_t) { return row.value; }
template <class T> Vec<T> vector_at(const ThreeConstants<T>& row, int64_t i) {
    return load(row.values + i % 3);
}

template <class Operation, class A, class T, class Scale>
void scaled_row(A a, const T* b, T* dst, int64_t count, Operation operation, Scale scaled) {
    int64_t i = 0;
    if constexpr (has_vectors) {
        for (; i + Vec<T>::size <= count; i += Vec<T>::size) {
            const auto value = exact(operation, vector_at(a, i), load(b + i));
            store(dst + i, narrow<T>(Wide<ExactInVector<T>>{scaled(value.low), scaled(value.high)}));
        }
    }
    for (; i < count; ++i)
        dst[i] = static_cast<T>(saturated<T>(scaled(operation(Exact<T>{a[i]}, Exact<T>{b[i]}))));
}

template <template <class> class Operation, class T, class A>
ZelStatus calculate(A a, Rows<const T> b, Rows<T> dst, ZelSize roi, int scale, int64_t channels = 1) {
    if (const ZelStatus wrong = check(b.data && dst.data, roi)) return wrong;
    const auto rows = [&](auto scaled) {
        for (int64_t y = 0; y < roi.height; ++y)
            scaled_row(a.row(y), b.row(y), dst.row(y), channels * roi.width, Operation<T>{}, scaled);
        return zelStsNoErr;
    };
    constexpr int bits = 8 * sizeof(T);
    if (scale == 0) return rows(Unscaled{});
    if (scale < 0) return rows(ScaledUp<T>{-larger(scale, -bits)});
    if (scale <= bits) return rows(ScaledDown{scale});
    return rows(ScaledFarDown{smaller(scale, 2 * bits + 1) - 2});   // from there on every result is 0
}
}

#define ZEL_TWO_SOURCES(name, Operation, T)                                                                 \
    ZelStatus name(const T* a, int a_step, const T* b, int b_step, T* dst, int dst_step, ZelSize roi,       \
                   int scale) {                                                                             \
        if (!a) return zelStsNullPtrErr;                                                                    \
        return calculate<Operation, T>(Rows<const T>{a, a_step}, {b, b_step}, {dst, dst_step}, roi, scale); \
    }
ZEL_TWO_SOURCES(zelImgAdd_16s_c1_sfs, Add, int16_t)
ZEL_TWO_SOURCES(zelImgSub_16s_c1_sfs, Subtract, int16_t)
ZEL_TWO_SOURCES(zelImgMul_16s_c1_sfs, Multiply, int16_t)
ZEL_TWO_SOURCES(zelImgAdd_16u_c1_sfs, Add, uint16_t)
ZEL_TWO_SOURCES(zelImgSub_16u_c1_sfs, Subtract, uint16_t)
ZEL_TWO_SOURCES(zelImgMul_16u_c1_sfs, Multiply, uint16_t)
ZEL_TWO_SOURCES(zelImgSub_8u_c1_sfs, Subtract, uint8_t)
ZEL_TWO_SOURCES(zelImgMul_8u_c1_sfs, Multiply, uint8_t)
#undef ZEL_TWO_SOURCES

#define ZEL_WITH_CONSTANT(name, Operation, T)                                                                \
    ZelStatus name(const T* src, int src_step, T value, T* dst, int dst_step, ZelSize roi, int scale) {      \
        return calculate<Operation, T>(OneConstant<T>{value}, {src, src_step}, {dst, dst_step}, roi, scale); \
    }
ZEL_WITH_CONSTANT(zelImgAddC_16s_c1_sfs, Add, int16_t)
ZEL_WITH_CONSTANT(zelImgSubC_16s_c1_sfs, Subtract, int16_t)
ZEL_WITH_CONSTANT(zelImgMulC_16s_c1_sfs, Multiply, int16_t)
ZEL_WITH_CONSTANT(zelImgAddC_16u_c1_sfs, Add, uint16_t)
ZEL_WITH_CONSTANT(zelImgMulC_16u_c1_sfs, Multiply, uint16_t)
ZEL_WITH_CONSTANT(zelImgMulC_8u_c1_sfs, Multiply, uint8_t)
#undef ZEL_WITH_CONSTANT

ZelStatus zelImgAddC_16u_c3_sfs(const uint16_t* src, int src_step, const uint16_t* values, uint16_t* dst,
                                int dst_step, ZelSize roi, int scale) {
    if (!values) return zelStsNullPtrErr;
    ThreeConstants<u16> constants;
    for (int i = 0; i < Vec<u16>::size + 2; ++i) constants.values[i] = values[i % 3];
    return calculate<Add, u16>(constants, {src, src_step}, {dst, dst_step}, roi, scale, 3);
}

#define ZEL_SQUARE(name, T)                                                                    \
    ZelStatus name(const T* src, int src_step, T* dst, int dst_step, ZelSize roi, int scale) { \
        if (const ZelStatus wrong = check(src && dst, roi, src_step, dst_step)) return wrong;  \
        const Rows<const T> even{src, src_step & ~1};                                          \
        return calculate<Multiply, T>(even, even, {dst, dst_step & ~1}, roi, scale);           \
    }
ZEL_SQUARE(zelImgSqr_16s_c1_sfs, int16_t)
ZEL_SQUARE(zelImgSqr_16u_c1_sfs, uint16_t)
#undef ZEL_SQUARE
}
