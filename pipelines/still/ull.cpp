// Ultra-low light: a burst of noisy frames becomes one clean frame.
#include <vector>

#include "core/configuration.h"
#include "core/convert.h"
#include "core/dump.h"
#include "core/error.h"
#include "core/frame.h"
#include "core/image.h"
#include "core/log.h"
#include "core/numbers.h"
#include "core/scale.h"
#include "core/timer.h"
#include "core/tuning.h"
#include "engines/enhance/denoise_chroma.h"
#include "engines/enhance/denoise_luma.h"
#include "engines/enhance/sce.h"
#include "engines/merge/blend.h"
#include "engines/registration/register.h"
#include "platform/parallel.h"

namespace {
constexpr char tag[] = "KO_QV_ULL_V2";
constexpr int most_frames = 10;

struct UllTuning {
    int level = 1;   // 0: the first frame is the result
    int deghost_strength = 128, luma_nr_strength = 144, chroma_nr_strength = 255, enhancement_strength = 128;
    int noise_dev_slope = 26, noise_dev_offset = -33;   // of the sensor's noise over its gain
};

UllTuning tuning_from(const ko_qv_binary_data* container) {
    const std::span<const uint8_t> record = ko_qv_parse_qvf_record(container, ull_tuning_record);
    UllTuning tuning;
    if (record.size() >= 10) {
        const auto word = [&](int offset) { return record[offset] | record[offset + 1] << 8; };
        tuning = {
            word(0), record[2], record[3], record[4], record[5], word(6), static_cast<int16_t>(word(8))};
    } else if (!record.empty()) {
        LOG_ERROR(tag, "The ULL tuning record is cut off, defaults are used.");
    }
    LOG_INFO(
        tag,
        "deghost_strength = %d, luma_nr_strength = %d, chroma_nr_strength = %d, enhancement_strength = %d",
        tuning.deghost_strength, tuning.luma_nr_strength, tuning.chroma_nr_strength,
        tuning.enhancement_strength);
    LOG_INFO(tag, "noise_dev_slope = %d, noise_dev_offset = %d", tuning.noise_dev_slope,
             tuning.noise_dev_offset);
    return tuning;
}

using Frame = Nv12<const uint8_t>;
using Views = std::vector<View<const uint8_t>>;

// Bits of the dump mask. With any of them, the stages' results are written, too.
enum : uint32_t {
    dump_input = 0x1,
    dump_input_postview = 0x2,
    dump_output = 0x100,
    dump_output_postview = 0x200
};

// How much of the enhanced picture shows, of 255: nothing up to a gain of 8, all from 16 on.
int enhanced_share(float gain) { return static_cast<int>(ko_qv_map_clamped_linear(8, 16, 0, 255, gain)); }

void mix(Plane<const uint8_t> plain, int share, Plane<uint8_t> out) {
    parallel_for(out.height, [&](int y) {
        const uint8_t* const from = plain.row(y);
        uint8_t* const to = out.row(y);
#pragma GCC ivdep   // the planes are apart
        for (int x = 0; x < out.width; ++x) to[x] = (from[x] * (255 - share) + to[x] * share + 127) / 255;
    });
}
}

struct ko_qv_ull {
    ko_qv_ull(ZelSize frame_size, const UllTuning& t)
        : size(frame_size),
          tuning(t),
          sce(sce_tuned({t.luma_nr_strength, t.chroma_nr_strength, t.enhancement_strength})),
          blended(size),
          variance(blocks_of(size)) {}

    void compose(std::span<const Frame> frames, float gain, Nv12<uint8_t> out);
    std::vector<Frame> align(std::span<const Frame> frames);

    const ZelSize size;
    const UllTuning tuning;
    const ko_qv_sce_settings sce;
    // Kept between calls
    std::vector<Nv12Image> aligned;
    Nv12Image blended;
    Image<float> variance;
};

// The frames as the first one would show them, without those that moved too far. The host's stay as they are.
std::vector<Frame> ko_qv_ull::align(std::span<const Frame> frames) {
    const StepTimer step("ImageRegistration", 1);
    while (aligned.size() + 1 < frames.size()) aligned.emplace_back(size);
    const Pyramid reference = reference_pyramid(frames[0].luma);
    std::vector<uint8_t> usable(frames.size());
    parallel_for(static_cast<int>(frames.size()) - 1,
                 [&](int i) { usable[i] = put_onto(reference, frames[i + 1], aligned[i]); });
    std::vector<Frame> result{frames[0]};
    for (size_t i = 0; i + 1 < frames.size(); ++i)
        if (usable[i]) result.push_back(aligned[i]);
    return result;
}

