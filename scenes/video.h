// Pairs of exposures for video HDR, and what to compare its pictures with.
#pragma once
#include "scenes/room.h"

struct VideoPair {
    VideoPair(int width, int height);

    ko_frame frames[2];   // the short exposure, then the long one
    ko_frame out;

  private:
    std::vector<OwnedFrame> owned_;
};

// The light 1 is white in the long exposure. The short one has 1 / ratio of the light, and is moved. Between
// them, the ball rolls on by 60 pixels.
VideoPair room_pair(const Room& room, float ratio, const Homography& motion, uint32_t seed);
inline double frame_of_short_exposure(int width) { return 1 + 60 / (0.12 * width); }

// The sRGB curve as tone mapping, and exposure times of that ratio
ko_vhdr_config srgb_video(float ratio);

// Both give NV12 with 8 bits. A long exposure alone gets the brightness of composed pictures.
void show(const ko_frame& composed, const ko_frame& nv12);
void show_long_exposure(const ko_frame& exposure, float ratio, const ko_frame& nv12);
