// Made-up pictures whose truth is known: surfaces that show the same content at any motion, exposure and
// noise. The same seed gives the same bytes.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>

#include "include/ko_qv.h"

struct Rgb {
    float r, g, b;
};
inline Rgb operator*(Rgb c, float f) { return {c.r * f, c.g * f, c.b * f}; }
inline Rgb mix(Rgb a, Rgb b, float share) {
    return {a.r + (b.r - a.r) * share, a.g + (b.g - a.g) * share, a.b + (b.b - a.b) * share};
}

// Takes a point of the reference to where another frame shows it; row by row.
using Homography = std::array<double, 9>;
inline constexpr Homography identity{1, 0, 0, 0, 1, 0, 0, 0, 1};
Homography inverse(const Homography& h);
// How the camera turns about the picture's centre, and how much larger it shows things. `tilt` turns it
// sideways: half of that is about what the points at the left and right edge move by.
struct Turn {
    Turn(double by_degrees = 0, double by_scale = 1, double by_tilt = 0)
        : degrees(by_degrees), scale(by_scale), tilt(by_tilt) {}
    double degrees, scale, tilt;
};
// Turned, then shifted
Homography camera_motion(int width, int height, double dx, double dy, const Turn& turn = {});

// Discs of 5 to 400 pixels that cover each other, many of them with grain. Colours are 0 to 1. `clutter` is
// the share of places that have a small disc.
class Surfaces {
  public:
    explicit Surfaces(uint32_t seed, float clutter = 0.25f) : seed_(seed), clutter_(clutter) {}
    Rgb operator()(double x, double y) const;

  private:
    uint32_t seed_;
    float clutter_;
};

// A still life with dark ramps and flat patches at its lower edge, and a ball that isn't always at the same
// place.
class StillLife {
  public:
    StillLife(int width, int height, uint32_t seed)
        : width_(width), height_(height), surfaces_(seed, 0.015f) {}
    Rgb operator()(double x, double y, double ball_x) const;

  private:
    int width_, height_;
    Surfaces surfaces_;
};

struct Shot {
    Homography motion = identity;
    float noise = 0;   // standard deviation in units of white, at middle grey
    uint32_t seed = 1;
};

// Writes what a camera sees, where `colour` gives the codes (0 to 1) at a point of the reference, into an
// NV12 frame.
void render(const std::function<Rgb(double x, double y)>& colour, const Shot& shot, const ko_frame& out);

// Writes a linear exposure into an NV12 frame with 16 bits: 1 is white. The seed 0 stands for no noise.
void expose(const std::function<Rgb(double x, double y)>& light, const Homography& motion, uint32_t seed,
            const ko_frame& out);

// The deviation of the default tuning's sensor, in units of white.
inline float sensor_noise(float gain) { return std::max(0.0f, (26 * gain / 65536) - 33.0f / 32768); }
