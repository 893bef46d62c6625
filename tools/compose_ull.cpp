/*
 * Composes a noisy burst through the library and scores the result against a noise-free rendering
 * of the same scene. The burst is composed and written first; a made-up one is then scored, and
 * depending on the target this takes further compositions that put enhancement on both sides of
 * the comparison or on neither. Each run goes through Ull, which ties a library handle to a scope
 * and borrows the burst, so burst and session must outlive it.
 */
#include <cstdio>

#include "core/tuning.h"
#include "host.h"
#include "picture.h"
#include "pipelines/still/ull.h"
#include "scenes/qvf.h"

static Burst noisy_burst(const Options& o, const ko_frame& truth) {
    const StillLife scene(o.width, o.height, o.seed);
    Burst burst(o.width, o.height, o.frames);
    for (int i = 0; i < o.frames; ++i) {
        // The third argument moves on with each frame: at width 1920 it is 576, then 652.8, then
        // 729.6. So the frames differ by more than shake and noise.
        const auto colour = [&](double x, double y) { return scene(x, y, o.width * (0.3 + 0.04 * i)); };
        // Frame 0 stays unshaken, which lines it up with the truth. Seed 1 gives the noise seeds
        // 100, 101, 102, so frames don't repeat each other's noise.
        render(colour, {i ? shaken(o, i) : identity, sensor_noise(o.gain), o.seed * 100 + i},
               burst.frames[i]);
        if (!i) render(colour, {}, truth);
    }
    return burst;
}

// The entries are copies of the frame's descriptor and refer to the same pixels, so the source has
// to outlive the returned burst.
static Burst copies_of(const ko_frame& frame, int count) {
    Burst burst(frame.width, frame.height, 1);
    burst.frames.assign(count, frame);
    burst.postviews.assign(count, burst.postviews[0]);
    return burst;
}

namespace {
class Ull {
  public:
    Ull(const Session& session, const Burst& burst, const std::vector<uint8_t>& container, int target,
        float gain)
        : burst_(burst) {
        const ko_qv_binary_data tuning{container.data(), uint32_t(container.size())};
        const ko_qv_err status =
            library.ull_init(&ull_, session.context, burst.out->width, burst.out->height, &tuning, target);
        // Throwing here skips the destructor, so ull_uninit never gets a handle from a failed
        // start.
        if (status) fail("The pipeline doesn't start, status " + std::to_string(status) + ".");
        config_.gain_factor_1 = gain;
        config_.gain_factor_2 = 1;
    }
    ~Ull() { library.ull_uninit(ull_); }
    // A copy would pass the same handle to ull_uninit twice.
    Ull(const Ull&) = delete;

    ko_qv_err compose() {
        return library.ull_compose(ull_, burst_.out, burst_.out_postview, burst_.frames.data(),
                                   burst_.postviews.data(), int(burst_.frames.size()), &config_);
    }

  private:
    const Burst& burst_;
    ko_qv_ull* ull_;
    ko_qv_ull_runtime_config config_{};
};
}

int compose_ull(const Options& options) {
    Options o = options;
    // Has to come before the burst is made, as the noise and the runtime config both use this
    // gain.
    if (o.gain < 0) o.gain = 32;
    const Burst truth(o.width, o.height, 1);
    const Burst burst = o.pictures.empty() ? noisy_burst(o, truth.frames[0]) : frames_of(o);
    const Session session;
    const int target = target_of(o, {{"ref", KO_QV_TARGET_REFERENCE_V2},
                                     {"cpu", KO_QV_TARGET_CPU},
                                     {"ipu", KO_QV_TARGET_IPU},
                                     {"gpu", KO_QV_TARGET_GPU_V2}});
    const bool is_version_1 = target == KO_QV_TARGET_CPU || target == KO_QV_TARGET_IPU;
    const std::vector<uint8_t> tuning = tuning_of(o);
    Ull ull(session, burst, tuning, target, o.gain);
    const ko_qv_err status = timed(o, [&] { return ull.compose(); });
    write_pictures(o, status, *burst.out, burst.frames[0]);
    if (!o.pictures.empty()) return status ? 1 : 0;

    if (!o.out.empty()) write_png(o.out + "/truth.png", from_nv12(truth.frames[0]));
    // Enhancement leaves the truth on purpose. Version 1 can't do without, so it has to enhance the truth,
    // too.
    const Burst true_burst = copies_of(truth.frames[0], o.frames),
                first = copies_of(burst.frames[0], o.frames);
    ko_frame expected = truth.frames[0], reference = burst.frames[0];
    if (is_version_1) {
        for (const Burst* copies : {&true_burst, &first})
            Ull(session, *copies, tuning, target, o.gain).compose();
        // Both sides have now been through the same pipeline, so enhancement doesn't count as
        // error.
        expected = *true_burst.out, reference = *first.out;
    } else if (o.tuning.empty()) {
        // This overwrites burst.out, which is why the pictures are written earlier. The container
        // is a temporary that lasts until the end of the statement, past compose().
        Ull(session, burst, qvf(ull_tuning_record, UllTuning{.enhancement_strength = 0}), target, o.gain)
            .compose();
    }
    printf("luma_psnr_db %.2f\n", luma_psnr(*burst.out, expected));
    printf("reference_luma_psnr_db %.2f\n", luma_psnr(reference, expected));
    printf("chroma_psnr_db %.2f\n", chroma_psnr(*burst.out, expected));
    printf("reference_chroma_psnr_db %.2f\n", chroma_psnr(reference, expected));
    return status ? 1 : 0;
}
