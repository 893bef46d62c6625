#include "pipelines/still/hdr.h"

#include "core/convert.h"
#include "core/dump.h"
#include "core/error.h"
#include "core/frame.h"
#include "core/image.h"
#include "core/log.h"
#include "core/scale.h"
#include "core/timer.h"
#include "core/tuning.h"
#include "engines/registration/bracket.h"
#include "engines/registration/warp_descr.h"
#include "engines/registration/warp_host.h"
#include "pipelines/still/dump.h"
#include "pipelines/still/ipu/program.h"
#include "platform/parallel.h"

static constexpr char tag[] = "KO_QV_HDR";

ko_qv_hdr::ko_qv_hdr(HdrTarget target, const HdrTuning& t, const char* step_tag, int columns)
    : step_tag(step_tag),
      bypass(!t.hdr_level),
      most_columns(columns),
      target_(std::move(target)),
      deghost_{{true, t.dg_luma_thr, t.dg_chroma_thr}, {false, t.dg_luma_thr, t.dg_chroma_thr}},
      luma_(ko_qv_luma_blend_tuning(t.luma_highlights, t.luma_mid_tones, t.luma_shadows, t.luma_sharpness)),
      chroma_(t.chroma_highlights_sat, t.chroma_transient_width) {}

// Makes the tables for deghosting: which level of an exposure matches each level of the middle one. The small
// postviews tell, once they are warped as the frames were. A frame that is white all over tells nothing:
// levels that match themselves make a ghost of it.
static std::array<DeghostParams, 2> deghost_params(const DeghostSettings (&settings)[2], Bracket postviews,
                                                   const std::array<Histogram, 3>& histograms,
                                                   std::array<GlobalMotion, 2> motions, ZelSize frame) {
    for (int i = 0; i < 2; ++i)
        if (motions[i].is_lost || is_white(histograms[2 * i]))
            motions[i].motion = no_motion, postviews[2 * i] = postviews[1];
    const ZelSize size = postviews[1].luma.size();
    const double x = double(size.width) / frame.width, y = double(size.height) / frame.height;
    const int pixels = size.width * size.height;
    const RgbDistributions of_reference = ko_qv_calc_deghost_rgb_cdf(postviews[1]);
    std::array<DeghostParams, 2> params;
    parallel_for(2, [&](int i) {
        const Nv12Image aligned(size);
        ko_qv_warp_host(postviews[2 * i], at_scale(motions[i].motion, x, y), aligned);
        const RgbDistributions of_frame = ko_qv_calc_deghost_rgb_cdf(aligned);
        const DeghostParams first_match(settings[i], of_reference, of_frame, pixels);
        SceneAtRest scene = scene_at_rest(postviews[1], aligned, first_match);
        if (i == 1) scene.white = {};   // White is white in a brighter exposure, too.
        params[i] = {settings[i], scene.reference, scene.frame, scene.pixels, scene.white, motions[i].motion};
    });
    return params;
}

void ko_qv_hdr::compose(const Bracket& frames, const Bracket& postviews, std::span<const uint16_t> gamma,
                        Nv12<uint8_t> picture) const {
    const StepTimer timer("compose_hdr_frame", 1);
    std::unique_ptr<HdrComposition> composition;
    {
        const StepTimer step("InitInOut", 1);
        composition = target_(frames, picture);   // an object that has the steps, see hdr_target.h
    }

    std::array<Histogram, 3> histograms;
    {
        const StepTimer step("Statistics");
        histograms = composition->statistics(postviews);
    }
    if (is_on(dump_histogram)) ko_qv_log_histogram(histograms);

    const std::array<GlobalMotion, 2> motions = composition->align(histograms);
    const bool is_lost[] = {motions[0].is_lost, motions[1].is_lost};
    if (is_on(dump_motion))
        ko_qv_log_warp_params(std::array{motions[0].motion, no_motion, motions[1].motion});
    for (int i = 0; i < 2; ++i)
        if (is_lost[i])
            LOG_ERROR(step_tag, "%30s: Camera shake too large to register frame %d\n", "compose_hdr_frame",
                      2 * i);
    if (is_lost[0] && is_lost[1])
        throw Error(KO_QV_ERR_GENERAL, "Camera shake too large for descent HDR composition");
    if (is_on(dump_aligned)) log_pictures("input_aligned", composition->exposures());
    {
        const StepTimer step("Deghosting", 4);
        composition->deghost(deghost_params(deghost_, postviews, histograms, motions, picture.luma.size()));
    }
    if (is_on(dump_deghosted)) {
        const auto [dark, middle, bright] = composition->exposures();
        log_pictures("deghost", std::array{dark, bright});
    }
    {
        const StepTimer step("Lumaproc", 5);
        composition->fuse_luma(luma_);
    }
    if (is_on(dump_luma)) ko_qv_log_pgm_frame("lumaproc", composition->picture().luma);
    {
        const StepTimer step("Chromaproc", 6);
        if (gamma.empty()) LOG_INFO(step_tag, "%30s: Using default gamma!!!\n", "ko_qv_hdr_chroma_host");
        composition->blend_chroma(chroma_, gamma.empty() ? GammaCurves() : GammaCurves(gamma));
    }
    composition->finish();
}

