// A small host in place of a camera's: it hands frames to the library, and measures what it gets back.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "core/tuning.h"
#include "host.h"
#include "picture.h"

static const char help[] =
    "qv_compose ull [options] [PICTURE.png ...]\n"
    "    A burst of 1 to 10 noisy frames becomes one clean frame.\n"
    "qv_compose hdr [options] [DARK.png MIDDLE.png BRIGHT.png]\n"
    "    Three exposures, in any order, become one HDR picture.\n"
    "qv_compose vhdr [options] [SHORT.png LONG.png]\n"
    "    A pair of a video HDR stream becomes one frame. Files of 16 bits are linear, others in sRGB.\n"
    "    Photographs whose tones the camera has bent get dark seams around what is bright.\n"
    "\n"
    "Without pictures it composes a made-up scene, and measures the result against the truth.\n"
    "Prints one `name value` a line. Exits with 0 when the picture was composed.\n"
    "\n"
    "  --target cpu|ipu|gpu|ref   where it composes. Without it, hdr takes cpu, and ull and vhdr take ref;\n"
    "                             vhdr knows gpu and ref alone.\n"
    "                             ipu stands for an image-processing unit made of software.\n"
    "                             ull has two versions: cpu and ipu are the first, ref and gpu the second\n"
    "  --size 1920x1080           of the made-up scene\n"
    "  --frames 3                 of the made-up burst (ull)\n"
    "  --gain 32                  of the sensor; more gain, more noise (ull; hdr: 1)\n"
    "  --shake 0                  how many pixels the camera moves between frames\n"
    "  --ratio 4                  of the long exposure to the short one (vhdr)\n"
    "  --seed 1                   another number, another scene\n"
    "  --tuning FILE              a QVF container, in place of the built-in tuning (ull, hdr)\n"
    "  --repeat 1                 composes as often and prints the first and the median time\n"
    "  --out DIR                  writes composed.png, truth.png of a made-up burst, and reference.png:\n"
    "                             the first frame (ull), the middle exposure (hdr) or the long one (vhdr)\n";

template <class Number>
Number number(const std::string& name, const std::string& text, Number least, Number most) {
    char* end;
    const double value = strtod(text.c_str(), &end);
    const bool whole = std::is_integral_v<Number>;
    if (text.empty() || *end || !(value >= least && value <= most) || (whole && value != std::floor(value)))
        fail(name + " takes a " + (whole ? "whole " : "") + "number from " +
             std::to_string(static_cast<int>(least)) + " to " + std::to_string(static_cast<int>(most)) + ".");
    return static_cast<Number>(value);
}

static bool has_use(const std::string& option, const Options& o) {
    const bool is_made_up = o.pictures.empty();
    if (option == "--size" || option == "--shake" || option == "--seed") return is_made_up;
    if (option == "--frames") return is_made_up && o.mode == "ull";
    if (option == "--gain") return o.mode == "ull" || (is_made_up && o.mode == "hdr");
    if (option == "--ratio") return o.mode == "vhdr";
    if (option == "--tuning") return o.mode != "vhdr";
    return true;
}

static Options parse(std::vector<std::string> words) {
    Options o;
    if (words.empty() || (words[0] != "ull" && words[0] != "hdr" && words[0] != "vhdr"))
        fail("The first word is ull, hdr or vhdr; --help tells more.");
    o.mode = words[0];
    std::vector<std::string> options;
    for (size_t i = 1; i < words.size(); ++i) {
        const std::string& name = words[i];
        if (name[0] != '-') {
            o.pictures.push_back(name);
            continue;
        }
        if (!strstr(help, ("\n  " + name + " ").c_str()))
            fail("There is no option " + name + "; --help lists them.");
        options.push_back(name);
        if (i + 1 == words.size()) fail(name + " needs a value, as the next word.");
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
        else if (name == "--ratio")
            o.ratio = number(name, value, 1.0f, 1000.0f);
        else if (char rest; sscanf(value.c_str(), "%dx%d%c", &o.width, &o.height, &rest) != 2 ||
                            !is_possible(o.width, o.height))
            fail("--size takes a width and a height from 16 to 16384, as 1920x1080.");
    }
    for (const std::string& name : options)
        if (!has_use(name, o))
            fail(name + " has no use for " + o.mode +
                 (o.pictures.empty() ? "." : " with pictures of your own."));
    if (o.out.empty()) return o;
    std::error_code wrong;
    std::filesystem::create_directories(o.out, wrong);
    if (wrong) fail("The folder " + o.out + " can't be made: " + wrong.message() + ".");
    for (const char* name : {"/composed.png", "/reference.png"})
        for (const std::string& picture : o.pictures)
            if (std::filesystem::equivalent(picture, o.out + name, wrong))
                fail(picture + " would be overwritten: --out needs another folder.");
    return o;
}

