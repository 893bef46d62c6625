#include "core/dump.h"

#include <cstdio>
#include <fstream>
#include <optional>

#include "core/colour.h"
#include "core/configuration.h"
#include "core/convert.h"
#include "core/error.h"
#include "core/image.h"
#include "core/log.h"
#include "core/numbers.h"
#include "platform/system.h"

std::string dump_path(const char* name, ZelSize size, const std::string& end) {
    return std::string(ko_qv_log_get_dump_dir()) + "/IMG_" + ko_qv_log_get_timestamp() + "_" + name + "_" +
           std::to_string(size.width) + "x" + std::to_string(size.height) + end;
}

void write_file(const std::string& path, const std::string& bytes) {
    std::ofstream file(path, std::ios::binary);
    file << bytes;
    file.close();   // the disk may be full only now
    if (!file) throw Error(KO_QV_ERR_GENERAL, ("Writing frame to file " + path + " failed.").c_str());
}

std::string bytes_of(const View<const uint8_t>& picture) {
    std::string bytes;
    for (const Plane<const uint8_t>& plane : picture.planes)
        for (int y = 0; y < plane.height; ++y) bytes.append(plane.row(y), plane.row(y) + plane.width);
    return bytes;
}

namespace {
constexpr char tag[] = "KO_QV_LOGGER";

Picture as_planar_420(const View<const uint8_t>& picture) {
    Picture planar(Layout::yuv420, picture.size);
    convert(picture, planar);
    return planar;
}

// A plane, or three as pixels. Samples of 16 bits lose `shift` bits on the way to 8.
void write_pnm(const std::string& path, const View<const uint8_t>& picture, int shift) {
    const int channels = picture.layout == Layout::grey ? 1 : 3;
    const auto [width, height] = picture.size;
    std::string bytes =
        (channels == 1 ? "P5\n" : "P6\n") + std::to_string(width) + " " + std::to_string(height) + " 255\n";
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int i = 0; i < channels; ++i) {
                const uint8_t* const at = picture.planes[i].row(y) + x * picture.sample_size;
                const int sample = picture.sample_size == 1 ? at[0] : at[0] | at[1] << 8;
                bytes += static_cast<char>(std::min<int64_t>(ko_qv_round_shift(sample, shift), 255));
            }
    write_file(path, bytes);
}

bool is_on() { return ko_qv_log_get_dump_mask() && ko_qv_log_get_dump_dir(); }

void log_pnm(const char* name, View<const uint8_t> picture, int shift, const char* extension) {
    if (!is_on()) return;
    guarded(tag, [&] {
        const Layout layout = picture.layout;
        const bool shared = layout == Layout::nv12 || layout == Layout::yuv420;
        const bool in_planes = layout == Layout::grey || layout == Layout::yuv444 || layout == Layout::rgb;
        require(picture.sample_size == 1 ? shared || in_planes : picture.sample_size == 2 && in_planes,
                "Unsupported frame format");
        std::optional<Picture> rgb;
        if (shared) {
            rgb.emplace(Layout::rgb, picture.size);
            ko_qv_yuv420_to_rgb(picture, *rgb);
            picture = *rgb;
        }
        write_pnm(dump_path(name, picture.size, extension), picture, shift);
    });
}
}

void ko_qv_log_ko_frame(const char* name, const std::vector<View<const uint8_t>>& pictures) {
    if (!is_on()) return;
    for (size_t i = 0; i < pictures.size(); ++i)
        guarded(tag, [&] {
            const View<const uint8_t>& picture = pictures[i];
            const bool grey = picture.layout == Layout::grey;
            require(picture.sample_size == 1 && picture.layout <= Layout::yuv420, "Unsupported frame format");
            char number[16] = "";
            if (pictures.size() > 1) snprintf(number, sizeof number, "_%02d", static_cast<int>(i + 1));
            write_file(
                dump_path(name, picture.size, (grey ? "_P400" : "_P420") + std::string(number) + ".yuv"),
                bytes_of(grey ? picture : as_planar_420(picture)));
        });
}

void ko_qv_log_pgm_frame(const char* name, Plane<const uint8_t> plane) {
    log_pnm(name, {Layout::grey, 1, plane.size(), {plane}}, 0, ".pgm");
}
void ko_qv_log_pgm_frame(const char* name, Plane<const uint16_t> plane, int shift) {
    const Plane<const uint8_t> bytes{reinterpret_cast<const uint8_t*>(plane.data), 2 * plane.width,
                                     plane.height, plane.stride};
    log_pnm(name, {Layout::grey, 2, plane.size(), {bytes}}, shift, ".pgm");
}
void ko_qv_log_ppm_frame(const char* name, const View<const uint8_t>& picture, int shift) {
    log_pnm(name, picture, shift, ".ppm");
}

void log_bytes(const char* name, const void* bytes, size_t count) {
    if (!is_on()) return;
    guarded(tag, [&] {
        static std::atomic<int64_t> latest;
        const int64_t milliseconds = unused_time(latest, microseconds() / 1000);
        write_file(std::string(ko_qv_log_get_dump_dir()) + "/" + std::to_string(milliseconds) + "_" + name,
                   {static_cast<const char*>(bytes), count});
    });
}

int ko_qv_write_to_file_with_ftrn(const View<const uint8_t>& picture, const std::string& path,
                                  const std::array<uint32_t, 7>& words) {
    const auto write = [&] {
        require(
            picture.sample_size == 1 && (picture.layout == Layout::nv12 || picture.layout == Layout::yuv420),
            "A frame format isn't supported.");
        std::string trailer = "FTRNV2";
        for (uint32_t word : words)
            for (int shift = 0; shift < 32; shift += 8) trailer += static_cast<char>(word >> shift);
        write_file(path, bytes_of(as_planar_420(picture)) + trailer);
    };
    return guarded(tag, write) ? -1 : 0;
}
