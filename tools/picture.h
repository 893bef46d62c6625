// PNG files and host frames.
#pragma once
#include <algorithm>
#include <string>
#include <vector>

#include "ko_qv.h"

struct RgbPicture {
    int width = 0, height = 0;
    std::vector<uint8_t> rgb;   // three bytes a pixel
};

struct LinearPicture {
    int width = 0, height = 0;
    std::vector<uint16_t> rgb;
};

inline bool is_possible(int width, int height) {
    return std::min(width, height) >= 16 && std::max(width, height) <= 16384;
}

// Throw std::runtime_error with a sentence for the user.
std::vector<uint8_t> read_file(const std::string& path);
RgbPicture read_png(const std::string& path);
void write_png(const std::string& path, const RgbPicture& picture);
LinearPicture read_linear_png(const std::string& path);

void to_nv12(const RgbPicture& picture, const ko_frame& frame);
RgbPicture from_nv12(const ko_frame& frame);
