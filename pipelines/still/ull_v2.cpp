#include "pipelines/still/ull_v2.h"

#include <cmath>

#include "core/convert.h"
#include "core/dump.h"
#include "core/image.h"
#include "core/log.h"
#include "core/numbers.h"
#include "core/timer.h"
#include "core/tuning.h"
#include "engines/enhance/sce.h"
#include "engines/merge/mix.h"
#include "pipelines/still/dump.h"

static constexpr char tag[] = "KO_QV_ULL_V2";

// How much of the enhanced picture shows, of 255: nothing up to a gain of 8, all from 16 on.
static int enhanced_share(float gain) {
    return static_cast<int>(ko_qv_map_clamped_linear(8, 16, 0, 255, gain));
}

// Enhances a clean picture. The lower the gain, the more the first frame shows instead.
static void enhance(const UllTuning& tuning, float gain, const Frame& first, bool is_dumped,
                    Nv12<uint8_t> picture) {
    const int share = enhanced_share(gain);
    Image<uint8_t> clean_chroma;
    if (share < 255) copy(picture.chroma, clean_chroma = Image<uint8_t>(picture.chroma.size()));
    const ko_qv_sce_settings settings = sce_runtime_settings(
        sce_tuned({tuning.luma_nr_strength, tuning.chroma_nr_strength, tuning.enhancement_strength}),
        {.force_min_gce_y_high = 0,
         .chroma_denoise = 0,
         .chroma_epsilon = 120,
         .roi_ratio = 4,
         .total_gain = static_cast<uint8_t>(std::min(std::round(gain), 255.0f))});
    log_sce_settings(settings);
    if (tuning.enhancement_strength) {
        const StepTimer step("SCE", 5);
        ko_qv_sce(settings, picture);
    }
    if (is_dumped) ko_qv_log_ko_frame("SCE_OUT", {picture});
    if (share == 255) return;
    LOG_INFO(tag, "Blending strength is %f", share / 255.0);
    mix(first.luma, share, picture.luma);
    // The enhanced colours suit the enhanced luma alone: on the first frame's they would be too strong.
    mix(clean_chroma, share, picture.chroma);
}

void UllV2::compose(std::span<const Frame> frames, const ko_qv_ull_runtime_config& config,
                    Nv12<uint8_t> picture) const {
    const StepTimer timer("ULLCompose");
    const float gain = total_gain(config);
    const SensorNoise noise = tuning.noise(std::trunc(std::min(gain * 256, 65535.0f)) / 256);
    std::unique_ptr<UllV2Composition> composition = target_(frames, picture);
    const auto dump = [&](UllDump step, const char* name) {
        if (composition->dumps(step)) ko_qv_log_ko_frame(name, {composition->picture()});
    };
    {
        const StepTimer step("ImageRegistration", 1);
        log_motions(tag, composition->align());
    }
    if (composition->dumps(UllDump::aligned)) ko_qv_log_ko_frame("INPUT_WARPED", composition->burst());
    {
        const StepTimer step("WFB", 2);
        const BlendSettings settings(tuning.deghost_strength, noise);
        log_wfb_settings(settings);
        composition->blend(settings);
    }
    dump(UllDump::blended, "WFB_OUT");
    {
        const StepTimer step("SFNR-Y", 3);
        const DenoiseLumaSettings settings(tuning.luma_nr_strength);
        log_sfnr_luma_settings(settings);
        composition->denoise_luma(settings);
    }
    dump(UllDump::luma_denoised, "SFNR_Y_OUT");
    {
        const StepTimer step("SFNR-UV", 4);
        const DenoiseChromaSettings settings(tuning.chroma_nr_strength, tuning.enhancement_strength, noise);
        log_sfnr_chroma_settings(settings);
        composition->denoise_chroma(settings);
    }
    dump(UllDump::chroma_denoised, "SFNR_UV_OUT");
    const bool enhanced_is_dumped = composition->dumps(UllDump::enhanced);
    composition->finish();
    composition.reset();   // Devices let go of the host's picture before it is enhanced.
    enhance(tuning, gain, frames[0], enhanced_is_dumped, picture);
}

UllTuning ull_v2_tuning_from(const ko_qv_binary_data* container) {
    UllTuning t;
    read_tuning(container, ull_tuning_record, t);
    LOG_INFO(
        tag,
        "deghost_strength = %d, luma_nr_strength = %d, chroma_nr_strength = %d, enhancement_strength = %d",
        t.deghost_strength, t.luma_nr_strength, t.chroma_nr_strength, t.enhancement_strength);
    LOG_INFO(tag, "noise_dev_slope = %d, noise_dev_offset = %d", t.noise_dev_slope, t.noise_dev_offset);
    return t;
}
