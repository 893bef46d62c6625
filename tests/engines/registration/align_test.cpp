#include "engines/registration/align.h"

#include <gtest/gtest.h>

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

// With all codes equally frequent
Image<uint8_t> equalised(const Image<uint8_t>& luma) {
    int64_t up_to[256] = {};
    for (int y = 0; y < luma->height; ++y)
        for (int x = 0; x < luma->width; ++x) ++up_to[luma->row(y)[x]];
    for (int i = 1; i < 256; ++i) up_to[i] += up_to[i - 1];
    return picture_of<uint8_t>(luma->size(),
                               [&](int x, int y) { return up_to[luma->row(y)[x]] * 255 / up_to[255]; });
}

TEST(GlobalMotion, IsFoundInBurstsAndBrackets) {
    constexpr ZelSize size{1920, 1080};
    const auto moved = [&](double dx, double dy, double degrees = 0, double scale = 1, double tilt = 0) {
        return camera_motion(size.width, size.height, dx, dy, degrees, scale, tilt);
    };
    const struct {
        Homography motion;
        bool too_far = false;
    } cases[] = {{identity},       {moved(0.4, 0.6)},      {moved(11, -11)},
                 {moved(0, 0, 2)}, {moved(0, 0, 0, 1.01)}, {moved(0, 0, 0, 1, 40)},
                 {moved(28, 28)},  {moved(120, 0), true}};
    const Image<uint8_t> reference = exposed(luma_of(size, identity, 700), 0, 1),
                         equal_reference = equalised(reference);
    for (const auto& [motion, too_far] : cases) {
        SCOPED_TRACE(testing::Message() << motion[1] << ", " << motion[2] << ", " << motion[5]);
        const Image<uint8_t> luma = luma_of(size, motion, 1000);
        const GlobalMotion found = ko_qv_global_me(reference_pyramid(reference), exposed(luma, 0, 2));
        EXPECT_EQ(found.exceeds_envelope, too_far);
        if (!too_far) EXPECT_LT(corner_error(size, found.motion, motion_of(motion)), 0.4);

        // In the bright exposure, clipped samples tell nothing.
        const Image<uint8_t> dark = equalised(exposed(luma, -2, 3)), bright = equalised(exposed(luma, 2, 4));
        std::vector<Pyramid> bracket;
        bracket.emplace_back(dark, 4);
        bracket.emplace_back(equal_reference, 4);
        bracket.emplace_back(bright, 5);
        const ko_qv_align_params records[] = {
            {.estimate = true, .reference_index = 1},
            {.is_reference = true},
            {.estimate = true, .reference_index = 1, .fit = {.brightest = 250, .list_points = true}}};
        Motion motions[3];
        const bool all_found = ko_qv_alignment_estimation(bracket, records, motions);
        EXPECT_TRUE(all_found || too_far);
        if (!all_found) continue;
        for (int i : {0, 2}) {
            EXPECT_EQ(ko_qv_warp_exceeds_envelope(size, motions[i]), too_far) << i;
            if (!too_far) EXPECT_LT(corner_error(size, motions[i], motion_of(motion)), 1) << i;
        }
    }
}

TEST(GlobalMotion, EqualPicturesDontMove) {
    for (const Nv12Image& picture : {moved_scene({640, 480}, identity, 0.01f), flat({640, 480}, 90)}) {
        const GlobalMotion found = ko_qv_global_me(reference_pyramid(picture.luma), picture.luma);
        EXPECT_TRUE(ko_qv_motion_matrix_is_identity(found.motion));
        EXPECT_FALSE(found.exceeds_envelope);
    }
}

TEST(AlignmentEstimation, WritesWhatIsAskedFor) {
    const Nv12Image picture = moved_scene({320, 240}, identity);
    std::vector<Pyramid> pictures;
    for (int i = 0; i < 3; ++i) pictures.emplace_back(picture.luma, 2);
    const Motion before{{7, 7, 7, 7, 7, 7, 7, 7, 7}};
    std::vector<ko_qv_align_params> records{{.is_reference = true}, {}, {.estimate = true}};
    std::vector<Motion> motions(3, before);
    EXPECT_TRUE(ko_qv_alignment_estimation(pictures, records, motions));
    EXPECT_TRUE(ko_qv_motion_matrix_is_identity(motions[0]));
    EXPECT_EQ(motions[1].c[0], 7);
    EXPECT_TRUE(ko_qv_motion_matrix_is_identity(motions[2]));

    records[2].fit.darkest = 256;   // no sample counts
    motions.assign(3, before);
    EXPECT_FALSE(ko_qv_alignment_estimation(pictures, records, motions));
    EXPECT_EQ(motions[0].c[0], 7);
    records[2].reference_index = 3;
    EXPECT_ANY_THROW(ko_qv_alignment_estimation(pictures, records, motions));
}
}
