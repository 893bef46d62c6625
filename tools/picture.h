// PNG files and host frames.
#pragma once
#include <string>
#include <vector>

#include "ko_qv.h"

struct RgbPicture {
    int width = 0, height = 0;
    std::vector<uint8_t> rgb;   // three bytes a pixel
};

// Throw std::runtime_error with a sentence for the user.
RgbPicture read_png(const std::string& path);
void write_png(const std::string& path, const RgbPicture& picture);

void to_nv12(const RgbPicture& picture, const ko_frame& frame);
RgbPicture from_nv12(const ko_frame& frame);
