#include "pipelines/still/hdr_ref.h"

#include "core/convert.h"
#include "core/timer.h"
#include "engines/registration/bracket.h"
#include "engines/registration/warp_descr.h"
#include "engines/registration/warp_host.h"
#include "pipelines/still/dump.h"
#include "platform/parallel.h"

std::array<GlobalMotion, 2> HdrReference::align(const std::array<Histogram, 3>& histograms) {
    const ZelSize size = frames_[1].luma.size();
    const int levels = pyramid_depth(size);
    const ZelSize packed = pyramid_layout(size, levels, PyramidPlacement::packed).buffer;
    std::array<GlobalMotion, 2> motions;
    {
        const StepTimer step("Multires+alignment", 2);
        const std::array<Image<uint8_t>, 2> pyramids[] = {{Image<uint8_t>(packed), Image<uint8_t>(packed)},
                                                          {Image<uint8_t>(packed), Image<uint8_t>(packed)}};
        parallel_for(2, [&](int i) {
            const Plane<const uint8_t> shown[] = {frames_[1].luma, frames_[2 * i].luma};
            const std::array tones = even_tones(histograms[1], histograms[2 * i]);
            const auto& [middle, outer] = pyramids[i];
            ko_qv_build_multires_pyramid(shown[0], levels, middle, &tones[0]);
            ko_qv_build_multires_pyramid(shown[1], levels, outer, &tones[1]);
            const std::optional<Motion> motion = fit_evened({middle, size, levels}, {outer, size, levels});
            motions[i] = {motion.value_or(no_motion), !motion};
        });
        if (is_on(dump_pyramids))
            for (int i = 0; i < 2; ++i) log_packed_pyramids(i, size, pyramids[i][1], pyramids[i][0]);
    }
    const StepTimer step("Warping", 3);
    parallel_for(2, [&](int i) {
        auto& [motion, is_lost] = motions[i];
        ko_qv_warp_descr grid(nullptr, size);   // tells whether the unit could follow
        is_lost = is_lost || !ko_qv_warp_calc_coordinates(grid, size, motion, 0);
        aligned_[i] = Nv12Image(size);
        if (is_lost)
            copy(frames_[1], aligned_[i]);
        else
            ko_qv_warp_host(frames_[2 * i], motion, aligned_[i]);
    });
    return motions;
}

HdrTarget hdr_reference() {
    return [](const Bracket& frames, Nv12<uint8_t> picture) {
        return std::make_unique<HdrReference>(frames, picture);
    };
}
