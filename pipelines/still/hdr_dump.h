// What the HDR pipeline found out, and its pictures, in the dump folder.
#pragma once
#include <span>

#include "core/configuration.h"
#include "core/histogram.h"
#include "engines/registration/motion.h"

// Bits of the dump mask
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
inline bool is_on(HdrDump dump) { return ko_qv_log_get_dump_mask() & dump; }

// The files are numbered from _01 on.
void log_pictures(const char* name, std::span<const Frame> pictures);

// The pyramids that the outer exposures are aligned by, each followed by that of the middle one
void log_pyramids(std::span<const Frame> frames, std::span<const Histogram> histograms);

// The same in packed form, for one of the outer exposures (0 or 1)
void log_packed_pyramids(int exposure, Plane<const uint8_t> outer, Plane<const uint8_t> middle);

// Texts: <name>_<time>.log
void ko_qv_log_gamma(std::span<const uint16_t> table);
void ko_qv_log_warp_params(std::span<const Motion> motions);
void ko_qv_log_histogram(std::span<const Histogram> histograms);   // with their distributions