Burst frames_of(const Options& o) {
    const std::vector<RgbPicture> pictures = read_pictures(o, read_png);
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

static void log_line(const char* line, void*) {
    if (strstr(line, "Binary data is null pointer")) return;   // The built-in tuning is meant.
    fprintf(stderr, "%s\n", line);
}

// Ctrl-C and `kill` wait for the work at hand, so that temporary files are removed. A second one doesn't.
static volatile std::sig_atomic_t is_interrupted = 0;
static void end_after_this_picture() {
    struct sigaction action {};   // without SA_RESTART: opening a pipe may take forever, and ends at once
    action.sa_handler = [](int) {
        is_interrupted = 1;
        static const char text[] = "\nStops after the picture at hand; Ctrl-C again stops now.\n";
        [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text, sizeof text - 1);
    };
    action.sa_flags = SA_RESETHAND;
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction before;
        sigaction(number, nullptr, &before);
        if (before.sa_handler != SIG_IGN) sigaction(number, &action, nullptr);   // as `nohup` asks for
    }
}
static void stop_if_interrupted() {
    if (is_interrupted) fail("Interrupted.");
}

Session::Session() : env{nullptr, log_line, nullptr} {
    stop_if_interrupted();
    library.init(&context, ipu.functions(), &env, ipu.memory());
    if (!context) fail("The library doesn't start.");
    library.load_extensions(context);
}

std::vector<uint8_t> tuning_of(const Options& o) {
    if (o.tuning.empty()) return {};
    const std::vector<uint8_t> bytes = read_file(o.tuning);
    const ko_qv_binary_data container{bytes.data(), uint32_t(bytes.size())};
    const uint16_t record = o.mode == "ull" ? ull_tuning_record : hdr_tuning_record;
    if (ko_qv_parse_qvf_record(&container, record).empty())   // the library would do without
        fail(o.tuning + " holds no tuning for " + o.mode + ".");
    return bytes;
}

int target_of(const Options& options, std::initializer_list<std::pair<const char*, int>> places) {
    std::string names;
    for (const auto& [name, target] : places) {
        if (options.target.empty() || options.target == name) return target;
        names += std::string(" ") + name;
    }
    fail("--target takes one of these for " + options.mode + ":" + names);
}

ko_qv_err timed(const Options& o, const std::function<ko_qv_err()>& compose) {
    std::vector<double> times;
    ko_qv_err status = 0;
    for (int i = 0; i < o.repeat; ++i) {
        const auto start = std::chrono::steady_clock::now();
        status |= compose();
        times.push_back(
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        stop_if_interrupted();
    }
    const double first = times[0];   // what a camera's user waits for
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    printf("status %d\nfirst_ms %.1f\ncompose_ms %.1f\n", status, first, times[times.size() / 2]);
    return status;
}

void write_pictures(const Options& o, ko_qv_err status, const ko_frame& composed, const ko_frame& reference) {
    if (o.out.empty() && !o.pictures.empty()) fputs("No picture is written without --out DIR.\n", stderr);
    if (o.out.empty() || status & (KO_QV_ERR_DATA | KO_QV_ERR_ARGUMENT)) return;
    write_png(o.out + "/composed.png", from_nv12(composed));
    write_png(o.out + "/reference.png", from_nv12(reference));
}

static int run(const std::vector<std::string>& words) {
    for (const char* wish : {"--help", "-h"})
        if (std::find(words.begin(), words.end(), wish) != words.end()) return fputs(help, stdout), 0;
    try {
        const Options options = parse(words);
        end_after_this_picture();
        const int status = options.mode == "ull"   ? compose_ull(options)
                           : options.mode == "hdr" ? compose_hdr(options)
                                                   : compose_vhdr(options);
        if (status) fputs("qv_compose: Nothing could be composed; the lines above tell why.\n", stderr);
        return status;
    } catch (const std::bad_alloc&) {
        fputs("qv_compose: There is too little memory.\n", stderr);
        return 2;
    } catch (const std::exception& error) {
        fprintf(stderr, "qv_compose: %s\n", error.what());
        return 2;
    }
}

int main(int argc, char** argv) {
    const int status = run({argv + 1, argv + argc});
    if (!fflush(stdout) && !ferror(stdout)) return status;
    fprintf(stderr, "qv_compose: The output can't be written: %s.\n", strerror(errno));
    return 2;
}
