/*
 * Composes three exposures into one HDR picture through the library and, for a made-up room,
 * prints how good the result is. The homographies that shake the made-up dark and bright frames
 * serve again as the truth for the motions the library dumps. The tuning bytes and the gamma table
 * are lent to the library by pointer, so compose_hdr keeps them in scope around the calls.
 * Pictures from disk have no known truth, so they are composed and written without scores.
 */
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "host.h"
#include "scenes/room.h"
#include "scenes/system_folder.h"

// By how many pixels a corner is misplaced at most, by the motions that the library dumped
static double motion_error(const std::filesystem::path& folder, const Burst& burst, const Homography& dark,
                           const Homography& bright) {
    double worst = 0;
    int found = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        // With position 0, rfind can match at the start of the name alone and then returns 0; npos
        // counts as true and skips the file.
        if (entry.path().filename().string().rfind("warp_params", 0)) continue;
        std::ifstream file(entry.path());
        // Each file is read as three records in burst order; the middle frame is the reference,
        // hence identity.
        const Homography truths[] = {dark, identity, bright};
        for (const Homography& truth : truths) {
            Homography motion;
            std::string word;
            std::getline(file, word);
            for (double& term : motion) file >> word, term = std::strtod(word.c_str(), nullptr);
            if (!file) return NAN;   // The disk may be full.
            // The first getline finishes the line of the ninth number, the second drops one more,
            // so that the next record starts at its own first line.
            std::getline(file, word), std::getline(file, word);
            for (const double x : {0.0, burst.out->width - 1.0})
                for (const double y : {0.0, burst.out->height - 1.0}) {
                    const auto at = [&](const Homography& h, int row) {
                        // The third row is the perspective divisor. Where the truth is identity, a
                        // motion that is a pure shift by (3, 4) scores 5 at each corner.
                        return (h[row] * x + h[row + 1] * y + h[row + 2]) / (h[6] * x + h[7] * y + h[8]);
                    };
                    worst = std::max(worst,
                                     std::hypot(at(motion, 0) - at(truth, 0), at(motion, 3) - at(truth, 3)));
                }
            ++found;
        }
    }
    // Without a dump the result is NAN, because 0 would read as a perfect match.
    return found ? worst : NAN;
}

int compose_hdr(const Options& o) {
    const Room room(o.width, o.height, o.seed);
    const Homography dark = shaken(o, 1), bright = shaken(o, 2);
    Burst burst = o.pictures.empty()
                      ? bracket(room, dark, bright, sensor_noise(std::max(o.gain, 1.0f)), o.seed)
                      : frames_of(o);
    // The calls below pass the count 3 as a constant, so the burst has to hold exactly that many
    // frames.
    if (burst.frames.size() != 3) fail("Three pictures are composed: a dark, a middle and a bright one.");
    scale_postviews(burst);

    // The motions that the library finds are in its dumps alone.
    std::unique_ptr<SystemFolder> folder;
    // Declared before the session and therefore destroyed after it. If KO_QV_SYSTEM_DIR is set
    // already, folder stays null and no motion error is printed.
    if (o.pictures.empty() && !getenv("KO_QV_SYSTEM_DIR"))
        folder = std::make_unique<SystemFolder>("dump=8\n");
    const Session session;
    const int target = target_of(o, {{"cpu", KO_QV_TARGET_CPU},
                                     {"ipu", KO_QV_TARGET_IPU},
                                     {"gpu", KO_QV_TARGET_GPU},
                                     {"ref", KO_QV_TARGET_REFERENCE}});
    const std::vector<uint8_t> container = tuning_of(o);
    const ko_qv_binary_data tuning{container.data(), uint32_t(container.size())};
    ko_qv_hdr* hdr;
    ko_qv_err status =
        library.hdr_init(&hdr, session.context, burst.out->width, burst.out->height, &tuning, target);
    if (status) fail("The pipeline doesn't start, status " + std::to_string(status) + ".");
    const std::vector<uint16_t> gamma = srgb_table();
    const ko_qv_hdr_runtime_config config{gamma.data(), {}, uint32_t(gamma.size())};
    status = timed(o, [&] {
        return library.hdr_compose(hdr, burst.out, burst.out_postview, burst.frames.data(),
                                   burst.postviews.data(), 3, &config);
    });
    library.hdr_uninit(hdr);

    if (o.pictures.empty()) {
        if (folder) printf("motion_error_px %.2f\n", motion_error(folder->path(), burst, dark, bright));
        const RoomMeasures seen = measure(room, burst.frames[1], *burst.out);
        printf("white_detail %.3f\nblack_detail %.3f\nghost %.3f\nchroma_error %.2f\n", seen.white_detail,
               seen.black_detail, seen.ghost, seen.chroma_error);
    }
    write_pictures(o, status, *burst.out, burst.frames[1]);
    return status ? 1 : 0;
}
