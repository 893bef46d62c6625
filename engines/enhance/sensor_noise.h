// How much noise the sensor adds at a gain.
#pragma once
#include <algorithm>
#include <cmath>

struct SensorNoise {
    float slope, offset;   // of the deviation over the gain, in units of white
    float gain;

    // The standard deviation. Never 0, since it divides.
    float deviation() const { return at_least(offset + slope * gain); }

    // How thresholds that were tuned at gain 1 follow the gain: `growth` is the share of the slope that
    // counts.
    float gain_weight(float growth) const {
        const float g = std::max(gain, 1.0f), share = growth * slope;
        return (slope + offset + g * share - share) / at_least(offset + slope * g);
    }

  private:
    static float at_least(float deviation) {
        constexpr float least = 1e-5f;
        return std::copysign(std::max(std::abs(deviation), least), deviation);
    }
};
