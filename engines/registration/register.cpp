#include "engines/registration/register.h"

#include "core/timer.h"
#include "engines/registration/warp_host.h"
#include "platform/parallel.h"

std::vector<GlobalMotion> find_motions(std::span<const Frame> burst) {
    if (burst.size() == 1) return {};
    const Pyramid reference = [&] {
        const StepTimer step("Multires");
        return reference_pyramid(burst[0].luma);
    }();
    const StepTimer step("AlignEst", 1);
    std::vector<GlobalMotion> motions(burst.size() - 1);
    parallel_for(static_cast<int>(motions.size()),
                 [&](int i) { motions[i] = ko_qv_global_me(reference, burst[i + 1].luma); });
    return motions;
}

std::vector<GlobalMotion> put_onto_first(std::vector<AlignedFrame>& burst, std::vector<Nv12Image>& warped) {
    const std::vector<GlobalMotion> motions = find_motions(std::vector<Frame>(burst.begin(), burst.end()));
    const StepTimer step("Warping", 2);
    warped.resize(motions.size());
    parallel_for(static_cast<int>(motions.size()), [&](int i) {
        if (!motions[i].is_undone_by_warp()) return;
        warped[i] = Nv12Image(burst[0].luma.size());
        ko_qv_warp_host(burst[i + 1], motions[i].motion, warped[i]);
        burst[i + 1] = {warped[i], true};
    });
    std::vector<AlignedFrame> usable{burst[0]};
    for (size_t i = 0; i < motions.size(); ++i)
        if (!motions[i].is_lost) usable.push_back(burst[i + 1]);
    burst = std::move(usable);
    return motions;
}
