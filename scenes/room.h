// A bracket of a room with a sunlit window, a dark corner and a moving ball, and what a good picture of it
// shows.
#pragma once
#include "scenes/burst.h"
#include "scenes/scene.h"

class Room {
  public:
    const int width, height;
    Room(int width, int height, uint32_t seed) : width(width), height(height), surfaces_(seed) {}

    // Linear; 1 is white in the middle exposure. `frame` tells where the ball is: in a bracket 0 to 2.
    Rgb light(double x, double y, double frame) const;
    struct Disc {
        double x, y, radius;
    };
    Disc ball(double frame) const { return {width * (0.38 + 0.12 * frame), height * 0.62, height / 14.0}; }

  private:
    Surfaces surfaces_;
};

// Codes from 0 to 1; each stop doubles the light.
Rgb srgb(Rgb light, double stops = 0);
// The same curve for a host to hand over: 8-bit codes of 1024 linear values
std::vector<uint16_t> srgb_table();

// Exposures of -2, 0 and +2 stops, with their postviews. The middle one has no motion.
Burst bracket(const Room& room, const Homography& dark, const Homography& bright, float noise, uint32_t seed);
void scale_postviews(Burst& burst);

// The share of another frame's ball that is mixed into a picture of frame 1, which shows the light changed by
// so many stops
double ghost_at(const Room& room, const ko_frame& picture, double other_frame, double stops = 0);

struct RoomMeasures {
    double white_detail, black_detail;   // texture shown where the reference is white or black; at most 1
    double ghost;                        // what is left of the ball where the other frames saw it
    double chroma_error;                 // mean of U and V
};
RoomMeasures measure(const Room& room, const ko_frame& reference, const ko_frame& picture);
