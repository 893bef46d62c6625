#include "spare/dump.h"

#include "core/configuration.h"
#include "core/convert.h"
#include "core/error.h"
#include "core/image.h"
#include "core/log.h"
#include "pipelines/still/dump.h"

int ko_write_to_file(const View<const uint8_t>& picture, const std::string& path) {
    return guarded("KO_QV_FRAME", [&] { write_file(path, bytes_of(picture)); }) ? -1 : 0;
}

int ko_qv_write_qv_frame_to_file(const ko_qv_frame& frame, const std::string& path) {
    const auto write = [&] {
        const View<const uint8_t> picture = view_of(frame);
        if (frame.format == ko_qv_frame_format_plane16) {
            std::string header = "BHBY2 ";
            for (const int side : {frame.width, frame.height})
                header += {static_cast<char>(side), static_cast<char>(side >> 8)};
            write_file(path, header + "EHBP" + bytes_of(picture) + "EP");
        } else if (frame.format == ko_qv_frame_format_raw16) {
            write_file(path, bytes_of(picture));
        } else {
            const Picture planar(Layout::yuv420, picture.size);
            convert(picture, planar);
            write_file(path, bytes_of(planar));
        }
    };
    return guarded("KO_QV_LOGGER", write) ? 1 : 0;
}

void ko_qv_log_warp_params(std::span<const Motion> motions, std::span<const ko_qv_warp_descr> grids) {
    const auto file = dump_file("warp_params");
    for (size_t i = 0; file && i < motions.size(); ++i) {
        print_motion(file.get(), i, motions[i]);
        const ko_qv_warp_descr& grid = grids[i];
        const auto print_named = [&](const char* name, int value) {
            fprintf(file.get(), "warp_descr[%zu].%s = %d\n", i, name, value);
        };
        print_named("table_width", grid.table_width);
        print_named("table_height", grid.table_height);
        print_named("channel_height", grid.channel_height);
        for (const char axis : {'x', 'y'}) {
            const ko_qv_warp_descr::Table& table = axis == 'x' ? grid.x_coords : grid.y_coords;
            fprintf(file.get(), "warp_descr[%zu].%c_coords = {\n", i, axis);
            for (int y = 0; y < grid.table_height; ++y) {
                fputs("  ", file.get());
                for (int x = 0; x < grid.table_width; ++x)
                    fprintf(file.get(), "%6d,", table[y * grid.row_length + x]);
                fputs("\n", file.get());
            }
            fputs("};\n", file.get());
        }
        fputs("\n", file.get());
    }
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
