// A small host, as a camera's: it hands frames to the library, and measures what comes back.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <stdexcept>

#include "ko_qv.h"
#include "picture.h"
#include "tests/support/burst.h"
#include "tests/support/qvf.h"
#include "tests/support/scene.h"

static const char help[] =
    "qv_compose ull|hdr|vhdr [options] [PICTURE.png ...]\n"
    "\n"
    "Composes the pictures, or without any a made-up scene whose truth is known, and prints\n"
    "one `name value` a line. Exits with 0 when the picture was composed.\n"
    "\n"
    "  --target cpu|ipu|gpu|ref   where it composes (ull: ref, hdr: cpu)\n"
    "  --size 1920x1080           of the made-up scene\n"
    "  --frames 3                 of the burst\n"
    "  --gain 32                  of the sensor; more gain, more noise\n"
    "  --shake 0                  how many pixels the camera moves between frames\n"
    "  --seed 1                   another number, another scene\n"
    "  --tuning FILE              a QVF container\n"
    "  --repeat 1                 composes as often and prints the median time\n"
    "  --out DIR                  writes composed.png, reference.png and truth.png\n";

namespace {
struct Options {
    std::string mode, target, tuning, out;
    int width = 1920, height = 1080, frames = 3, repeat = 1;
    uint32_t seed = 1;
    float gain = 32, shake = 0;
    std::vector<std::string> pictures;
};

[[noreturn]] void fail(const std::string& sentence) { throw std::runtime_error(sentence); }

template <class Number>
Number number(const std::string& name, const std::string& text, Number least, Number most) {
    char* end;
    const double value = strtod(text.c_str(), &end);
    if (text.empty() || *end || !(value >= least && value <= most))
        fail(name + " takes a number from " + std::to_string(least) + " to " + std::to_string(most) + ".");
    return static_cast<Number>(value);
}

Options parse(std::vector<std::string> words) {
    Options o;
    if (words.empty() || (words[0] != "ull" && words[0] != "hdr" && words[0] != "vhdr"))
        fail("The first word is ull, hdr or vhdr; --help tells more.");
    o.mode = words[0];
    for (size_t i = 1; i < words.size(); ++i) {
        const std::string& name = words[i];
        if (name.rfind("--", 0) != 0) {
            o.pictures.push_back(name);
            continue;
        }
        if (i + 1 == words.size()) fail(name + " needs a value.");
        const std::string& value = words[++i];
        if (name == "--target")
            o.target = value;
        else if (name == "--tuning")
            o.tuning = value;
        else if (name == "--out")
            o.out = value;
        else if (name == "--frames")
            o.frames = number(name, value, 1, 10);
        else if (name == "--repeat")
            o.repeat = number(name, value, 1, 10000);
        else if (name == "--seed")
            o.seed = number(name, value, 0u, 1000000u);
        else if (name == "--gain")
            o.gain = number(name, value, 0.0f, 255.0f);
        else if (name == "--shake")
            o.shake = number(name, value, 0.0f, 1000.0f);
        else if (name != "--size")
            fail("There is no option " + name + "; --help lists them.");
        else if (sscanf(value.c_str(), "%dx%d", &o.width, &o.height) != 2 ||
                 std::min(o.width, o.height) < 16 || std::max(o.width, o.height) > 16384)
            fail("--size takes a width and a height from 16 to 16384, as 1920x1080.");
    }
    return o;
}

const ko_qv_library& library = *GetQvLibrary();

Burst frames_of(const Options& o) {
    std::vector<Picture> pictures;
    for (const std::string& path : o.pictures) {
        pictures.push_back(read_png(path));
        if (pictures.back().width != pictures[0].width || pictures.back().height != pictures[0].height)
            fail(path + " has another size than " + o.pictures[0] + ".");
    }
    Burst burst(pictures[0].width, pictures[0].height, int(pictures.size()));
    for (size_t i = 0; i < pictures.size(); ++i) to_nv12(pictures[i], burst.frames[i]);
    return burst;
}

// A hand moves the camera by up to `shake` pixels, and turns it by a fortieth of that in degrees.
Homography shaken(const Options& o, int frame) {
    const double direction = 2.4 * frame + o.seed;
    return camera_motion(o.width, o.height, o.shake * std::cos(direction), o.shake * std::sin(direction),
                         o.shake / 40 * std::sin(3 * direction));
}

Burst noisy_burst(const Options& o, const ko_frame& truth) {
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

void log_line(const char* line, void*) { fprintf(stderr, "%s\n", line); }

struct Session {
    ko_qv_env env{nullptr, log_line, nullptr};   // errors alone
    ko_qv_context* context = nullptr;
    Session() {
        library.init(&context, nullptr, &env, nullptr);
        if (!context) fail("The library doesn't start.");
    }
    ~Session() { library.uninit(context); }
};

std::vector<uint8_t> read_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) fail(path + " can't be read.");
    return {std::istreambuf_iterator<char>(file), {}};
}

int compose_ull(const Options& o) {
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
    std::vector<double> times;
    for (int i = 0; i < o.repeat; ++i) {
        const auto start = std::chrono::steady_clock::now();
        status |= library.ull_compose(ull, burst.out, burst.out_postview, burst.frames.data(),
                                      burst.postviews.data(), int(burst.frames.size()), &config);
        times.push_back(
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    library.ull_uninit(ull);

    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    printf("status %d\ncompose_ms %.1f\n", status, times[times.size() / 2]);
    if (o.pictures.empty()) {
        printf("luma_psnr_db %.2f\n", luma_psnr(*burst.out, truth.frames[0]));
        printf("reference_luma_psnr_db %.2f\n", luma_psnr(burst.frames[0], truth.frames[0]));
        printf("chroma_psnr_db %.2f\n", chroma_psnr(*burst.out, truth.frames[0]));
        printf("reference_chroma_psnr_db %.2f\n", chroma_psnr(burst.frames[0], truth.frames[0]));
    }
    if (!o.out.empty()) {
        std::filesystem::create_directories(o.out);
        write_png(o.out + "/composed.png", from_nv12(*burst.out));
        write_png(o.out + "/reference.png", from_nv12(burst.frames[0]));
        if (o.pictures.empty()) write_png(o.out + "/truth.png", from_nv12(truth.frames[0]));
    }
    return status ? 1 : 0;
}
}

int main(int argc, char** argv) {
    const std::vector<std::string> words(argv + 1, argv + argc);
    if (std::find(words.begin(), words.end(), "--help") != words.end()) return fputs(help, stdout), 0;
    try {
        const Options options = parse(words);
        if (options.mode != "ull") fail("The library can't compose " + options.mode + " yet.");
        return compose_ull(options);
    } catch (const std::exception& error) {
        fprintf(stderr, "qv_compose: %s\n", error.what());
        return 2;
    }
}