static ko_qv_hdr* made_for(int target, ko_qv_context* context, ZelSize size, const HdrTuning& tuning) {
    constexpr int columns = ko_qv_warp_descr::most_columns;
    switch (target) {
        case KO_QV_TARGET_CPU: return new ko_qv_hdr(hdr_cpu(), tuning, "KO_QV_HDR_CPU");
        case KO_QV_TARGET_IPU: return new ko_qv_hdr(hdr_ipu(context, size), tuning, "KO_QV_HDR_V2", columns);
        case KO_QV_TARGET_GPU: return new ko_qv_hdr(hdr_opencl(context), tuning, "KO_QV_HDR_GPU");
        case KO_QV_TARGET_REFERENCE: return new ko_qv_hdr(hdr_reference(), tuning, "KO_QV_HDR_V2", columns);
    }
    throw Error(KO_QV_ERR_ARGUMENT, "Target not supported.");
}

ko_qv_err ko_qv_hdr_init(ko_qv_hdr** hdr, ko_qv_context* context, int32_t width, int32_t height,
                         const ko_qv_binary_data* tuning, int32_t target) {
    const StepTimer timer("ko_qv_hdr_init");
    if (hdr) *hdr = nullptr;
    return guarded(tag, [&] {
        require(hdr, "NULL pointer passed as argument to function.");
        *hdr = made_for(target, context, {width, height}, hdr_tuning_from(tuning));
    });
}

ko_qv_err ko_qv_hdr_uninit(ko_qv_hdr* hdr) {
    return guarded(tag, [&] {
        require(hdr, "HDR instance not set.");
        release_whole([&] { delete hdr; });
    });
}

ko_qv_err ko_qv_hdr_abort(ko_qv_hdr*) { return KO_QV_ERR_NONE; }

// Says what is wrong with frames that don't go together.
static bool fit_together(const HostFrames& host) {
    const auto& [out, out_postview, frames, postviews] = host;
    const auto refuse = [](const char* format, auto... numbers) {
        LOG_ERROR(tag, format, numbers...);
        return false;
    };
    constexpr char only_nv12[] = "Unsupported frame format (%d), only NV12 acceptable\n";
    if (out.format || out_postview.format)
        return refuse(only_nv12, out.format ? out.format : out_postview.format);
    for (int i = 0; i < 3; ++i) {
        const ko_frame &frame = frames[i], &postview = postviews[i];
        if (frame.format) return refuse(only_nv12, frame.format);
        const struct {
            const char* sentence;
            int input, output;
        } sizes[] = {
            {"Input frame %d width (%d) is less than output frame width (%d)\n", frame.width, out.width},
            {"Input frame %d height (%d) is less than output frame height (%d)\n", frame.height, out.height}};
        for (const auto& [sentence, input, output] : sizes)
            if (input < output) return refuse(sentence, i, input, output);
        if (postview.format && postview.format != ko_frame_format_yuv422_packed)
            return refuse("Unsupported postview frame format (%d)\n", postview.format);
        if (postview.width != out_postview.width)
            return refuse(
                "Input postview frame %d has different width (%d) than output postview frame (%d)\n", i,
                postview.width, out_postview.width);
        if (postview.height != out_postview.height)
            return refuse(
                "Input postview frame %d has different height (%d) than output postview frame (%d)\n", i,
                postview.height, out_postview.height);
    }
    return true;
}

