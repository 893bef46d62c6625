#include "pipelines/still/hdr_cpu.h"

#include "core/convert.h"
#include "core/timer.h"
#include "engines/merge/deghost.h"
#include "engines/registration/bracket.h"
#include "engines/registration/warp_host.h"
#include "pipelines/still/dump.h"
#include "platform/parallel.h"

HdrCpu::HdrCpu(const Bracket& frames, Nv12<uint8_t> picture, Arithmetic arithmetic)
    : frames_(frames), picture_(picture), arithmetic_(arithmetic) {}

std::array<Histogram, 3> luma_histograms(const Bracket& pictures) {
    std::array<Histogram, 3> histograms;
    parallel_for(3, [&](int i) { histograms[i] = ko_qv_compute_histogram(pictures[i].luma); });
    return histograms;
}

std::array<GlobalMotion, 2> fit_bracket(const Bracket& frames, const std::array<Histogram, 3>& histograms) {
    if (is_on(dump_input)) log_pyramids(frames, histograms);
    const StepTimer step("Multires+alignment", 2);
    const ZelSize size = frames[1].luma.size();
    // Memory for both exposures with their tones evened, as they are compared
    const std::array<Image<uint8_t>, 2> evened[] = {{Image<uint8_t>(size), Image<uint8_t>(size)},
                                                    {Image<uint8_t>(size), Image<uint8_t>(size)}};
    std::array<GlobalMotion, 2> motions;
    parallel_for(2, [&](int i) {
        motions[i] =
            fit_exposure({frames[1].luma, histograms[1]}, {frames[2 * i].luma, histograms[2 * i]}, evened[i]);
    });
    return motions;
}

std::array<GlobalMotion, 2> HdrCpu::align(const std::array<Histogram, 3>& histograms) {
    const std::array<GlobalMotion, 2> motions = fit_bracket(frames_, histograms);
    const StepTimer step("Warping", 3);
    parallel_for(2, [&](int i) {
        aligned_[i] = Nv12Image(picture_.luma.size());
        if (motions[i].is_lost)
            copy(frames_[1], aligned_[i]);
        else
            ko_qv_warp_host(frames_[2 * i], motions[i].motion, aligned_[i]);
    });
    return motions;
}

void HdrCpu::deghost(const std::array<DeghostParams, 2>& params) {
    parallel_for(2, [&](int i) { ko_qv_deghost_host(frames_[1], params[i], arithmetic_, aligned_[i]); });
}

void HdrCpu::fuse_luma(const LumaBlendSettings& settings) {
    const LumaPyramids pyramids =
        ko_qv_luma_processing_host({aligned_[0].luma, frames_[1].luma, aligned_[1].luma},
                                   ExposureWeights(settings), arithmetic_, picture_.luma);
    // The target that stands in for the image-processing unit writes what that does.
    if (arithmetic_ == Arithmetic::whole_numbers && is_on(dump_luma))
        log_fused_luma(exposures(), {pyramids[0], pyramids[1], pyramids[2], pyramids[3]},
                       luma_pyramid_layout(picture_.luma.size()).levels);
}

void HdrCpu::blend_chroma(const ChromaBlendSettings& settings, const GammaCurves& gamma) {
    ko_qv_chroma_blend_host(exposures(), settings, gamma, arithmetic_, picture_);
}

HdrTarget hdr_cpu() {
    return [](const Bracket& frames, Nv12<uint8_t> picture) {
        return std::make_unique<HdrCpu>(frames, picture);
    };
}
