#include "engines/registration/motion_memory.h"

#include <cmath>

#include "core/numbers.h"
#include "core/rounding.clh"

static constexpr int pixels_of_block = 32;   // on each side

static Image<float> filled(ZelSize size, float value) {
    Image<float> map(size);
    for (int y = 0; y < size.height; ++y) std::fill_n(map->row(y), size.width, value);
    return map;
}

MotionMemory::MotionMemory(ZelSize blocks)
    : agreed(filled(blocks, 1)), fast_(filled(blocks, 1)), slow_(filled(blocks, 1)) {}

// Only motion to the right or down counts as large.
MemorySteps steps_after(HalfPixels motion) {
    if (std::max(motion.x, motion.y) < 8) return {{0.2f, 0.2f}, {0.02f, 0.013f}};
    return {{0.02f, 0.2f}, {0.02f, 0.2f}};
}

float moved_towards(float goal, float value, TrustSteps steps) {
    return std::max(std::max(0.0f, value - steps.down), std::min(std::min(1.0f, value + steps.up), goal));
}

float between_blocks(Plane<const float> map, float x, float y, float outside) {
    const int left = static_cast<int>(std::floor(x)), top = static_cast<int>(std::floor(y));
    const float a = x - left, b = y - top;
    const int right = left + (a > 0), bottom = top + (b > 0);
    if (std::min(left, top) < 0 || right >= map.width || bottom >= map.height) return outside;
    const float *const upper = map.row(top), *const lower = map.row(bottom);
    return (1 - b) * ((1 - a) * upper[left] + a * upper[right]) +
           b * ((1 - a) * lower[left] + a * lower[right]);
}

void MotionMemory::follow(HalfPixels last_motion, std::span<const Face> faces) {
    const MemorySteps steps = steps_after(last_motion);
    // The next pair comes two exposures later, after twice the motion: as many whole pixels as `last_motion`
    // has half ones.
    const float dx = static_cast<float>(last_motion.x) / pixels_of_block,
                dy = static_cast<float>(last_motion.y) / pixels_of_block;
    const auto update = [&](Plane<float> map, TrustSteps step, float unknown) {
        const Image<float> changed = filled(map.size(), unknown);
        for_inner_blocks(map.size(), [&](int x, int y) {
            changed->row(y)[x] = moved_towards(agreed->row(y)[x], map.row(y)[x], step);
        });
        for_inner_blocks(map.size(), [&](int x, int y) {
            map.row(y)[x] = between_blocks(changed, x + dx, y + dy, unknown);
        });
    };
    update(fast_, steps.fast, 0.5f);
    update(slow_, steps.slow, 0.8f);

    for (const Face& face : faces) {
        const auto block = [](int pixel) {
            return round_to_int(static_cast<float>(pixel) / pixels_of_block);
        };
        const int left = block(face.left), top = block(face.top), right = block(face.right),
                  bottom = block(face.bottom);
        if (left < 0 || top < 0 || right >= slow_->width || bottom >= slow_->height) continue;
        for (int y = top; y <= bottom; ++y)
            for (int x = left; x <= right; ++x) slow_->row(y)[x] = 0;
    }
}
