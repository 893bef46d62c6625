#include <algorithm>
#include <cmath>

#include "engines/merge/deghost.h"
#include "engines/registration/fit.h"
#include "engines/registration/register.h"
#include "pipelines/still/hdr.h"
#include "platform/parallel.h"

std::array<Histogram, 3> HdrStages::statistics(std::span<const Frame, 3> postviews) {
    std::array<Histogram, 3> histograms;
    parallel_for(3, [&](int i) { histograms[i] = ko_qv_compute_histogram(postviews[i].luma); });
    return histograms;
}

std::optional<Motion> HdrStages::fit(const FitInput& reference, const FitInput& frame) {
    const int longer_side = std::max(reference.luma.width, reference.luma.height);
    const int levels = std::clamp(static_cast<int>(std::ceil(std::log2(longer_side / 64.0))), 1, 4);
    const auto evened = [](const FitInput& input) {
        Image<uint8_t> image(input.luma.size());
        parallel_for(image->height, [&](int y) {
            const uint8_t* const from = input.luma.row(y);
            uint8_t* const to = image->row(y);
            for (int x = 0; x < image->width; ++x) to[x] = static_cast<uint8_t>(input.distribution[from[x]]);
        });
        return image;
    };
    const Image<uint8_t> images[] = {evened(reference), evened(frame)};
    const Pyramid pyramids[] = {Pyramid(images[0], levels), Pyramid(images[1], levels)};
    // What one of the two cut off ends near the top, and shows no motion.
    return ko_qv_fit_model(pyramids[0], pyramids[1], {.range_high = 250});
}

void HdrStages::warp(Frame frame, const Motion& motion, Nv12<uint8_t> out) {
    ko_qv_warp_host(frame, motion, out);
}

void HdrStages::deghost(Frame reference, const DeghostParams& params, Nv12<uint8_t> frame) {
    ko_qv_deghost_host(reference, params, frame);
}

void HdrStages::fuse_luma(const Exposures& exposures, const LumaBlendSettings& settings, Plane<uint8_t> out) {
    ko_qv_luma_processing_host(exposures, settings, out);
}

void HdrStages::blend_chroma(std::span<const Frame, 3> exposures, const ChromaBlendSettings& settings,
                             const GammaCurves& gamma, Nv12<uint8_t> picture) {
    ko_qv_chroma_blend_host(exposures, settings, gamma, picture);
}
