#include "engines/registration/register.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "core/convert.h"
#include "core/error.h"
#include "core/timer.h"
#include "platform/parallel.h"

bool put_onto(const Pyramid& reference, const View<const uint8_t>& frame, const View<uint8_t>& dst) {
    const GlobalMotion found = ko_qv_global_me(reference, frame.planes[0]);
    if (!found.is_lost) ko_qv_warp_host(frame, found.motion, dst);
    return !found.is_lost;
}

std::vector<GlobalMotion> put_onto_first(std::vector<Frame>& burst, std::vector<Nv12Image>& warped) {
    const int count = static_cast<int>(burst.size()) - 1;
    for (int i = 0; i < count; ++i) warped.emplace_back(burst[0].luma.size());
    const Pyramid reference = [&] {
        const StepTimer step("Multires");
        return reference_pyramid(burst[0].luma);
    }();
    std::vector<GlobalMotion> motions(count);
    {
        const StepTimer step("AlignEst", 1);
        parallel_for(count, [&](int i) { motions[i] = ko_qv_global_me(reference, burst[i + 1].luma); });
    }
    const StepTimer step("Warping", 2);
    parallel_for(count, [&](int i) {
        if (!motions[i].is_lost) ko_qv_warp_host(burst[i + 1], motions[i].motion, warped[i]);
    });
    burst.resize(1);
    for (int i = 0; i < count; ++i)
        if (!motions[i].is_lost) burst.push_back(warped[i]);
    return motions;
}

void ko_qv_image_registration(std::span<const View<uint8_t>> frames, int base, std::span<int32_t> flags) {
    const int count = static_cast<int>(frames.size());
    require(count >= 1 && count <= 10 && flags.size() == frames.size(), "A burst has 1 to 10 frames.");
    require(base >= 0 && base < count, "The base frame is not one of the burst.");
    for (const auto& frame : frames)
        require(frame.layout == frames[base].layout && same(frame.size, frames[base].size),
                "The frames differ in size.");
    const Pyramid reference = reference_pyramid(frames[base].planes[0]);
    std::atomic<bool> out_of_memory = false;
    std::fill(flags.begin(), flags.end(), 0);
    parallel_for(count, [&](int i) {
        try {
            if (i == base) return;
            const Picture frame(frames[i].layout, frames[i].size);
            copy(frames[i], frame);
            flags[i] = !put_onto(reference, frame, frames[i]);
        } catch (const std::bad_alloc&) {
            flags[i] = 1;
            out_of_memory = true;
        }
    });
    if (out_of_memory) throw Error(KO_QV_ERR_GENERAL, "There was no memory to register all frames.");
}
