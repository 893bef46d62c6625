#include <cstdio>

#include "host.h"
#include "picture.h"
#include "tests/support/qvf.h"

static Burst noisy_burst(const Options& o, const ko_frame& truth) {
    const StillLife scene(o.width, o.height, o.seed);
    Burst burst(o.width, o.height, o.frames);
    for (int i = 0; i < o.frames; ++i) {
        const auto colour = [&](double x, double y) { return scene(x, y, o.width * (0.3 + 0.04 * i)); };
        render(colour, {i ? shaken(o, i) : identity, sensor_noise(o.gain), o.seed * 100 + i},
               burst.frames[i]);
        if (!i) render(colour, {}, truth);
    }
    return burst;
}

int compose_ull(const Options& options) {
    Options o = options;
    if (o.gain < 0) o.gain = 32;
    const Burst truth(o.width, o.height, 1);
    const Burst burst = o.pictures.empty() ? noisy_burst(o, truth.frames[0]) : frames_of(o);
    const std::vector<uint8_t> default_tuning = {1, 0, 128, 144, 255, 128, 26, 0, 0xDF, 0xFF};
    const auto container = o.tuning.empty() ? qvf({{707, default_tuning}}) : read_file(o.tuning);
    const ko_qv_binary_data tuning{container.data(), uint32_t(container.size())};

    const Session session;
    const int target = o.target.empty() || o.target == "ref" ? KO_QV_TARGET_REFERENCE_V2
                       : o.target == "cpu"                   ? KO_QV_TARGET_CPU
                       : o.target == "ipu"                   ? KO_QV_TARGET_IPU
                       : o.target == "gpu"                   ? KO_QV_TARGET_GPU_V2
                                                             : -1;
    ko_qv_ull* ull;
    ko_qv_err status =
        library.ull_init(&ull, session.context, burst.out->width, burst.out->height, &tuning, target);
    if (status) fail("The pipeline doesn't start, status " + std::to_string(status) + ".");
    ko_qv_ull_runtime_config config{};
    config.gain_factor_1 = o.gain;
    config.gain_factor_2 = 1;
    status = timed(o, [&] {
        return library.ull_compose(ull, burst.out, burst.out_postview, burst.frames.data(),
                                   burst.postviews.data(), int(burst.frames.size()), &config);
    });
    library.ull_uninit(ull);
    if (o.pictures.empty()) {
        printf("luma_psnr_db %.2f\n", luma_psnr(*burst.out, truth.frames[0]));
        printf("reference_luma_psnr_db %.2f\n", luma_psnr(burst.frames[0], truth.frames[0]));
        printf("chroma_psnr_db %.2f\n", chroma_psnr(*burst.out, truth.frames[0]));
        printf("reference_chroma_psnr_db %.2f\n", chroma_psnr(burst.frames[0], truth.frames[0]));
    }
    write_pictures(o, *burst.out, burst.frames[0]);
    if (!o.out.empty() && o.pictures.empty()) write_png(o.out + "/truth.png", from_nv12(truth.frames[0]));
    return status ? 1 : 0;
}
