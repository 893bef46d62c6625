// A host that composes pictures, and bursts in the dark for it
#pragma once
#include <gtest/gtest.h>

#include "scenes/burst.h"
#include "scenes/scene.h"
#include "zel/core/types.h"

// A ball rolls by `step` pixels from frame to frame.
struct Ball {
    double x = 200, step = 0;
};
// The camera moved sideways by `shifts` against the scene.
inline Burst noisy_burst(ZelSize size, const std::vector<double>& shifts, float gain = 32, Ball ball = {}) {
    const auto [width, height] = size;
    const StillLife scene(width, height, 1);
    Burst burst(width, height, int(shifts.size()));
    for (size_t i = 0; i < shifts.size(); ++i)
        render([&](double x, double y) { return scene(x, y, ball.x + ball.step * i); },
               {camera_motion(width, height, shifts[i], 0), sensor_noise(gain), 100 + uint32_t(i)},
               burst.frames[i]);
    return burst;
}

inline ko_qv_ull_runtime_config at_gain(float gain) {
    ko_qv_ull_runtime_config config{};
    config.gain_factor_1 = gain, config.gain_factor_2 = 1;
    return config;
}

inline ko_qv_err compose(ko_qv_hdr* hdr, const Burst& burst, const ko_qv_hdr_runtime_config& config = {}) {
    return ko_qv_hdr_compose(hdr, burst.out, burst.out_postview, burst.frames.data(), burst.postviews.data(),
                             int(burst.frames.size()), &config);
}
inline ko_qv_err compose(ko_qv_ull* ull, const Burst& burst, const ko_qv_ull_runtime_config& config) {
    return ko_qv_ull_compose(ull, burst.out, burst.out_postview, burst.frames.data(), burst.postviews.data(),
                             int(burst.frames.size()), &config);
}
// With a pipeline of its own
inline ko_qv_err compose(ko_qv_context* context, int target, const Burst& burst,
                         const ko_qv_ull_runtime_config& config, const ko_qv_binary_data* tuning = nullptr) {
    ko_qv_ull* ull;
    EXPECT_EQ(ko_qv_ull_init(&ull, context, burst.out->width, burst.out->height, tuning, target), 0);
    const ko_qv_err status = compose(ull, burst, config);
    EXPECT_EQ(ko_qv_ull_uninit(ull), 0);
    return status;
}
