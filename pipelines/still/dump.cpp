#include "pipelines/still/dump.h"

#include <cstring>
#include <string>

#include "core/convert.h"
#include "core/dump.h"
#include "core/error.h"
#include "core/log.h"
#include "engines/registration/bracket.h"

std::unique_ptr<FILE, int (*)(FILE*)> dump_file(const char* name) {
    const char* const folder = ko_qv_log_get_dump_dir();
    if (!folder) return {nullptr, fclose};
    const std::string path = std::string(folder) + "/" + name + "_" + ko_qv_log_get_timestamp() + ".log";
    FILE* const file = fopen(path.c_str(), "w");
    if (!file) LOG_ERROR("KO_QV_HDR", "Failed to open file %s", path.c_str());
    return {file, fclose};
}

void log_frames(const char* tag, const char* pipeline, const void* handle, const HostFrames& frames) {
    if (ko_qv_log_get_level() < LogLevel::trace) return;
    const auto log = [&](const std::string& name, const ko_frame& f) {
        LOG_TRACE(tag, "%s data (%p), size (%d), stride (%d), width (%d), height (%d), format (%d)",
                  name.c_str(), f.data, f.size, f.stride, f.width, f.height, f.format);
    };
    const auto& [out, out_postview, in, in_postviews] = frames;
    LOG_TRACE(tag, "%s handle (%p) for %zu input frames.", pipeline, handle, in.size());
    log("Output frame", out);
    log("Output pv frame", out_postview);
    for (size_t i = 0; i < in.size(); ++i) {
        log("Input frame " + std::to_string(i), in[i]);
        log("Input pv frame " + std::to_string(i), in_postviews[i]);
    }
}

void log_pictures(const char* name, std::span<const Frame> pictures) {
    for (size_t i = 0; i < pictures.size(); ++i)
        ko_qv_log_ppm_frame((std::string(name) + "_0" + std::to_string(i + 1)).c_str(), pictures[i]);
}

void log_motions(const char* tag, std::span<const GlobalMotion> motions) {
    std::vector<Motion> found;
    for (const auto& [motion, is_lost] : motions) {
        found.push_back(motion);
        if (is_lost)
            LOG_INFO(tag, "Alignment fallback detected. Warping skipped for %zu. frame.", found.size() + 1);
    }
    if (is_on(UllDump::motion)) ko_qv_log_warp_params(found);
}

void log_pyramids(std::span<const Frame> frames, std::span<const Histogram> histograms) {
    guarded("KO_QV_HDR", [&] {   // A narrow picture's smaller levels may find no room.
        const ZelSize size = frames[1].luma.size(), room{size.width, size.height * 3 / 2};
        for (int i = 0; i < 4; ++i) {
            const int outer = i / 2 * 2, shown = i % 2 ? 1 : outer;
            const std::array tones = even_tones(histograms[1], histograms[outer]);
            const Image<uint8_t> pyramid(room);
            memset(pyramid->data, 0, size_t(pyramid->stride) * room.height);
            ko_qv_build_multires_pyramid(frames[shown].luma, pyramid_depth(size), pyramid,
                                         &tones[shown != 1]);
            ko_qv_log_ko_frame(("pyramid_0" + std::to_string(i + 1)).c_str(),
                               {{Layout::grey, 1, room, {pyramid}}});
        }
    });
}

void log_levels(const std::string& name, Plane<const uint8_t> pyramid, std::span<const ZelRect> levels) {
    guarded("KO_QV_HDR", [&] {
        const Image<uint8_t> shown(pyramid.size());
        memset(shown->data, 0, size_t(shown->stride) * shown->height);
        for (const ZelRect& level : levels) copy(pyramid.part(level), shown->part(level));
        ko_qv_log_pgm_frame(name.c_str(), shown);
    });
}

void log_packed_pyramids(int exposure, ZelSize picture, Plane<const uint8_t> outer,
                         Plane<const uint8_t> middle) {
    std::vector<ZelRect> levels =
        pyramid_layout(picture, pyramid_depth(picture), PyramidPlacement::packed).levels;
    levels.push_back({0, 0, picture.width, picture.height});
    log_levels("luma_pyr_0" + std::to_string(2 * exposure + 1), outer, levels);
    log_levels("luma_pyr_0" + std::to_string(2 * exposure + 2), middle, levels);
}

void log_fused_luma(std::span<const Frame> exposures, const std::array<Plane<const uint8_t>, 4>& pyramids,
                    std::span<const ZelRect> levels) {
    log_pictures("lumaproc_in_frame", exposures);
    for (int i = 0; i < 3; ++i) log_levels("lumaproc_in_pyr_0" + std::to_string(i + 1), pyramids[i], levels);
    log_levels("lumaproc_out_pyr", pyramids[3], levels);
}

void print_motion(FILE* file, size_t number, const Motion& motion) {
    const double* const c = motion.c;
    fprintf(file,
            "motion_params[%zu] = {\n"
            "  %02.8f, %02.8f, %02.8f,\n  %02.8f, %02.8f, %02.8f,\n  %02.8f, %02.8f, %02.8f \n};\n",
            number, c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7], c[8]);
}

void ko_qv_log_warp_params(std::span<const Motion> motions) {
    const auto file = dump_file("warp_params");
    for (size_t i = 0; file && i < motions.size(); ++i) print_motion(file.get(), i, motions[i]);
}

// In lines of 16, which begin with `indent`
template <class Value>
static void print(FILE* file, const char* indent, const char* format, std::span<const Value> values) {
    for (size_t i = 0; i < values.size(); ++i) {
        if (i % 16 == 0) fputs(indent, file);
        fprintf(file, format, values[i]);
        if (i % 16 == 15) fputs("\n", file);
    }
}

void ko_qv_log_histogram(std::span<const Histogram> histograms) {
    const auto file = dump_file("histogram");
    if (!file) return;
    const auto print_named = [&](const char* name, size_t index, const char* format,
                                 std::span<const uint32_t> values) {
        fprintf(file.get(), "%s[%zu] = {\n", name, index);
        print(file.get(), "  ", format, values);
        fputs("};\n\n", file.get());
    };
    for (size_t i = 0; i < histograms.size(); ++i) {
        print_named("histogram", i, "%8d,", histograms[i]);
        print_named("cdf", i, "%4d,", ko_qv_histogram_cdf(histograms[i], 8));
    }
}

void ko_qv_log_gamma(std::span<const uint16_t> table) {
    const auto file = dump_file("gamma");
    if (!file) return;
    fputs("# gamma = {\n", file.get());
    print(file.get(), "#   ", "%8d,", table.first(table.size() / 16 * 16));
    fputs("# };\n\n", file.get());
    for (const uint16_t value : table) fprintf(file.get(), "%d\n", value);
}
