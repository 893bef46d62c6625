#include "engines/registration/fit.h"

#include <gtest/gtest.h>

#include "spare/fit_weights.h"
#include "spare/listed_points.h"
#include "tests/engines/registration/moved.h"

namespace {
constexpr ZelSize size{640, 480};

// The camera turns about its three axes, and its focal length changes.
Motion camera_turn(double x, double y, double z, double focal_before, double focal) {
    const double cx = (size.width - 1) / 2.0, cy = (size.height - 1) / 2.0;
    const Motion about_x{{1, 0, 0, 0, std::cos(x), -std::sin(x), 0, std::sin(x), std::cos(x)}},
        about_y{{std::cos(y), 0, std::sin(y), 0, 1, 0, -std::sin(y), 0, std::cos(y)}},
        about_z{{std::cos(z), -std::sin(z), 0, std::sin(z), std::cos(z), 0, 0, 0, 1}},
        from_picture{{1, 0, -cx, 0, 1, -cy, 0, 0, focal_before}},
        to_picture{{focal, 0, cx, 0, focal, cy, 0, 0, 1}};
    return to_picture * about_z * about_y * about_x * from_picture;
}

TEST(Fit, ModelsFindTheirMotions) {
    constexpr float focal = 3135.44f;
    const struct {
        MotionModel model;
        Motion motion;
        float focal0 = focal;
    } cases[] = {
        {MotionModel::translation, {{1, 0, 5.3, 0, 1, -2.6, 0, 0, 1}}},
        {MotionModel::rigid, motion_of(camera_motion(640, 480, 4, -3, 1))},
        {MotionModel::affine, {{1.01, 0.006, -4, -0.004, 0.99, 5, 0, 0, 1}}},
        {MotionModel::perspective, motion_of(camera_motion(640, 480, 2, 3, {0.5, 1, 10}))},
        {MotionModel::rotation, camera_turn(0.002, -0.003, 0.01, focal, focal)},
        {MotionModel::rotation, camera_turn(0.002, -0.003, 0.01, focal / 1.02, focal), focal / 1.02f}};
    const Nv12Image reference = moved_scene(size, identity);
    for (const auto& c : cases) {
        Homography motion;
        std::copy_n(c.motion.c, 9, motion.begin());
        const Nv12Image moved = moved_scene(size, motion);
        for (const auto list_points : {FitSettings().list_points, &listed_points}) {
            SCOPED_TRACE(testing::Message() << "model " << int(c.model) << (list_points ? ", listed" : ""));
            const FitSettings settings{.list_points = list_points, .model = c.model, .focal0 = c.focal0};
            const auto found = ko_qv_fit_model(Pyramid(reference.luma, 3), Pyramid(moved.luma, 3), settings);
            ASSERT_TRUE(found);
            EXPECT_LT(corner_error(size, *found, c.motion), 0.2);
            if (c.model <= MotionModel::translation) EXPECT_TRUE(found->c[6] == 0 && found->c[7] == 0);
        }
    }
}

TEST(Fit, FailsWithoutPointsOrLevels) {
    const Nv12Image picture = moved_scene(size, identity), smaller = moved_scene({638, 480}, identity);
    const Pyramid reference(picture.luma, 3);
    const FitSettings refused[] = {{.points_wanted = 399},
                                   {.points_wanted = 1201},
                                   {.range_low = 200, .range_high = 100},
                                   {.range_low = 200, .range_high = 100, .list_points = listed_points}};
    EXPECT_TRUE(ko_qv_fit_model(reference, reference));
    for (const FitSettings& settings : refused) EXPECT_FALSE(ko_qv_fit_model(reference, reference, settings));
    EXPECT_FALSE(ko_qv_fit_model(reference, Pyramid(picture.luma, 2)));
    EXPECT_FALSE(ko_qv_fit_model(reference, Pyramid(smaller.luma, 3)));
}

TEST(Fit, WeightsFollowTheirFormulas) {
    const struct {
        ko_qv_fit_weight_fn weight;
        double error, deviation, expected;
    } cases[] = {{ko_qv_fit_weight_linear, 7, 2, 0.25},       {ko_qv_fit_weight_huber, 1, 1, 1},
                 {ko_qv_fit_weight_huber, -2.69, 1, 0.5},     {ko_qv_fit_weight_tukey, 0, 1, 1},
                 {ko_qv_fit_weight_tukey, 2.3425, 1, 0.5625}, {ko_qv_fit_weight_tukey, -4.685, 2, 0.140625},
                 {ko_qv_fit_weight_tukey, -10, 1, 0},         {ko_qv_fit_weight_cauchy, 2.385, 1, 0.5},
                 {ko_qv_fit_weight_cauchy, 0, 1, 1},          {ko_qv_fit_weight_l1, -2, 0.5, 1}};
    for (const auto& c : cases) {
        std::array values{c.error, c.error};
        c.weight(values, c.deviation);
        for (double value : values) EXPECT_NEAR(value, c.expected, 1e-6) << c.error;
    }
    double none = 0;
    ko_qv_fit_weight_l1({&none, 1}, 1);
    EXPECT_TRUE(std::isfinite(none));
}
}
