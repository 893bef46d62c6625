#include "spare/image_registration.h"

#include <gtest/gtest.h>

#include "core/convert.h"
#include "tests/engines/registration/moved.h"
#include "tests/support/same_samples.h"

namespace {
double mean_difference(const Channel<uint8_t>& a, const Channel<uint8_t>& b) {   // but for a margin
    double sum = 0;
    const int margin = a.width / 26;
    for (int y = margin; y < a.height - margin; ++y)
        for (int x = margin; x < a.width - margin; ++x)
            sum += std::abs(a.row(y)[x * a.step] - b.row(y)[x * b.step]);
    return sum / (a.height - 2 * margin) / (a.width - 2 * margin);
}

TEST(Registration, FramesLieOnTheBase) {
    constexpr ZelSize size{640, 480};
    std::vector<Nv12Image> before, frames, planar_frames;
    std::vector<Image<uint8_t>> colours;
    std::vector<View<uint8_t>> views, planar;   // the same burst in both formats
    for (double dx : {-6.0, 8.0, 0.0, 60.0}) {
        const Nv12Image& frame = before.emplace_back(
            moved_scene(size, camera_motion(size.width, size.height, dx, dx / 2, dx / 20)));
        copy(frame, frames.emplace_back(size));
        copy(frame, planar_frames.emplace_back(size));
        const auto channels = channels_of(views.emplace_back(Nv12<uint8_t>(frames.back())));
        for (int channel : {1, 2})
            colours.push_back(picture_of<uint8_t>(
                {320, 240}, [&](int x, int y) { return channels[channel].row(y)[2 * x]; }));
        planar.push_back(
            {Layout::yuv420, 1, size, {planar_frames.back().luma, *(colours.end() - 2), colours.back()}});
    }
    std::vector<int32_t> flags(4, 7), planar_flags(4, 7);
    ko_qv_image_registration(views, 2, flags);
    ko_qv_image_registration(planar, 2, planar_flags);
    EXPECT_EQ(flags, (std::vector<int32_t>{0, 0, 0, 1}));
    EXPECT_EQ(planar_flags, flags);
    for (int i : {2, 3}) EXPECT_TRUE(same_samples(frames[i], before[i])) << i;
    for (int i : {0, 1})
        for (int channel : {0, 1, 2}) {
            const Channel<uint8_t> warped = channels_of(views[i])[channel];
            EXPECT_LT(mean_difference(warped, channels_of(views[2])[channel]), channel ? 1 : 2) << i;
            const int unseen = i ? warped.width - 1 : 0;   // column
            EXPECT_EQ(warped.row(warped.height / 2)[unseen * warped.step], channel ? 127 : 0) << i;
        }
    for (int i = 0; i < 4; ++i)
        for (int channel : {0, 1, 2})
            EXPECT_EQ(mean_difference(channels_of(planar[i])[channel], channels_of(views[i])[channel]), 0)
                << i;

    const Nv12Image other({320, 240});
    views[3] = Nv12<uint8_t>(other);
    EXPECT_ANY_THROW(ko_qv_image_registration(views, 2, flags));
    views[3] = views[2];
    EXPECT_ANY_THROW(ko_qv_image_registration(views, 4, flags));
    views.resize(11, views[2]), flags.resize(11);
    EXPECT_ANY_THROW(ko_qv_image_registration(views, 2, flags));
    EXPECT_ANY_THROW(ko_qv_image_registration({}, 0, {}));
}
}
