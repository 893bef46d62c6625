#include "scenes/video.h"

static const uint16_t* row_of(const ko_frame& frame, int64_t first_byte) {
    return reinterpret_cast<const uint16_t*>(static_cast<const uint8_t*>(frame.data) + first_byte);
}

VideoPair::VideoPair(int width, int height) {
    const auto add = [&](ko_frame_format format) {
        owned_.push_back(new_frame(width, height, format));
        return *owned_.back();
    };
    for (ko_frame& frame : frames) frame = add(ko_frame_format_nv12_16);
    out = add(ko_frame_format_yuv420_16);
}

VideoPair room_pair(const Room& room, float ratio, const Homography& motion, uint32_t seed) {
    VideoPair pair(room.width, room.height);
    const double later = frame_of_short_exposure(room.width);
    expose([&](double x, double y) { return room.light(x, y, later) * (1 / ratio); }, motion, 2 * seed + 1,
           pair.frames[0]);
    expose([&](double x, double y) { return room.light(x, y, 1); }, identity, 2 * seed + 2, pair.frames[1]);
    return pair;
}

ko_vhdr_config srgb_video(float ratio) {
    ko_vhdr_config config{};
    config.se_exposure_time = 10000;
    config.le_exposure_time = static_cast<int32_t>(std::lround(10000 * ratio));
    config.gae_bright_thr_low = 4;
    config.gae_bright_thr_high = 250;
    config.gae_pyr_low = 2;
    config.gae_pyr_high = 5;
    config.gae_zeros_thr_w = 0.0625f;
    config.gae_flat_thr_ratio = 0.5f;
    config.gae_motion_min_area_low = 0.1f;
    config.gae_motion_min_area_high = 0.17f;
    config.mrg_blend_thr_low = 100;
    config.mrg_blend_thr_high = 255;
    for (int i = 0; i < 1024; ++i) config.gtm_cfg.gamma_lut[i] = srgb({i / 1023.98f, 0, 0}).r;
    std::fill(config.gtm_cfg.gain_lut, std::end(config.gtm_cfg.gain_lut), 1.0f);
    constexpr int16_t rgb2yuv[] = {4899, 9617, 1868, -2764, -5426, 8192, 8192, -6859, -1331};
    std::copy_n(rgb2yuv, 9, config.gtm_cfg.rgb2yuv);
    return config;
}

void show(const ko_frame& composed, const ko_frame& nv12) {
    uint8_t* const luma = static_cast<uint8_t*>(nv12.data);
    const auto byte = [](int sample) { return static_cast<uint8_t>(std::min(sample + 4, 2047) >> 3); };
    for (int y = 0; y < nv12.height; ++y)
        for (int x = 0; x < nv12.width; ++x)
            luma[int64_t{y} * nv12.stride + x] = byte(row_of(composed, int64_t{y} * composed.stride)[x]);
    const int64_t size = int64_t{composed.stride} * composed.height;
    for (int y = 0; y < nv12.height / 2; ++y)
        for (int x = 0; x < nv12.width; ++x)
            luma[int64_t{nv12.height + y} * nv12.stride + x] =
                byte(row_of(composed, size + x % 2 * size / 4 + int64_t{y} * composed.stride / 2)[x / 2]);
}

void show_long_exposure(const ko_frame& exposure, float ratio, const ko_frame& nv12) {
    const auto colour = [&](double x, double y) {
        const int column = static_cast<int>(x), row = static_cast<int>(y);
        const uint16_t* const chroma = row_of(exposure, int64_t{exposure.height + row / 2} * exposure.stride);
        const float luma = row_of(exposure, int64_t{row} * exposure.stride)[column],
                    u = chroma[column / 2 * 2] - 32767.5f, v = chroma[column / 2 * 2 + 1] - 32767.5f;
        return srgb(Rgb{luma + 1.402f * v, luma - 0.344f * u - 0.714f * v, luma + 1.772f * u} *
                    (1 / 65535.0f / ratio));
    };
    render(colour, {}, nv12);
}
