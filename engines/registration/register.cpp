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

std::vector<GlobalMotion> put_onto_first(std::vector<Frame>& burst, std::vector<Nv12Image>& warped) {
    const std::vector<GlobalMotion> motions = find_motions(burst);
    const int count = static_cast<int>(motions.size());
    const StepTimer step("Warping", 2);
    warped.resize(count);
    parallel_for(count, [&](int i) {
        if (motions[i].is_lost) return;
        warped[i] = Nv12Image(burst[0].luma.size());
        ko_qv_warp_host(burst[i + 1], motions[i].motion, warped[i]);
    });
    burst.resize(1);
    for (int i = 0; i < count; ++i)
        if (!motions[i].is_lost) burst.push_back(warped[i]);
    return motions;
}
