// Pictures for debugging, in the folder and with the time that the log gives them. The functions that log
// write nothing unless the configuration has a `dump` mask. Their failures are logged, and never the
// caller's.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "core/view.h"

// IMG_<time>_<name>_<width>x<height>_P420.yuv, P400 for luma alone. Several pictures are numbered from _01
// on. NV12 is written as planar 4:2:0.
void ko_qv_log_ko_frame(const char* name, const std::vector<View<const uint8_t>>& pictures);
inline void ko_qv_log_ko_frame(const char* name, std::span<const Frame> frames) {
    ko_qv_log_ko_frame(name, std::vector<View<const uint8_t>>(frames.begin(), frames.end()));
}

// As .pgm. Samples of 16 bits are divided by 2^shift and cut off at 255.
void ko_qv_log_pgm_frame(const char* name, Plane<const uint8_t> plane);
void ko_qv_log_pgm_frame(const char* name, Plane<const uint16_t> plane, int shift);

// Pictures with colour as .ppm, luma alone as .pgm under that name
void ko_qv_log_ppm_frame(const char* name, const View<const uint8_t>& picture, int shift = 0);

// <milliseconds>_<name>: bytes as they lie in memory. Each file has a time of its own.
void log_bytes(const char* name, const void* bytes, size_t count);

// The rows of its planes, one after the other, without what lies between them
std::string bytes_of(const View<const uint8_t>& picture);
void write_file(const std::string& path, const std::string& bytes);   // throws an Error

// <folder>/IMG_<time>_<name>_<width>x<height><end>
std::string dump_path(const char* name, ZelSize size, const std::string& end);

// Writes whatever the mask is: planar 4:2:0, followed by "FTRNV2" and the words. 0, or -1 on failure; no file
// for other layouts than NV12 and planar 4:2:0.
int ko_qv_write_to_file_with_ftrn(const View<const uint8_t>& picture, const std::string& path,
                                  const std::array<uint32_t, 7>& words);
