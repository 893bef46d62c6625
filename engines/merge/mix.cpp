#include "engines/merge/mix.h"

#include "platform/parallel.h"

void mix(Plane<const uint8_t> other, int share, Plane<uint8_t> picture) {
    parallel_for(picture.height, [&](int y) {
        const uint8_t* const from = other.row(y);
        uint8_t* const to = picture.row(y);
#pragma GCC ivdep   // the planes are apart
        for (int x = 0; x < picture.width; ++x) to[x] = (from[x] * (255 - share) + to[x] * share + 127) / 255;
    });
}
