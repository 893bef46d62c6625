#include "pipelines/still/ull_v1.h"

#include <algorithm>
#include <bit>
#include <string>

#include "core/convert.h"
#include "core/dump.h"
#include "core/log.h"
#include "core/timer.h"
#include "core/tuning.h"
#include "pipelines/still/dump.h"

static constexpr char tag[] = "KO_QV_ULL_V1";

UllTuning ull_v1_tuning_from(const ko_qv_binary_data* container) {
    UllTuning t = ull_v1_defaults;
    read_tuning(container, ull_tuning_record, t);
    if (t.level == 1) {   // tunes the first three strengths alone
        t.enhancement_strength = ull_v1_defaults.enhancement_strength;
        t.noise_dev_slope = ull_v1_defaults.noise_dev_slope;
        t.noise_dev_offset = ull_v1_defaults.noise_dev_offset;
    }
    LOG_INFO(tag,
             "ULL data: ULL_Level (%d), deghost_strength (%d), luma_denoising (%d), chroma_denoising (%d).",
             t.level, t.deghost_strength, t.luma_nr_strength, t.chroma_nr_strength);
    return t;
}

// Also for noise that isn't a number, as that of an infinite gain may be.
static int epsilon(double noise) { return static_cast<int>(std::max(std::min(65535.0, noise), 0.0)); }
int smoothing_epsilon(double noise, int strength) {
    return std::max(epsilon(noise + (-50 + 100 * strength / 255.0f)), 2);
}

UllV1Settings ko_qv_set_algo_params(const UllTuning& t, const ko_qv_ull_runtime_config& config,
                                    size_t frames) {
    const double noise = t.noise(total_gain(config)).deviation() * 256.0;

    UllV1Settings s;
    s.mfnr.noise_sigma = noise;
    s.mfnr.ghost_ratio = 1.7 - 0.7 * t.deghost_strength / 255;
    s.mfnr.epsilon = epsilon(noise);

    const bool tones_stay = config.gain_factor_2 >= 3 || frames == 1;
    if (tones_stay) LOG_INFO(tag, "SCE fallback");
    s.sce = sce_tuned({t.luma_nr_strength, t.chroma_nr_strength, t.enhancement_strength});
    s.sce.de_thr_high = 1 + 14.9f * t.luma_nr_strength / 255;
    s.sce = sce_runtime_settings(s.sce, {.force_min_gce_y_high = tones_stay,
                                         .chroma_denoise = 1,
                                         .chroma_epsilon = smoothing_epsilon(noise, t.chroma_nr_strength),
                                         .roi_ratio = -1,
                                         .total_gain = 1});
    return s;
}

static void dump(const std::string& name, const Frame& frame, const ko_qv_ull_runtime_config& c) {
    const char* const folder = ko_qv_log_get_dump_dir();
    if (!is_on(UllDump::with_configuration) || !folder) return;
    const auto [width, height] = frame.luma.size();
    ko_qv_write_to_file_with_ftrn(
        frame,
        std::string(folder) + "/ull_" + ko_qv_log_get_timestamp() + "_" + std::to_string(width) + "x" +
            std::to_string(height) + "_P420_" + name + ".yuv",
        {c.info0, std::bit_cast<uint32_t>(c.gain_factor_1), std::bit_cast<uint32_t>(c.gain_factor_2), c.info3,
         c.info4, c.info5, c.info6});
}

// The first frame that the host doesn't leave out, else the first
size_t UllV1::reference(const ko_qv_ull_runtime_config& config, size_t frames) const {
    const uint32_t* const ignored = config.ignore_frames;
    const size_t first = ignored ? std::find(ignored, ignored + frames, 0u) - ignored : 0;
    return first < frames ? first : 0;
}

void UllV1::compose(std::span<const Frame> frames, const ko_qv_ull_runtime_config& config,
                    Nv12<uint8_t> picture) const {
    const StepTimer timer("UllTotal", 99);
    const Frame& first = frames[reference(config, frames.size())];
    if (frames.size() > most_frames_) {
        LOG_WARNING(tag,
                    "Maximum number of input frames (%zu) has been exceeded. Excess frames will be ignored.",
                    most_frames_);
        frames = frames.first(most_frames_);
    }
    std::vector<Frame> burst;
    for (size_t i = 0; i < frames.size(); ++i) {
        dump("in" + std::to_string(i), frames[i], config);
        if (!config.ignore_frames || !config.ignore_frames[i]) burst.push_back(frames[i]);
    }
    if (burst.empty()) burst.push_back(first);   // none of those that are used is left

    const std::unique_ptr<UllV1Composition> composition = target_(burst);
    if (!config.ignore_frames) {   // else the host has aligned them
        const StepTimer step("ImReg", 1);
        log_motions(tag, composition->align());
    }
    burst = composition->burst();
    ko_qv_log_ko_frame("INPUT_WARPED", burst);
    const UllV1Settings settings = ko_qv_set_algo_params(tuning, config, burst.size());
    {
        const StepTimer step("MFNR", 3);
        composition->blend(settings.mfnr);
    }
    ko_qv_log_ko_frame("MFNR", {composition->picture()});
    {
        const StepTimer step("SCE");
        composition->enhance(settings.sce);
    }
    ko_qv_log_ko_frame("SCE", {composition->picture()});
    copy(composition->picture(), picture);
    dump("out", picture, config);
}