ko_qv_err ko_qv_hdr_compose(ko_qv_hdr* hdr, ko_frame* out, ko_frame* out_postview, const ko_frame* in,
                            const ko_frame* in_postviews, int32_t count,
                            const ko_qv_hdr_runtime_config* config) {
    const StepTimer timer("hdr_compose");
    return guarded(tag, [&] {
        require(hdr, "HDR instance not set.");
        require(config, "HDR configuration not set.");
        require(out && out_postview && in && in_postviews, "Invalid input args.");
        require(count == 3, "Unsupported number of input frames (MAX = 3)");
        const HostFrames host{*out, *out_postview, {in, 3}, {in_postviews, 3}};
        log_frames(tag, "HDR", hdr, host);
        require(fit_together(host), "Invalid HDR inputs.");
        require(out->width <= hdr->most_columns, "The picture is too wide for this target.");
        const Nv12<uint8_t> picture = nv12_view(*out), small = nv12_view(*out_postview);
        Bracket frames, postviews;
        std::array<Nv12Image, 3> made;
        for (int i = 0; i < 3; ++i) {
            // An input may be larger than the output: its centre counts, of which the host has no postview.
            const View<uint8_t> middle = centre(nv12_view(in[i]), picture.luma.size());
            frames[i] = {middle.planes[0], middle.planes[1]};
            if (same(picture.luma.size(), {in[i].width, in[i].height})) {
                postviews[i] = nv12_view(in_postviews[i], made[i]);
            } else {
                made[i] = Nv12Image(small.luma.size());
                scale(frames[i], made[i], zelInterLinear);
                postviews[i] = made[i];
            }
        }
        ko_qv_log_update_timestamp();
        if (is_on(dump_input)) log_pictures("input", frames);
        if (is_on(dump_input_postview)) log_pictures("input_pv", postviews);

        if (hdr->bypass) {
            LOG_INFO(tag, "Bypassing HDR.");
            if (out->size && in[1].size && out->size != in[1].size)
                throw Error(KO_QV_ERR_DATA, "Input and output sizes do not match.");
            copy(frames[1], picture);
            copy(postviews[1], small);
            return KO_QV_ERR_NONE;
        }
        const bool has_gamma = config->gamma && config->gamma_size >= 1024;
        const std::span<const uint16_t> gamma(config->gamma, has_gamma ? 1024 : 0);
        const auto compose = [&] { hdr->compose(frames, postviews, gamma, picture); };
        ko_qv_err status = guarded(hdr->step_tag, compose, "ko_qv_hdr_compose");
        if (is_on(dump_gamma) && config->gamma) ko_qv_log_gamma({config->gamma, config->gamma_size});
        if (is_on(dump_output) && !status) ko_qv_log_ppm_frame("output_qv", picture);
        LOG_INFO(hdr->step_tag, status ? "HDR fallback!" : "HDR done!");
        if (status) copy(frames[1], picture);
        const StepTimer step("Postview", 2);
        const auto scale_postview = [&] { scale(picture, small, zelInterLinear); };
        if (guarded(tag, scale_postview, "ko_qv_hdr_compose")) {
            copy(frames[1], picture);
            copy(postviews[1], small);
            status = KO_QV_ERR_GENERAL;
        }
        if (is_on(dump_output_postview)) ko_qv_log_ppm_frame("Postview", small);
        return status ? KO_QV_ERR_GENERAL : KO_QV_ERR_NONE;
    });
}

HdrTuning hdr_tuning_from(const ko_qv_binary_data* container) {
    HdrTuning t;
    read_tuning(container, hdr_tuning_record, t);
    LOG_INFO(tag,
             "HDR data: hdr_level (%u), dg_luma_thr (%u), dg_chroma_thr (%u), luma_highlights (%u), "
             "luma_mid_tones (%u), luma_shadows (%u), luma_sharpness (%u), chroma_highlights_sat (%u), "
             "chroma_transient_width (%u).",
             t.hdr_level, t.dg_luma_thr, t.dg_chroma_thr, t.luma_highlights, t.luma_mid_tones, t.luma_shadows,
             t.luma_sharpness, t.chroma_highlights_sat, t.chroma_transient_width);
    return t;
}
