#include "engines/registration/bracket.h"

#include <algorithm>
#include <numeric>

static constexpr int below_white = 250;

bool is_white(const Histogram& frame) { return !ko_qv_histogram_cdf(frame, 8)[below_white]; }

std::array<std::array<uint8_t, 256>, 2> even_tones(const Histogram& reference, const Histogram& frame) {
    // Tones that one exposure has lost to white must not show in the other, either. Nor must those lost to
    // black in a night: else its stars look too different to tell how they moved. A frame that is white all
    // over would leave none, and the reference would pass for a plain wall.
    Histogram histograms[] = {reference, frame};
    const bool is_night = ko_qv_histogram_cdf(reference, 8)[0] > 192;   // Three quarters are black.
    if (!is_white(frame))
        ko_qv_histogram_clip_tails(histograms[0], histograms[1], is_night ? 1 : 0, below_white);
    std::array<std::array<uint8_t, 256>, 2> tones;
    for (int i = 0; i < 2; ++i) {
        const Distribution shares = ko_qv_histogram_cdf(histograms[i], 8);
        std::copy(shares.begin(), shares.end(), tones[i].begin());
    }
    return tones;
}

// Whether three quarters of a picture have nearly one tone
static bool is_plain(Plane<const uint8_t> picture) {
    constexpr int noise = 64;   // levels; evened tones make the most of a wall's
    const Histogram counts = ko_qv_compute_histogram(picture);
    uint32_t most = 0;
    for (int first = 0; first + noise <= 256; ++first)
        most = std::max(most, std::accumulate(&counts[first], &counts[first] + noise, 0u));
    return 4 * most > 3u * picture.width * picture.height;
}

std::optional<Motion> fit_evened(const Pyramid& reference, const Pyramid& frame) {
    // Brighter samples were white in one of the two: they show no motion.
    FitSettings settings{.range_high = 250};
    const auto exceeds_envelope = [&](const Motion& found) {
        return ko_qv_warp_exceeds_envelope(reference.level(0).size(), found);
    };
    const std::optional<Motion> motion = ko_qv_fit_model(reference, frame, settings);
    if (motion && !exceeds_envelope(*motion)) return motion;
    // Before an even sky, somebody who walks by leads the fit astray: too few other points tell of a
    // perspective. Hands mostly shift and turn a camera, for which fewer are enough. As most lie in the sky,
    // more are tried.
    settings.model = MotionModel::rigid;
    settings.points_wanted = 1200;
    const std::optional<Motion> rigid = ko_qv_fit_model(reference, frame, settings);
    if (rigid && !exceeds_envelope(*rigid)) return rigid;
    // A plain wall only tells how somebody moved before it.
    if (is_plain(reference.level(reference.levels() - 1))) return no_motion;
    return rigid ? rigid : motion;
}

GlobalMotion fit_exposure(const CountedLuma& reference, const CountedLuma& frame,
                          const std::array<Image<uint8_t>, 2>& evened) {
    const ZelSize size = reference.luma.size();
    const auto tones = even_tones(reference.histogram, frame.histogram);
    map_levels(reference.luma, tones[0], evened[0]);
    map_levels(frame.luma, tones[1], evened[1]);
    const int levels = pyramid_depth(size);
    return lost_beyond_envelope(fit_evened(Pyramid(evened[0], levels), Pyramid(evened[1], levels)), size);
}
