#include "spare/image_registration.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "core/convert.h"
#include "core/error.h"
#include "engines/registration/align.h"
#include "engines/registration/warp_host.h"
#include "platform/parallel.h"

static void blacken_unseen(const Motion& motion, const View<uint8_t>& frame) {
    for (int i = 0; i < 3; ++i) {
        const Channel<uint8_t> channel = channels_of(frame)[i];
        const Motion here = channel.width < frame.size.width ? at_half_size(motion) : motion;
        const zel::Bounds pixels{0, 0, channel.width - 1.0, channel.height - 1.0};
        for (int y = 0; y < channel.height; ++y) {
            const zel::Span seen =
                zel::span_into(pixels, zel::RowTransform(here.c, y), 1, {0, channel.width - 1});
            for (int x = 0; x < channel.width; ++x)
                if (x < seen.first || x > seen.last) channel.row(y)[x * channel.step] = i ? 127 : 0;
        }
    }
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
            const GlobalMotion found = ko_qv_global_me(reference, frame->planes[0]);
            if (!found.is_lost) {
                ko_qv_warp_host(frame, found.motion, frames[i]);
                blacken_unseen(found.motion, frames[i]);
            }
            flags[i] = found.is_lost;
        } catch (const std::bad_alloc&) {
            flags[i] = 1;
            out_of_memory = true;
        }
    });
    if (out_of_memory) throw Error(KO_QV_ERR_GENERAL, "There was no memory to register all frames.");
}
