#include "pipelines/vhdr/vhdr_settings.h"

#include <cstddef>
#include <cstring>

#include "core/error.h"
#include "core/log.h"
#include "engines/registration/motion_search.h"

static constexpr char tag[] = "KO_QV_VHDR_v2";

// Rises by 1 on the way from `low` to `high`. Equal ones make a step, as steep as samples can tell.
static float slope(float& low, float high) {
    if (low == high) low -= 1 / 256.0f;
    return 1 / (high - low);
}

MergeLimits merge_limits(const MergeTuning& t, float exposure_ratio) {
    const auto samples = [](int level) { return level / 255.0f * 65535; };
    MergeLimits limits{};
    limits.to_short = 1 / exposure_ratio;
    limits.white = samples(t.mrg_blend_thr_high);
    limits.blend_from = samples(t.mrg_blend_thr_low);
    limits.blend_slope = slope(limits.blend_from, samples(t.mrg_blend_thr_high));
    // From 1/32 of white on, a difference counts. Noise may reach that. Where the exposures are blended, it
    // does no harm to take the long one, and `find_moved` allows for more noise.
    limits.moved_slope = 32 / samples(255) * exposure_ratio;
    return limits;
}

ko_qv_gtm_cfg default_tones() {
    constexpr struct {
        int entry;
        float value;
    } points[] = {{0, 0},
                  {1, 0.00522863f},
                  {2, 0.01045726f},
                  {4, 0.02085459f},
                  {8, 0.04309285f},
                  {16, 0.0864261f},
                  {32, 0.154205f},
                  {64, 0.2448456f},
                  {128, 0.3697535f},
                  {256, 0.5526423f},
                  {384, 0.6899033f},
                  {512, 0.7954707f},
                  {640, 0.8752857f},
                  {768, 0.9370738f},
                  {896, 0.9799498f},
                  {1000, 0.9971367f},
                  {1022, 0.9998755f},
                  {1023, 1}};
    ko_qv_gtm_cfg tones{};
    for (size_t i = 1; i < std::size(points); ++i) {
        const auto [from, low] = points[i - 1];
        const auto [to, high] = points[i];
        for (int entry = from; entry <= to; ++entry)
            tones.gamma_lut[entry] = low + (high - low) * (entry - from) / (to - from);
    }
    std::fill(tones.gain_lut + 1, std::end(tones.gain_lut), 1.0f);
    constexpr int16_t yuv2rgb[] = {16381, -4, 22970, 16386, -5638, -11702, 16380, 29032, -1},
                      rgb2yuv[] = {4899, 9617, 1868, -2764, -5426, 8192, 8192, -6859, -1331};
    std::copy_n(yuv2rgb, 9, tones.yuv2rgb);
    std::copy_n(rgb2yuv, 9, tones.rgb2yuv);
    return tones;
}

ToneCurves tone_curves(const ko_qv_gtm_cfg& tones) {
    ToneCurves curves;
    const auto fill = [](std::span<CurvePoint> curve, std::span<const float> values) {
        for (size_t i = 0; i < curve.size(); ++i)
            curve[i] = {values[i], values[std::min(i + 1, values.size() - 1)] - values[i]};
    };
    fill(curves.gamma, tones.gamma_lut);
    fill(curves.gain, tones.gain_lut);
    for (int i = 0; i < 9; ++i) curves.to_yuv[i / 3][i % 3] = tones.rgb2yuv[i];
    std::copy_n(tones.rgb2yuv_offset, 3, curves.offset);
    return curves;
}

