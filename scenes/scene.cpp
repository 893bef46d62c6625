#include "scenes/scene.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/parallel.h"

namespace {
uint32_t hash(uint32_t a, uint32_t b, uint32_t c, uint32_t d = 0) {
    uint32_t h = a * 0x9E3779B1u ^ b * 0x85EBCA77u ^ c * 0xC2B2AE3Du ^ d * 0x27D4EB2Fu;
    h = (h ^ h >> 15) * 0x2C1B3C6Du;
    h = (h ^ h >> 12) * 0x297A2D39u;
    return h ^ h >> 15;
}
float unit(uint32_t bits) { return static_cast<float>(bits >> 8) / (1 << 24); }

float smooth(float t) { return t * t * (3 - 2 * t); }

// How much of a pixel lies within a shape, `depth` pixels from its edge, as a lens shows it.
float edge(double depth) { return smooth(std::clamp(static_cast<float>(depth) / 3 + 0.5f, 0.0f, 1.0f)); }

// Between -1 and 1, with features of `size` pixels.
float grain(double x, double y, double size, uint32_t seed) {
    const double u = x / size, v = y / size;
    const int i = static_cast<int>(std::floor(u)), j = static_cast<int>(std::floor(v));
    const auto at = [&](int a, int b) { return unit(hash(i + a, j + b, seed)) * 2 - 1; };
    const float s = smooth(static_cast<float>(u - i)), t = smooth(static_cast<float>(v - j));
    return (at(0, 0) * (1 - s) + at(1, 0) * s) * (1 - t) + (at(0, 1) * (1 - s) + at(1, 1) * s) * t;
}

// Two normally distributed numbers
std::array<float, 2> normal(uint32_t seed, uint32_t x, uint32_t y) {
    const float radius = std::sqrt(-2 * std::log(unit(hash(x, y, seed, 1)) + 1e-7f));
    const float angle = 6.2831853f * unit(hash(x, y, seed, 2));
    return {radius * std::cos(angle), radius * std::sin(angle)};
}

uint8_t byte(float code) { return static_cast<uint8_t>(std::clamp(code * 255 + 0.5f, 0.0f, 255.0f)); }
}

Homography inverse(const Homography& h) {
    const auto cofactor = [&](int a, int b, int c, int d) { return h[a] * h[d] - h[b] * h[c]; };
    const Homography adjugate{cofactor(4, 5, 7, 8), cofactor(2, 1, 8, 7), cofactor(1, 2, 4, 5),
                              cofactor(5, 3, 8, 6), cofactor(0, 2, 6, 8), cofactor(2, 0, 5, 3),
                              cofactor(3, 4, 6, 7), cofactor(1, 0, 7, 6), cofactor(0, 1, 3, 4)};
    const double determinant = h[0] * adjugate[0] + h[1] * adjugate[3] + h[2] * adjugate[6];
    Homography result;
    for (int i = 0; i < 9; ++i) result[i] = adjugate[i] / determinant;
    return result;
}

static Homography operator*(const Homography& a, const Homography& b) {
    Homography product{};
    for (int i = 0; i < 9; ++i)
        for (int k = 0; k < 3; ++k) product[i] += a[i / 3 * 3 + k] * b[k * 3 + i % 3];
    return product;
}

Homography camera_motion(int width, int height, double dx, double dy, const Turn& turn) {
    const double angle = turn.degrees * M_PI / 180, c = std::cos(angle) * turn.scale,
                 s = std::sin(angle) * turn.scale;
    const double cx = (width - 1) / 2.0, cy = (height - 1) / 2.0;
    const Homography to_centre{1, 0, -cx, 0, 1, -cy, 0, 0, 1}, turned{c, -s, 0, s, c, 0, 0, 0, 1};
    const Homography tilted{1, 0, 0, 0, 1, 0, turn.tilt / width / width, 0, 1},
        back{1, 0, cx + dx, 0, 1, cy + dy, 0, 0, 1};
    return back * tilted * turned * to_centre;
}

