// What the modes of qv_compose share.
#pragma once
#include <algorithm>
#include <functional>
#include <numeric>
#include <stdexcept>
#include <string>
#include <vector>

#include "ko_qv.h"
#include "scenes/burst.h"
#include "scenes/scene.h"
#include "scenes/soft_ipu.h"

struct Options {
    std::string mode, target, tuning, out;
    int width = 1920, height = 1080, frames = 3, repeat = 1;
    uint32_t seed = 1;
    float gain = -1, shake = 0, ratio = 4;   // a negative gain: the default
    std::vector<std::string> pictures;
};

[[noreturn]] inline void fail(const std::string& sentence) { throw std::runtime_error(sentence); }

inline const ko_qv_library& library = *GetQvLibrary();

// A burst in its order, exposures from dark to bright
template <class Picture>
std::vector<Picture> read_pictures(const Options& options, Picture (*read)(const std::string& path)) {
    std::vector<Picture> pictures;
    for (const std::string& path : options.pictures) {
        pictures.push_back(read(path));
        if (pictures.back().width != pictures[0].width || pictures.back().height != pictures[0].height)
            fail(path + " has another size than " + options.pictures[0] + ".");
    }
    const auto brightness = [](const Picture& picture) {
        return std::accumulate(picture.rgb.begin(), picture.rgb.end(), uint64_t{0});
    };
    if (options.mode != "ull") std::ranges::stable_sort(pictures, {}, brightness);
    return pictures;
}
Burst frames_of(const Options& options);                  // the pictures
Homography shaken(const Options& options, int frame);     // of the made-up scene
std::vector<uint8_t> tuning_of(const Options& options);   // the container of --tuning, or nothing

struct Session {
    SoftIpu ipu;   // for --target ipu
    ko_qv_env env;
    ko_qv_context* context = nullptr;
    Session();   // shows errors
    ~Session() {
        library.unload_extensions(context);
        library.uninit(context);
    }
};

// The target that --target names, or the first one
int target_of(const Options& options, std::initializer_list<std::pair<const char*, int>> places);
// Composes as often as asked for, and prints the status, the first and the median time.
ko_qv_err timed(const Options& options, const std::function<ko_qv_err()>& compose);
// Writes nothing where the library refused the frames: then it composed nothing.
void write_pictures(const Options& options, ko_qv_err status, const ko_frame& composed,
                    const ko_frame& reference);

// Return what main returns.
int compose_ull(const Options& options);
int compose_hdr(const Options& options);
int compose_vhdr(const Options& options);
