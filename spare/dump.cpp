#include "spare/dump.h"

#include "core/configuration.h"
#include "core/error.h"
#include "core/log.h"

int ko_write_to_file(const View<const uint8_t>& picture, const std::string& path) {
    return guarded("KO_QV_FRAME", [&] { write_file(path, bytes_of(picture)); }) ? -1 : 0;
}

void ko_qv_log_ppm16_frame(const char* name, const std::array<Plane<const uint16_t>, 3>& rgb) {
    if (!ko_qv_log_get_dump_mask() || !ko_qv_log_get_dump_dir()) return;
    guarded("KO_QV_LOGGER", [&] {
        const auto [width, height] = rgb[0].size();
        std::string bytes = "P6\n" + std::to_string(width) + " " + std::to_string(height) + " 65535\n";
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (const Plane<const uint16_t>& plane : rgb) {
                    const uint16_t sample = plane.row(y)[x];
                    bytes += {static_cast<char>(sample >> 8), static_cast<char>(sample)};
                }
        write_file(dump_path(name, {width, height}, ".ppm"), bytes);
    });
}
