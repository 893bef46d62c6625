#include "engines/merge/gamma_curves.h"

#include <algorithm>
#include <cmath>

GammaCurves::GammaCurves() {
    for (int i = 0; i < 1024; ++i) {
        const double light = i / 1024.0,
                     code = light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099;
        codes[i] = std::min(std::lround(256 * code), 255L);
    }
    for (int i = 0; i < 256; ++i) {
        const double code = i / 256.0,
                     light = code < 0.0812 ? code / 4.5 : std::pow((code + 0.099) / 1.099, 2.22);
        linear[i] = std::min(std::lround(1024 * light), 1023L);
    }
}

GammaCurves::GammaCurves(std::span<const uint16_t> table) {
    for (int i = 0; i < 1024; ++i) codes[i] = std::min<int>(table[i], 255);
    int last = 0;
    for (int code = 0; code < 256; ++code) {
        while (last < 1023 && codes[last + 1] <= code) ++last;
        linear[code] = last;
    }
}
