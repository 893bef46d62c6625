#include "engines/merge/chroma_blend.h"

#include <algorithm>

#include "core/blocks.h"
#include "core/numbers.h"
#include "engines/merge/chroma_blend.clh"

ChromaBlendSettings::ChromaBlendSettings(int highlights_sat, int transient_width)
    : stages{{0, 250, 255, 0}, {80, 120, 255, 0}} {
    constexpr int weights[] = {125, 100, 75, 50, 25, 0}, widths[] = {8, 16, 32, 64, 128, 128};
    stages[0].high_weight = weights[highlights_sat / 50];
    stages[0].low_thr = stages[0].high_thr - widths[transient_width / 50];
}

std::array<uint8_t, 256> ChromaBlendStage::weights(Arithmetic arithmetic) const {
    const int log2 = ramp_log2(), end = ramp_end(), rise = high_weight - low_weight;
    std::array<uint8_t, 256> weights;
    if (arithmetic == Arithmetic::whole_numbers) {
        for (int code = 0; code < 256; ++code)
            weights[code] = code < low_thr ? low_weight
                            : code >= end  ? high_weight
                                           : low_weight + ko_qv_round_shift((code - low_thr) * rise, log2);
        return weights;
    }
    // A multiple of 4, so that the default ramps have whole steps: 13 and 8
    const int rounded_rise = rise & ~3;
    for (int code = 0; code < 256; ++code)
        weights[code] = code < low_thr ? low_weight
                        : code > end
                            ? high_weight
                            : std::clamp(low_weight + ((code - low_thr) * rounded_rise >> log2), 0, 255);
    return weights;
}

void ko_qv_chroma_blend_host(std::span<const Nv12<const uint8_t>, 3> exposures,
                             const ChromaBlendSettings& settings, const GammaCurves& gamma,
                             Arithmetic arithmetic, Nv12<uint8_t> picture) {
    static constexpr ko_qv_pwl_lut_reciprocal reciprocal;
    const ByteTable middle = settings.stages[0].weights(arithmetic),
                    bright = settings.stages[1].weights(arithmetic);
    const ChromaTables tables{{&middle, &bright}, &gamma.linear,        &gamma.codes,
                              arithmetic,         reciprocal.at.data(), reciprocal.factor.data()};
    const ConstNv12 sources[] = {const_nv12(exposures[0]), const_nv12(exposures[1]),
                                 const_nv12(exposures[2])};
    const MutableNv12 result = mutable_nv12(picture);
    for_samples(size_in_blocks(picture),
                [&](int first, int row) { blend_chroma(sources, tables, result, first, row); });
}
