// Vector code for the engines. A row function that begins with VECTOR_CODE is built three times, with all
// that it calls: for every processor, for those with AVX2, and for those with AVX-512. The loader takes the
// one that suits, and all give the same pictures. Lambdas can't have it. Nothing may be thrown there, since
// g++ takes such functions for ones that don't: they get their memory from their callers. The sanitizers'
// build is without it, so that tests run the older code, too.
#pragma once
#include <array>

#include "zel/image/copy_convert/look_up.h"

#if defined(__clang__) || !defined(__x86_64__) || defined(__SANITIZE_ADDRESS__)
#define VECTOR_CODE
#elif __GNUC__ < 12   // can't choose by AVX-512
#define VECTOR_CODE [[gnu::flatten, gnu::target_clones("default", "avx2")]]
#else
#define VECTOR_CODE [[gnu::flatten, gnu::target_clones("default", "avx2", "arch=x86-64-v4")]]
#endif

// values[i] = table[codes[i]]. Several look-ups under way at once are twice as fast, and tables for bytes
// have vector code.
template <class Table, class Code, class Value>
void look_up(const Table& table, const Code* codes, Value* values, int count) {
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i) values[i] = table[codes[i]];
}
inline void look_up(const std::array<uint8_t, 256>& table, const uint8_t* codes, uint8_t* values, int count) {
    zelLookUp_8u(table.data(), codes, values, count);
}
template <class Value>
requires(sizeof(Value) == 2) void look_up(const std::array<Value, 256>& table, const uint8_t* codes,
                                          Value* values, int count) {
    zelLookUp_8u16u(reinterpret_cast<const uint16_t*>(table.data()), codes,
                    reinterpret_cast<uint16_t*>(values), count);
}
