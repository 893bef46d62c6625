#include "zel/image/copy_convert/look_up.h"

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

void zelLookUp_8u(const uint8_t* table, const uint8_t* src, uint8_t* dst, int count) {
    int i = 0;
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
