#include "engines/registration/register.h"

#include <atomic>
#include <new>

#include "core/error.h"
#include "platform/parallel.h"

static bool put_onto(const Pyramid& reference, const Yuv<const uint8_t>& frame, const Yuv<uint8_t>& dst) {
    const GlobalMotion found = ko_qv_global_me(reference, frame[0]);
    if (!found.exceeds_envelope) ko_qv_warp_host(frame, found.motion, dst);
    return !found.exceeds_envelope;
}

bool put_onto(const Pyramid& reference, Nv12<const uint8_t> frame, Nv12<uint8_t> dst) {
    return put_onto(reference, yuv_of(frame), yuv_of(dst));
}

void ko_qv_image_registration(std::span<const Yuv<uint8_t>> frames, int base, std::span<int32_t> flags) {
    const int count = static_cast<int>(frames.size());
    require(count >= 1 && count <= 10 && flags.size() == frames.size(), "A burst has 1 to 10 frames.");
    require(base >= 0 && base < count, "The base frame is not one of the burst.");
    for (const auto& frame : frames)
        for (int i = 0; i < 3; ++i)
            require(frame[i].width == frames[base][i].width && frame[i].height == frames[base][i].height,
                    "The frames differ in size.");
    const Pyramid reference = reference_pyramid(frames[base][0]);
    std::atomic<bool> out_of_memory = false;
    parallel_for(count, [&](int i) {
        try {
            const Yuv<const uint8_t> frame{frames[i][0], frames[i][1], frames[i][2]};
            flags[i] = i != base && !put_onto(reference, frame, frames[i]);
        } catch (const std::bad_alloc&) {
            flags[i] = 1;
            out_of_memory = true;
        }
    });
    if (out_of_memory) throw Error(KO_QV_ERR_GENERAL, "There was no memory to register all frames.");
}
