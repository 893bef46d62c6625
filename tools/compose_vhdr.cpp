/*
 * Composes one short and one long exposure with the library's video HDR pipeline and compares the
 * result with the long exposure alone. The pair comes from a made-up room or from two files. The
 * composed frame and the long exposure are converted for display into a second burst, whose last
 * frame holds the truth for the scores.
 */
#include <cstdio>

#include "host.h"
#include "picture.h"
#include "scenes/video.h"

static VideoPair made_up_pair(const Options& o, const Room& room) {
    // The seed serves as an angle in radians, so the shift is o.shake long whatever the seed: seed
    // 1 and shake 10 give about (5.4, 8.4).
    const double direction = o.seed;
    return room_pair(
        room, o.ratio,
        camera_motion(o.width, o.height, o.shake * std::cos(direction), o.shake * std::sin(direction)),
        o.seed);
}

static VideoPair pair_of_files(const Options& o) {
    if (o.pictures.size() != 2) fail("Two pictures are composed: a short exposure and a long one.");
    const std::vector<LinearPicture> pictures = read_pictures(o, read_linear_png);
    // Odd sizes are rounded down to even ones, 1921 to 1920.
    VideoPair pair(pictures[0].width / 2 * 2, pictures[0].height / 2 * 2);
    for (int i = 0; i < 2; ++i) {
        const LinearPicture& picture = pictures[i];
        const auto light = [&](double x, double y) {
            // Rows are stepped by the picture's own width, not the rounded one, or an odd width
            // would skew the picture.
            const uint16_t* const c = &picture.rgb[3 * (size_t(y) * picture.width + size_t(x))];
            return Rgb{c[0] / 65535.0f, c[1] / 65535.0f, c[2] / 65535.0f};
        };
        expose(light, identity, 0, pair.frames[i]);
    }
    return pair;
}

int compose_vhdr(const Options& o) {
    const Room room(o.width, o.height, o.seed);
    VideoPair pair = o.pictures.empty() ? made_up_pair(o, room) : pair_of_files(o);
    // Taken from the pair, since files may differ in size from the options.
    const int width = pair.out.width, height = pair.out.height;

    const Session session;
    const int target = target_of(o, {{"ref", KO_QV_TARGET_REFERENCE_V2}, {"gpu", KO_QV_TARGET_GPU_V2}});
    ko_qv_vhdr* vhdr;
    ko_qv_err status = library.vhdr_v2_init(&vhdr, session.context, width, height, nullptr, target);
    if (status) fail("The pipeline doesn't start, status " + std::to_string(status) + ".");
    const ko_vhdr_config config = srgb_video(o.ratio);
    status = timed(o, [&] { return library.vhdr_v2_compose(vhdr, &pair.out, pair.frames, &config); });
    library.vhdr_v2_uninit(vhdr);

    const Burst shown(width, height, 2);
    const ko_frame &long_one = shown.frames[0], &truth = shown.frames[1];
    show(pair.out, *shown.out);
    show_long_exposure(pair.frames[1], o.ratio, long_one);
    write_pictures(o, status, *shown.out, long_one);
    if (!o.pictures.empty()) return status ? 1 : 0;

    // A ratio of 4 gives -2 stops, used for the truth and the ghost measure alike.
    const double stops = -std::log2(o.ratio);
    render([&](double x, double y) { return srgb(room.light(x, y, 1), stops); }, {}, truth);
    printf("luma_psnr_db %.2f\nreference_luma_psnr_db %.2f\nghost %.3f\n", luma_psnr(*shown.out, truth),
           luma_psnr(long_one, truth), ghost_at(room, *shown.out, frame_of_short_exposure(width), stops));
    return status ? 1 : 0;
}