namespace {
struct Disc {
    Disc(int column, int row, int size, uint32_t hashed)
        : x((column + unit(hash(hashed, 1, 0))) * size),
          y((row + unit(hash(hashed, 2, 0))) * size),
          radius(size * (0.25f + 0.25f * unit(hash(hashed, 3, 0)))),
          roughness(std::max(0.0f, unit(hash(hashed, 6, 0)) * 2 - 1)) {
        const float brightness = 0.08f + 0.8f * unit(hash(hashed, 4, 0));
        const auto tint = [&](uint32_t channel) {
            return brightness * (0.9f + 0.2f * unit(hash(hashed, 5, channel)));
        };
        colour = {tint(0), tint(1), tint(2)};
    }

    // How much of a pixel lies within
    float covers(double at_x, double at_y) const {
        const double dx = at_x - x, dy = at_y - y, squared = dx * dx + dy * dy;
        const double inner = radius - 2.0, outer = radius + 2.0;   // nothing changes beyond
        if (squared >= outer * outer) return 0;
        return squared < inner * inner ? 1 : edge(radius - std::hypot(dx, dy));
    }

    double x, y;
    float radius, roughness;
    Rgb colour;
};

// A grid has one disc in some of its cells, centred there and at most as wide. These are the ones around the
// last pixel, which mostly are the next one's, too.
struct Discs {
    void move_to(int to_column, int to_row, int size, uint32_t of_seed, float share) {
        if (column == to_column && row == to_row && seed == of_seed && clutter == share) return;
        column = to_column, row = to_row, seed = of_seed, clutter = share;
        near.clear();
        for (int cell = 0; cell < 9; ++cell) {
            const int a = column + cell % 3 - 1, b = row + cell / 3 - 1;
            const uint32_t hashed = hash(a, b, seed, size);
            if (unit(hashed) <= share) near.emplace_back(a, b, size, hashed);
        }
    }

    std::vector<Disc> near;
    int column = INT32_MIN, row = 0;
    uint32_t seed = 0;
    float clutter = 0;
};
}

Rgb Surfaces::operator()(double x, double y) const {
    Rgb colour{0.45f, 0.42f, 0.38f};
    float roughness = 0;
    constexpr int sizes[] = {400, 170, 70, 28, 11};   // of the grids' cells: the small discs lie on top
    static thread_local Discs discs[std::size(sizes)];
    for (size_t i = 0; i < std::size(sizes); ++i) {
        const int size = sizes[i];
        discs[i].move_to(static_cast<int>(std::floor(x / size)), static_cast<int>(std::floor(y / size)), size,
                         seed_, size > 100 ? 0.7f : clutter_);
        for (const Disc& disc : discs[i].near) {
            const float inside = disc.covers(x, y);
            if (inside == 0) continue;
            colour = mix(colour, disc.colour, inside);
            roughness += (disc.roughness - roughness) * inside;
        }
    }
    if (roughness > 0) {
        const float detail = grain(x, y, 3, seed_) + grain(x, y, 9, seed_ + 1) + grain(x, y, 31, seed_ + 2);
        colour = colour * (1 + 0.12f * roughness * detail);
    }
    return colour;
}

Rgb StillLife::operator()(double x, double y, double ball_x) const {
    const double u = x / width_, v = y / height_, from_ball = std::hypot(x - ball_x, y - height_ * 0.4);
    const int patch = static_cast<int>(u * 8);
    const auto level = [patch](int bit) { return 0.35f + 0.1f * static_cast<float>(patch >> bit & 1); };
    Rgb colour = surfaces_(x, y);
    colour = mix(colour, {level(0), level(1), level(2)}, edge(y - height_ * 0.84));
    if (v > 0.92) colour = Rgb{0.25f, 0.25f, 0.25f} * static_cast<float>(u);   // out of black
    const float stripes = 0.5f + 0.5f * std::sin(static_cast<float>((x - ball_x + y) * 0.15));
    return mix(colour, mix({0.8f, 0.7f, 0.4f}, {0.6f, 0.4f, 0.3f}, stripes),
               edge(height_ / 12.0 - from_ball));
}

