// What a host hands over for one picture.
#pragma once
#include <cmath>
#include <memory>
#include <new>
#include <vector>

#include "include/ko_qv.h"

using OwnedFrame = std::unique_ptr<ko_frame, void (*)(ko_frame*)>;
inline OwnedFrame new_frame(int width, int height, ko_frame_format format) {
    const ko_qv_library& library = *GetQvLibrary();
    OwnedFrame frame(library.alloc_frame(width, height, format), library.free_frame);
    if (!frame) throw std::bad_alloc();
    return frame;
}

// Owns NV12 frames; the records may be changed at will.
class Burst {
  public:
    Burst(int width, int height, int count)
        : out(add(width, height)), out_postview(add(width / 4, height / 4)) {
        for (int i = 0; i < count; ++i) {
            frames.push_back(*add(width, height));
            postviews.push_back(*add(width / 4, height / 4));
        }
    }

  private:
    std::vector<OwnedFrame> owned_;
    ko_frame* add(int width, int height) {
        owned_.push_back(new_frame(width, height, ko_frame_format_nv12));
        ko_frame* const frame = owned_.back().get();
        std::fill_n(static_cast<uint8_t*>(frame->data), frame->size, 0x55);
        return frame;
    }

  public:
    ko_frame *out, *out_postview;
    std::vector<ko_frame> frames, postviews;
};

inline int luma_at(const ko_frame& frame, int x, int y) {
    return static_cast<const uint8_t*>(frame.data)[int64_t{y} * frame.stride + x];
}

// Luma, then colour, without what lies between the rows.
inline std::vector<uint8_t> pixels(const ko_frame& frame) {
    std::vector<uint8_t> bytes;
    for (int y = 0; y < frame.height + frame.height / 2; ++y) {
        const uint8_t* const row = static_cast<const uint8_t*>(frame.data) + int64_t{y} * frame.stride;
        bytes.insert(bytes.end(), row, row + frame.width / 2 * 2);
    }
    return bytes;
}

// How far a frame is from the truth, in decibels: the more, the nearer.
inline double psnr(const ko_frame& frame, const ko_frame& truth, int first_row, int rows) {
    double squares = 0;
    const int width = frame.width / 2 * 2;
    for (int y = first_row; y < first_row + rows; ++y)
        for (int x = 0; x < width; ++x) {
            const double difference = luma_at(frame, x, y) - luma_at(truth, x, y);
            squares += difference * difference;
        }
    return 10 * std::log10(255.0 * 255.0 * rows * width / std::max(squares, 1e-9));
}
inline double luma_psnr(const ko_frame& frame, const ko_frame& truth) {
    return psnr(frame, truth, 0, frame.height);
}
inline double chroma_psnr(const ko_frame& frame, const ko_frame& truth) {
    return psnr(frame, truth, frame.height, frame.height / 2);
}
