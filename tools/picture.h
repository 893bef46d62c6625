// PNG files and host frames.
#pragma once
#include <string>
#include <vector>

#include "ko_qv.h"

struct Picture {
    int width = 0, height = 0;
    std::vector<uint8_t> rgb;   // three bytes a pixel
};

struct LinearPicture {
    int width = 0, height = 0;
    std::vector<uint16_t> rgb;
};

// Throw std::runtime_error with a sentence for the user.
Picture read_png(const std::string& path);
LinearPicture read_linear_png(const std::string& path);
void write_png(const std::string& path, const Picture& picture);

void to_nv12(const Picture& picture, const ko_frame& frame);
Picture from_nv12(const ko_frame& frame);