void VhdrSettings::apply(const ko_vhdr_config* config) {
    if (!config) {
        LOG_WARNING(tag, "cfg == NULL, Using vhdr default values instead");
        exposure_ratio = 4;
        tones = default_tones();
        return;
    }
    // Hosts that pack the record leave out what follows the last field, and may start it anywhere.
    ko_vhdr_config c;
    std::memcpy(&c, config, offsetof(ko_vhdr_config, gtm_cfg.reserved) + 1);
    const auto need = [](bool condition, const char* sentence) {
        if (!condition) throw Error(KO_QV_ERR_GENERAL, sentence);
    };
    need(c.se_exposure_time != 0, "se_exposure_time == 0 , dividing by zero!");
    need(c.se_exposure_time > 0 && c.le_exposure_time > 0, "Exposure times are at least 1.");
    const uint8_t finest = c.gae_pyr_low, coarsest = c.gae_pyr_high;   // Their lowest bytes count.
    need(finest == finest_level && coarsest >= finest_level && coarsest <= coarsest_level,
         "gae_pyr_low is 2, and gae_pyr_high 2 to 6.");

    const float se = c.se_exposure_time, le = c.le_exposure_time;
    exposure_ratio = le / se;
    if (exposure_ratio < 1)
        LOG_WARNING(tag, "exp_ratio < 1 (le = %f, se = %f ), expecting ratio >= 1", le, se);
    motion = {.model = c.gae_model,
              .pyr_high = coarsest,
              .bright_thr_low = c.gae_bright_thr_low,
              .bright_thr_high = c.gae_bright_thr_high,
              .motion_min_area_low = c.gae_motion_min_area_low,
              .motion_min_area_high = c.gae_motion_min_area_high,
              .zeros_thr_w = c.gae_zeros_thr_w,
              .flat_thr_ratio = c.gae_flat_thr_ratio};
    merge = {.mrg_blend_thr_high = c.mrg_blend_thr_high, .mrg_blend_thr_low = c.mrg_blend_thr_low};
    tones = c.gtm_cfg;
}

template <class Number> static std::string joined(const Number* numbers, int count, const char* separator) {
    std::string text = std::to_string(numbers[0]);
    for (int i = 1; i < count; ++i) text += separator + std::to_string(numbers[i]);
    return text;
}

void print_config_params_tolog(const VhdrSettings& settings) {
    const auto& [ratio, motion, merge, tones] = settings;
    LOG_INFO(tag, "ko_vhdr_config info :");
    LOG_INFO(tag, "---------------------");
    LOG_INFO(tag, "GAE params:");
    LOG_INFO(tag, "gae_bright_thr_high %d gae_bright_thr_low %d", motion.bright_thr_high,
             motion.bright_thr_low);
    LOG_INFO(tag, "gae_flat_thr_ratio=%f", motion.flat_thr_ratio);
    LOG_INFO(tag, "gae_motion_min_area_high=%f , gae_motion_min_area_low=%f", motion.motion_min_area_high,
             motion.motion_min_area_low);
    LOG_INFO(tag, "gae_pyr_high=%d, gae_pyr_low=%d, gae_zeros_thr_w=%f", motion.pyr_high, finest_level,
             motion.zeros_thr_w);
    LOG_INFO(tag, "gae_model=%d ", motion.model);
    LOG_INFO(tag, "Merge params:");
    LOG_INFO(tag, "exp_ratio = %f", ratio);
    LOG_INFO(tag, "mrg_blend_thr_high = %d , mrg_blend_thr_low = %d", merge.mrg_blend_thr_high,
             merge.mrg_blend_thr_low);
    // What moved is found without these settings. The line stays for programs that read the log.
    LOG_INFO(tag, "mrg_dg_excl_thr = 123, mrg_dg_sens = 123 , mrg_dg_softness = 123");
    LOG_INFO(tag, "GTM params:");
    LOG_INFO(tag, "gtm_gamma_lut");
    LOG_INFO(tag, "-------------");
    for (int i = 0; i < 1024; i += 10)
        LOG_INFO(tag, " %s ", joined(tones.gamma_lut + i, std::min(10, 1024 - i), ", ").c_str());
    LOG_INFO(tag, "gtm_gain_lut");
    LOG_INFO(tag, "-------------");
    LOG_INFO(tag, " %s ", joined(tones.gain_lut, 18, ", ").c_str());
    LOG_INFO(tag, "rgb2yuv coeffs: %s", joined(tones.rgb2yuv, 9, " ").c_str());
    LOG_INFO(tag, "rgb2yuv offset: %s", joined(tones.rgb2yuv_offset, 3, " ").c_str());
    LOG_INFO(tag, "yuv2rgb coeffs: %s", joined(tones.yuv2rgb, 9, " ").c_str());
    LOG_INFO(tag, "yuv2rgb offset: %s", joined(tones.yuv2rgb_offset, 3, " ").c_str());
    LOG_INFO(tag, "DS: %s", joined(tones.downscale_coeffs, 8, " ").c_str());
    LOG_INFO(tag, "DS: nf %d", tones.downscale_nf);
    LOG_INFO(tag, "---------------------");
}
