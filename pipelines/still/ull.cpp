#include "pipelines/still/ull.h"

#include <array>

#include "core/convert.h"
#include "core/dump.h"
#include "core/error.h"
#include "core/frame.h"
#include "core/log.h"
#include "core/scale.h"
#include "core/timer.h"
#include "pipelines/still/dump.h"
#include "pipelines/still/ipu/program.h"
#include "pipelines/still/ull_v1.h"
#include "pipelines/still/ull_v2.h"

static constexpr char tag[] = "KO_QV_ULL";

static ko_qv_ull* made_for(int target, ko_qv_context* context, ZelSize size,
                           const ko_qv_binary_data* tuning) {
    switch (target) {
        case KO_QV_TARGET_CPU: return new UllV1{ull_v1_tuning_from(tuning), size, ull_v1_cpu(), 8};
        case KO_QV_TARGET_IPU:
            return new UllV1{ull_v1_tuning_from(tuning), size, ull_v1_ipu(context, size), ull_v1_ipu_frames};
        case KO_QV_TARGET_GPU_V2: return new UllV2{ull_v2_tuning_from(tuning), size, ull_v2_opencl(*context)};
        case KO_QV_TARGET_REFERENCE_V2: return new UllV2{ull_v2_tuning_from(tuning), size, ull_v2_cpu()};
    }
    const bool is_known = target >= 0 && target <= KO_QV_TARGET_REFERENCE_V2;   // to other pipelines
    throw is_known ? Error(KO_QV_ERR_ARGUMENT, "Target not supported.")
                   : Error(KO_QV_ERR_GENERAL, "Failed to initialize ULL - unknown version.");
}

ko_qv_err ko_qv_ull_init(ko_qv_ull** ull, ko_qv_context* context, int32_t width, int32_t height,
                         const ko_qv_binary_data* tuning, int32_t target) {
    if (ull) *ull = nullptr;
    return guarded(tag, [&] {
        require(ull, "Pointer to ULL instance is not set");
        require(context || target == KO_QV_TARGET_CPU, "QV context not set");
        require(width > 1 && height > 1, "The frame size is not valid.");
        *ull = made_for(target, context, {width, height}, tuning);
    });
}

ko_qv_err ko_qv_ull_uninit(ko_qv_ull* ull) {
    return guarded(tag, [&] {
        require(ull, "Pointer to ULL instance is not set");
        release_whole([&] { delete ull; });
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
        require(count >= 1 && count <= 10, "A burst has 1 to 10 frames.");
        log_frames(tag, "ULL", ull,
                   {*out, *out_postview, std::span(frames, count), std::span(postviews, count)});
        require(total_gain(*config) >= 0, "The total gain is negative or no number.");
        LOG_INFO(tag, "ULL: total_gain = %f", total_gain(*config));

        const Nv12<uint8_t> picture = nv12_view(*out), small = nv12_view(*out_postview);
        require(same(picture.luma.size(), ull->size), "The frames have another size than the pipeline.");
        require(small.luma.width <= ull->size.width && small.luma.height <= ull->size.height,
                "The postviews are larger than the frames.");
        std::array<Frame, 10> input_room, small_room;   // the reference is at hand even without memory
        const std::span inputs(input_room.data(), count), small_inputs(small_room.data(), count);
        for (int i = 0; i < count; ++i) {
            inputs[i] = nv12_view(frames[i]);
            require(same(inputs[i].luma.size(), ull->size),
                    "All input and output frames should be of the same dimensions");
            small_inputs[i] = nv12_view(postviews[i]);
            require(same(small_inputs[i].luma.size(), small.luma.size()),
                    "All input and output post-view frames should be of the same dimensions");
        }

        ko_qv_log_update_timestamp();
        if (is_on(UllDump::input)) ko_qv_log_ko_frame("INPUT", inputs);
        if (is_on(UllDump::input_postview)) ko_qv_log_ko_frame("INPUT_PV", small_inputs);

        const bool bypass = !ull->tuning.level;
        const auto compose = [&] {
            ull->compose(inputs, *config, picture);
            scale(picture, small, ull->to_postview);
        };
        const ko_qv_err status = bypass ? KO_QV_ERR_NONE : guarded(tag, compose, "ko_qv_ull_compose");
        if (bypass || status) {
            LOG_INFO(tag, "Bypassing ULL.");
            const size_t reference = ull->reference(*config, count);
            copy(inputs[reference], picture);
            copy(small_inputs[reference], small);
        }
        if (is_on(UllDump::output)) ko_qv_log_ko_frame("OUTPUT", {picture});
        if (is_on(UllDump::output_postview)) ko_qv_log_ko_frame("OUTPUT_PV", {small});
        return status;
    });
}
