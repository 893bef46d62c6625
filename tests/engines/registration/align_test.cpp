#include "engines/registration/align.h"

#include <gtest/gtest.h>

#include "core/histogram.h"
#include "spare/alignment.h"
#include "spare/listed_points.h"
#include "tests/engines/registration/moved.h"
#include "tests/support/noise.h"

namespace {
// A scene with a disc, 300 pixels wide, that moves by itself
Image<uint8_t> luma_of(ZelSize size, const Homography& motion, double disc_x) {
    const Surfaces scene(3);
    const auto colour = [&](double x, double y) {
        return std::hypot(x - disc_x, y - size.height / 2.0) < 150 ? Rgb{0.8f, 0.3f, 0.2f} : scene(x, y);
    };
    return std::move(rendered(size, {motion, 0, 1}, colour).luma);
}

// The same as a noisy sensor sees it at another exposure
Image<uint8_t> exposed(const Image<uint8_t>& luma, int exposure_value, uint32_t seed) {
    std::mt19937 bits(seed);
    const double gain = std::pow(2, exposure_value / 2.2);
    return picture_of<uint8_t>(luma->size(), [&](int x, int y) {
        double noise = -2;   // and four numbers between 0 and 1
        for (uint32_t four = bits(), i = 0; i < 4; ++i) noise += (four >> 8 * i & 255) / 255.0;
        return std::clamp(luma->row(y)[x] * gain + 0.5 + noise * 4.4, 0.0, 255.0);
    });
}

Image<uint8_t> equalised(const Image<uint8_t>& luma, const Histogram& histogram) {
    const Distribution codes = ko_qv_histogram_cdf(histogram, 8);
    return picture_of<uint8_t>(luma->size(), [&](int x, int y) { return codes[luma->row(y)[x]]; });
}

TEST(GlobalMotion, IsFoundInBurstsAndBrackets) {
    constexpr ZelSize size{1920, 1080};
    const auto moved = [&](double dx, double dy, double degrees = 0, double scale = 1, double tilt = 0) {
        return camera_motion(size.width, size.height, dx, dy, {degrees, scale, tilt});
    };
    const struct {
        Homography motion;
        bool too_far = false;
    } cases[] = {{identity},       {moved(0.4, 0.6)},      {moved(11, -11)},
                 {moved(0, 0, 2)}, {moved(0, 0, 0, 1.01)}, {moved(0, 0, 0, 1, 40)},
                 {moved(28, 28)},  {moved(120, 0), true},  {moved(0, 36, 0, 1, 60), true}};
    const Image<uint8_t> reference = exposed(luma_of(size, identity, 700), 0, 1);
    for (const auto& [motion, too_far] : cases) {
        SCOPED_TRACE(testing::Message() << motion[1] << ", " << motion[2] << ", " << motion[5]);
        const Image<uint8_t> luma = luma_of(size, motion, 1000);
        const GlobalMotion found = ko_qv_global_me(reference_pyramid(reference), exposed(luma, 0, 2));
        EXPECT_EQ(found.is_lost, too_far);
        if (!too_far) EXPECT_LT(corner_error(size, found.motion, motion_of(motion)), 0.05);

        // The bright exposure is cut off. What it lacks is left out of the reference that it is compared
        // with.
        const Image<uint8_t> dark = exposed(luma, -2, 3), bright = exposed(luma, 2, 4);
        Histogram seen = ko_qv_compute_histogram(bright), in_reference = ko_qv_compute_histogram(reference);
        ko_qv_histogram_clip_tails(seen, in_reference, 0, 250);
        const Image<uint8_t> pictures[] = {equalised(dark, ko_qv_compute_histogram(dark)),
                                           equalised(reference, ko_qv_compute_histogram(reference)),
                                           equalised(bright, seen), equalised(reference, in_reference)};
        std::vector<Pyramid> bracket;
        for (const Image<uint8_t>& picture : pictures)
            bracket.emplace_back(picture, bracket.size() == 2 ? 5 : 4);
        const ko_qv_align_params records[] = {{.estimate = true, .reference_index = 1},
                                              {.is_reference = true},
                                              {.estimate = true,
                                               .reference_index = 3,
                                               .fit = {.range_high = 250, .list_points = listed_points}}};
        Motion motions[3];
        const bool all_found = ko_qv_alignment_estimation(bracket, records, motions);
        EXPECT_TRUE(all_found || too_far);
        if (!all_found) continue;
        for (int i : {0, 2}) {
            EXPECT_EQ(ko_qv_warp_exceeds_envelope(size, motions[i]), too_far) << i;
            if (!too_far) EXPECT_LT(corner_error(size, motions[i], motion_of(motion)), 0.4) << i;
        }
    }
}

TEST(GlobalMotion, IsFoundAlongTheLongerSide) {
    constexpr ZelSize size{240, 600};
    const Homography motion = camera_motion(size.width, size.height, 5, 20);
    const Nv12Image reference = moved_scene(size, identity), frame = moved_scene(size, motion);
    const GlobalMotion found = ko_qv_global_me(reference_pyramid(reference.luma), frame.luma);
    EXPECT_FALSE(found.is_lost);
    EXPECT_LT(corner_error(size, found.motion, motion_of(motion)), 0.1);
}

TEST(GlobalMotion, EqualPicturesDontMove) {
    for (const Nv12Image& picture : {moved_scene({640, 480}, identity, 0.01f), flat({640, 480}, 90)}) {
        const GlobalMotion found = ko_qv_global_me(reference_pyramid(picture.luma), picture.luma);
        EXPECT_TRUE(ko_qv_motion_matrix_is_identity(found.motion));
        EXPECT_FALSE(found.is_lost);
    }
}
}
