#pragma once
#include <algorithm>
#include <cmath>

#include "tests/support/pixel_case.h"
#include "zel/vector/operations.h"

template <class T, class Operation> auto vector_and_constant(const Operation& operation, T value) {
    return rows_of<T>(
        [&operation, value](const T* src, T* dst, int len) { return operation(src, value, dst, len); });
}

// Roots of what can have one
inline ZelStatus root_of_size(const float* src, float* dst, int len) {
    zelVecAbs_32f(src, dst, len);
    return zelVecSqrt_32f(dst, dst, len);
}

inline ZelStatus multiply_32s(const int32_t* src, int32_t value, int32_t* dst, int len) {
    return zelVecMulC_32s_sfs(src, value, dst, len, 0);
}

inline const OneSourceCase<float> vector_constants[] = {
    {"VecAddC_32f", vector_and_constant(zelVecAddC_32f, 0.7f), [](float a) { return a + 0.7f; }},
    {"VecSubC_32f", vector_and_constant(zelVecSubC_32f, 0.7f), [](float a) { return a - 0.7f; }},
    {"VecMulC_32f", vector_and_constant(zelVecMulC_32f, 0.7f), [](float a) { return a * 0.7f; }},
    {"VecDivC_32f", vector_and_constant(zelVecDivC_32f, 3.f), [](float a) { return a * (1 / 3.f); }},
    {"VecSqr_32f", rows_of<float>(zelVecSqr_32f), [](float a) { return a * a; }},
    {"VecSqrt_32f", rows_of<float>(root_of_size), [](float a) { return std::sqrt(std::fabs(a)); }},
    {"VecAbs_32f", rows_of<float>(zelVecAbs_32f), [](float a) { return std::fabs(a); }},
};
inline const OneSourceCase<int32_t> vector_constants_32s[] = {
    {"VecMulC_32s", vector_and_constant(multiply_32s, 3),
     [](int64_t a) { return std::clamp<int64_t>(a * 3, INT32_MIN, INT32_MAX); }},
};
inline const TwoSourcesCase<float> vector_pairs[] = {
    {"VecAdd_32f", rows_of_two<float>(zelVecAdd_32f), [](float a, float b) { return a + b; }},
    {"VecMul_32f", rows_of_two<float>(zelVecMul_32f), [](float a, float b) { return a * b; }},
    {"VecDiv_32f", rows_of_two<float>(zelVecDiv_32f), [](float a, float b) { return b / a; }},
};
