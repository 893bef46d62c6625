#include "zel/image/copy_convert/look_up.h"

#include <string.h>

#include "zel/core/vec.h"

namespace zel::ZEL_LEVEL {

#ifdef __AVX2__
// What a part of the table, 16 << bits entries, has for the codes. Shuffles look up their lowest 4 bits; each
// bit above chooses between two halves, by the highest bits of the bytes in its `choice`.
template <int bits> static Vec<u8> entries(const u8* table, Vec<u8> codes, const Integers* choice) {
    if constexpr (!bits) {
        const __m128i part = _mm_loadu_si128(reinterpret_cast<const __m128i*>(table));
        return Vec<u8>(_mm256_shuffle_epi8(_mm256_broadcastsi128_si256(part), Integers(codes)));
    } else {
        const Vec<u8> low = entries<bits - 1>(table, codes, choice),
                      high = entries<bits - 1>(table + (8 << bits), codes, choice);
        return Vec<u8>(_mm256_blendv_epi8(Integers(low), Integers(high), choice[bits - 1]));
    }
}
#endif

// Looks up as many of the samples as fill whole registers of AVX-512, and returns how many. A shuffle of two
// registers finds 128 bytes or 64 numbers of 16 bits at once. The sanitizers' build is without it, so that
// tests run the older code, too.
#if defined(__AVX2__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__)
template <class T> [[gnu::target("avx512bw,avx512vbmi")]] static int look_up_blocks(const T* table,
                                                                                    const u8* src, T* dst,
                                                                                    int count) {
    constexpr int size = 64 / sizeof(T), pairs = 128 / size;
    typedef T Block __attribute__((vector_size(64), aligned(1), may_alias));
    typedef u8 Codes __attribute__((vector_size(size), aligned(1), may_alias));
    Block parts[2 * pairs];
    memcpy(parts, table, sizeof parts);
    int i = 0;
    for (; i <= count - size; i += size) {
        const Block codes = __builtin_convertvector(*reinterpret_cast<const Codes*>(src + i), Block);
        Block found[pairs];
        for (int k = 0; k < pairs; ++k) found[k] = __builtin_shuffle(parts[2 * k], parts[2 * k + 1], codes);
        for (int half = pairs / 2, bit = 128; half; half /= 2, bit /= 2)
            for (int k = 0; k < half; ++k) found[k] = (codes & T(bit)) != 0 ? found[k + half] : found[k];
        *reinterpret_cast<Block*>(dst + i) = found[0];
    }
    return i;
}
static bool has_blocks() {
    return __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vbmi");
}
#else
template <class T> static int look_up_blocks(const T*, const u8*, T*, int) { return 0; }
static bool has_blocks() { return false; }
#endif

void zelLookUp_8u16u(const uint16_t* table, const uint8_t* src, uint16_t* dst, int count) {
    int i = has_blocks() ? look_up_blocks(table, src, dst, count) : 0;
#pragma GCC unroll 8
    for (; i < count; ++i) dst[i] = table[src[i]];
}

void zelLookUp_8u(const uint8_t* table, const uint8_t* src, uint8_t* dst, int count) {
    int i = has_blocks() ? look_up_blocks(table, src, dst, count) : 0;
#ifdef __AVX2__
    for (; i <= count - Vec<u8>::size; i += Vec<u8>::size) {
        const Vec<u8> codes = load(src + i);
        const Integers all(codes);
        const Integers choice[] = {_mm256_slli_epi16(all, 3), _mm256_slli_epi16(all, 2),
                                   _mm256_slli_epi16(all, 1), all};
        store(dst + i, entries<4>(table, codes & 15, choice));
    }
#endif
    // Several look-ups under way at once are twice as fast.
#pragma GCC unroll 8
    for (; i < count; ++i) dst[i] = table[src[i]];
}
}
