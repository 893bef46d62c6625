#include "engines/registration/bracket.h"

#include <algorithm>
#include <cmath>

#include "core/vector_code.h"
#include "platform/parallel.h"

// The picture with its tones spread evenly, so that exposures of one scene look alike.
static Image<uint8_t> evened(Plane<const uint8_t> luma, const Histogram& histogram) {
    const Distribution distribution = ko_qv_histogram_cdf(histogram, 8);
    std::array<uint8_t, 256> tones;
    std::copy(distribution.begin(), distribution.end(), tones.begin());   // where 256 is 0
    Image<uint8_t> image(luma.size());
    parallel_for(image->height, [&](int y) { look_up(tones, luma.row(y), image->row(y), luma.width); });
    return image;
}

GlobalMotion fit_exposure(const Exposure& reference, const Exposure& frame) {
    // Each exposure cuts off other tones, which the pair must not show either.
    Histogram of_reference = reference.histogram, of_frame = frame.histogram;
    ko_qv_histogram_clip_tails(of_reference, of_frame, 0, 250);
    const Image<uint8_t> images[] = {evened(reference.luma, of_reference), evened(frame.luma, of_frame)};

    const int longer_side = std::max(reference.luma.width, reference.luma.height);
    const int levels = std::clamp(static_cast<int>(std::ceil(std::log2(longer_side / 64.0))), 1, 4);
    // What one of the two cut off ends near the top, and shows no motion.
    const std::optional<Motion> motion =
        ko_qv_fit_model(Pyramid(images[0], levels), Pyramid(images[1], levels), {.range_high = 250});
    if (!motion) return {no_motion, true};
    return {*motion, ko_qv_warp_exceeds_envelope(reference.luma.size(), *motion)};
}