// `colour` at the pixels of a frame that moved
static auto seen_after(const Homography& motion, const std::function<Rgb(double x, double y)>& colour) {
    return [back = inverse(motion), &colour](int x, int y) {
        const double w = back[6] * x + back[7] * y + back[8];
        return colour((back[0] * x + back[1] * y + back[2]) / w, (back[3] * x + back[4] * y + back[5]) / w);
    };
}

void render(const std::function<Rgb(double x, double y)>& colour, const Shot& shot, const ko_frame& out) {
    const auto seen = seen_after(shot.motion, colour);
    uint8_t* const luma = static_cast<uint8_t*>(out.data);
    uint8_t* const chroma = luma + int64_t{out.stride} * out.height;
    parallel_for((out.height + 1) / 2, [&](int pair) {
        std::vector<float> us(out.width / 2 + 1), vs(out.width / 2 + 1);
        for (int y = 2 * pair; y < std::min(out.height, 2 * pair + 2); ++y)
            for (int x = 0; x < out.width; ++x) {
                const Rgb c = seen(x, y);
                const float code = 0.299f * c.r + 0.587f * c.g + 0.114f * c.b;
                const float deviation = shot.noise * std::sqrt(0.75f + 0.5f * std::clamp(code, 0.0f, 1.0f));
                const float noise = deviation > 0 ? normal(shot.seed, x, y)[0] * deviation : 0;
                luma[int64_t{y} * out.stride + x] = byte(code + noise);
                us[x / 2] += 0.564f * (c.b - code) / 4;
                vs[x / 2] += 0.713f * (c.r - code) / 4;
            }
        if (pair == out.height / 2) return;   // the last row of an odd number has its neighbour's colour
        for (int x = 0; x < out.width / 2; ++x) {
            const auto noise =
                shot.noise > 0 ? normal(shot.seed ^ 0x55555555, x, pair) : std::array<float, 2>{};
            uint8_t* const at = chroma + int64_t{pair} * out.stride + 2 * x;
            at[0] = byte(us[x] + noise[0] * shot.noise + 128 / 255.0f);
            at[1] = byte(vs[x] + noise[1] * shot.noise + 128 / 255.0f);
        }
    });
}

void expose(const std::function<Rgb(double x, double y)>& light, const Homography& motion, uint32_t seed,
            const ko_frame& out) {
    const auto seen = seen_after(motion, light);
    const auto row = [&](int y) {
        return reinterpret_cast<uint16_t*>(static_cast<uint8_t*>(out.data) + int64_t{y} * out.stride);
    };
    const auto sample = [](float value) { return static_cast<uint16_t>(value * 65535 + 0.5f); };
    parallel_for(out.height / 2, [&](int pair) {
        for (int block = 0; block < out.width / 2; ++block) {
            float u = 0.5f, v = 0.5f;
            for (int i = 0; i < 4; ++i) {
                const int x = 2 * block + i % 2, y = 2 * pair + i / 2;
                const auto measured = [&](float channel, uint32_t stream) {
                    const float deviation = seed ? std::sqrt(channel / 40000 + 1e-7f) : 0;
                    return std::clamp(channel + deviation * normal(seed ^ stream << 24, x, y)[0], 0.0f, 1.0f);
                };
                const Rgb c = seen(x, y);
                const float r = measured(c.r, 1), g = measured(c.g, 2), b = measured(c.b, 3);
                const float luma = 0.299f * r + 0.587f * g + 0.114f * b;
                row(y)[x] = sample(luma);
                u += 0.5f / 0.886f * (b - luma) / 4;
                v += 0.5f / 0.701f * (r - luma) / 4;
            }
            row(out.height + pair)[2 * block] = sample(u);
            row(out.height + pair)[2 * block + 1] = sample(v);
        }
    });
}