void ko_qv_ull::compose(std::span<const Frame> frames, float gain, Nv12<uint8_t> out) {
    const StepTimer timer("ULLCompose");
    const SensorNoise noise{tuning.noise_dev_slope * 1.52588e-5f, tuning.noise_dev_offset * 3.05176e-5f,
                            std::trunc(std::min(gain * 256, 65535.0f)) / 256};
    const std::vector<Frame> burst = align(frames);
    ko_qv_log_ko_frame("INPUT_WARPED", Views(burst.begin(), burst.end()));
    {
        const StepTimer step("WFB", 2);
        blend(burst, BlendSettings(tuning.deghost_strength, noise), blended, variance);
    }
    ko_qv_log_ko_frame("WFB_OUT", {blended});
    {
        const StepTimer step("SFNR-Y", 3);
        denoise_luma(blended.luma, variance, DenoiseLumaSettings(tuning.luma_nr_strength), out.luma);
    }
    ko_qv_log_ko_frame("SFNR_Y_OUT", {Frame{out.luma, blended.chroma}});
    {
        const StepTimer step("SFNR-UV", 4);
        const DenoiseChromaSettings settings(tuning.chroma_nr_strength, tuning.enhancement_strength, noise);
        denoise_chroma({out.luma, blended.chroma}, variance, settings, out.chroma);
    }
    ko_qv_log_ko_frame("SFNR_UV_OUT", {out});
    const int share = enhanced_share(gain);
    if (share < 255) copy(out.chroma, blended.chroma);   // for the mix below
    if (tuning.enhancement_strength) {
        const StepTimer step("SCE", 5);
        const auto whole_gain = static_cast<uint8_t>(std::min(std::round(gain), 255.0f));
        const ko_qv_sce_settings settings = sce_runtime_settings(sce, {0, 0, 120, 4, whole_gain});
        log_sce_settings(settings);
        ko_qv_sce(settings, out);
    }
    ko_qv_log_ko_frame("SCE_OUT", {out});
    if (share == 255) return;
    LOG_INFO(tag, "Blending strength is %f", share / 255.0);
    mix(frames[0].luma, share, out.luma);
    // The enhanced colours suit the enhanced luma alone: on the first frame's they would be too strong.
    mix(blended.chroma, share, out.chroma);
}

ko_qv_err ko_qv_ull_init(ko_qv_ull** ull, ko_qv_context* context, int32_t width, int32_t height,
                         const ko_qv_binary_data* tuning, int32_t target) {
    if (ull) *ull = nullptr;
    return guarded("KO_QV_ULL", [&] {
        require(ull, "Pointer to ULL instance is not set");
        if (target < 0 || target > KO_QV_TARGET_REFERENCE_V2)
            throw Error(KO_QV_ERR_GENERAL, "Failed to initialize ULL - unknown version.");
        require(target == KO_QV_TARGET_REFERENCE_V2, "Target not supported.");
        require(context, "QV context not set");
        require(width > 1 && height > 1, "The frame size is not valid.");
        *ull = new ko_qv_ull({width, height}, tuning_from(tuning));
    });
}

ko_qv_err ko_qv_ull_uninit(ko_qv_ull* ull) {
    return guarded("KO_QV_ULL", [&] {
        require(ull, "Pointer to ULL instance is not set");
        delete ull;
    });
}

ko_qv_err ko_qv_ull_abort(ko_qv_ull*) { return KO_QV_ERR_NONE; }

ko_qv_err ko_qv_ull_compose(ko_qv_ull* ull, ko_frame* out, ko_frame* out_postview, const ko_frame* frames,
                            const ko_frame* postviews, int32_t count,
                            const ko_qv_ull_runtime_config* config) {
    const StepTimer timer("TotalULL");
    return guarded(tag, [&] {
        require(ull, "Pointer to ULL instance is not set");
        require(config, "ULL configuration not set.");
        require(out && out_postview && frames && postviews, "NULL pointer passed as function argument.");
        require(count >= 1 && count <= most_frames, "A burst has 1 to 10 frames.");
        const float gain = config->gain_factor_1 * config->gain_factor_2;
        require(gain >= 0, "The total gain is negative or no number.");
        LOG_INFO(tag, "ULL: total_gain = %f", gain);

        const Nv12<uint8_t> picture = nv12_view(*out), small = nv12_view(*out_postview);
        require(same(picture.luma.size(), ull->size), "The frames have another size than the pipeline.");
        require(small.luma.width <= ull->size.width && small.luma.height <= ull->size.height,
                "The postviews are larger than the frames.");
        std::vector<Frame> inputs, small_inputs;
        for (int i = 0; i < count; ++i) {
            inputs.push_back(nv12_view(frames[i]));
            require(same(inputs[i].luma.size(), ull->size),
                    "All input and output frames should be of the same dimensions");
            small_inputs.push_back(nv12_view(postviews[i]));
            require(same(small_inputs[i].luma.size(), small.luma.size()),
                    "All input and output post-view frames should be of the same dimensions");
        }

        const uint32_t dumps = ko_qv_log_get_dump_mask();
        if (dumps) ko_qv_log_update_timestamp();
        if (dumps & dump_input) ko_qv_log_ko_frame("INPUT", Views(inputs.begin(), inputs.end()));
        if (dumps & dump_input_postview)
            ko_qv_log_ko_frame("INPUT_PV", Views(small_inputs.begin(), small_inputs.end()));

        const ko_qv_err status =
            ull->tuning.level ? guarded(
                                    tag, [&] { ull->compose(inputs, gain, picture); }, "ko_qv_ull_compose")
                              : KO_QV_ERR_NONE;
        if (ull->tuning.level && !status) {
            scale(picture, small, zelInterNearest);
        } else {
            LOG_INFO(tag, "Bypassing ULL.");
            copy(inputs[0], picture);
            copy(small_inputs[0], small);
        }
        if (dumps & dump_output) ko_qv_log_ko_frame("OUTPUT", {picture});
        if (dumps & dump_output_postview) ko_qv_log_ko_frame("OUTPUT_PV", {small});
        return status;
    });
}
