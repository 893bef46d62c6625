// What the pipelines of still pictures tell those who look for faults: in the log, and in the dump folder.
#pragma once
#include <cstdio>
#include <memory>
#include <span>

#include "core/configuration.h"
#include "core/histogram.h"
#include "engines/registration/align.h"

// What a host hands over for one picture
struct HostFrames {
    const ko_frame &out, &out_postview;
    std::span<const ko_frame> in, in_postviews;
};
// At the log level `trace`
void log_frames(const char* tag, const char* pipeline, const void* handle, const HostFrames& frames);

// Bits of the dump mask in HDR
enum HdrDump : uint32_t {
    dump_input = 0x1,   // with the pyramids on the processor and on OpenCL devices
    dump_input_postview = 0x2,
    dump_pyramids = 0x4,   // of the other targets
    dump_motion = 0x8,
    dump_aligned = 0x10,
    dump_deghosted = 0x20,
    dump_histogram = 0x100,
    dump_output = 0x200,
    dump_output_postview = 0x400,
    dump_luma = 0x800,
    dump_chroma = 0x1000,   // on OpenCL devices
    dump_gamma = 0x2000
};
// And in low light. The results of its steps, from `aligned` to `enhanced`, have bits of their own on OpenCL
// devices; other targets write all of them with any bit.
enum class UllDump : uint32_t {
    input = 0x1,
    input_postview = 0x2,
    motion = 0x4,
    aligned = 0x8,
    blended = 0x10,
    luma_denoised = 0x20,
    chroma_denoised = 0x40,
    enhanced = 0x80,
    output = 0x100,
    output_postview = 0x200,
    with_configuration = 0x4000   // version 1: the frames and the picture, with the host's values
};
inline bool is_on(auto dump) { return ko_qv_log_get_dump_mask() & static_cast<uint32_t>(dump); }

// The files are numbered from _01 on.
void log_pictures(const char* name, std::span<const Frame> pictures);

// How a burst moved against its first frame: names the frames that moved too far, and dumps all motions.
void log_motions(const char* tag, std::span<const GlobalMotion> motions);

// The pyramids that the outer exposures are aligned by, each followed by that of the middle one
void log_pyramids(std::span<const Frame> frames, std::span<const Histogram> histograms);

// Levels that lie in one plane, and black between them, where its memory may hold anything
void log_levels(const std::string& name, Plane<const uint8_t> pyramid, std::span<const ZelRect> levels);

// The pyramids in packed form, for one of the outer exposures (0 or 1)
void log_packed_pyramids(int exposure, ZelSize picture, Plane<const uint8_t> outer,
                         Plane<const uint8_t> middle);

// What the luma is fused of: the exposures and their pyramids, and then that of the result
void log_fused_luma(std::span<const Frame> exposures, const std::array<Plane<const uint8_t>, 4>& pyramids,
                    std::span<const ZelRect> levels);

// Texts: <name>_<time>.log. Null, after a message, where it can't be written; and without a logger.
std::unique_ptr<FILE, int (*)(FILE*)> dump_file(const char* name);
void print_motion(FILE* file, size_t number, const Motion& motion);
void ko_qv_log_gamma(std::span<const uint16_t> table);
void ko_qv_log_warp_params(std::span<const Motion> motions);
void ko_qv_log_histogram(std::span<const Histogram> histograms);   // with their distributions
