#include "scenes/room.h"

#include "platform/parallel.h"

Rgb Room::light(double x, double y, double frame) const {
    const double u = x / width, v = y / height;
    Rgb surface = surfaces_(x, y);
    const Disc disc = ball(frame);
    if (std::hypot(x - disc.x, y - disc.y) < disc.radius) surface = {1, 0.9f, 0.5f};
    const bool in_window = u > 0.6 && u < 0.92 && v > 0.08 && v < 0.45;
    // The corner's shadow has a soft edge.
    const double shade = std::clamp(std::max(u - 0.22, 0.6 - v) * 20, 0.0, 1.0);
    const double falling = in_window ? 6 : (0.2 + 0.8 * u) * std::pow(0.01 / 0.3, 1 - shade);
    const auto reflected = [&](float share) { return static_cast<float>((0.05 + 0.65 * share) * falling); };
    return {reflected(surface.r), reflected(surface.g), reflected(surface.b)};
}

Rgb srgb(Rgb light, double stops) {
    const auto code = [&](float channel) {
        const double linear = std::clamp(channel * std::exp2(stops), 0.0, 1.0);
        return static_cast<float>(linear < 0.0031308 ? 12.92 * linear
                                                     : 1.055 * std::pow(linear, 1 / 2.4) - 0.055);
    };
    return {code(light.r), code(light.g), code(light.b)};
}

std::vector<uint16_t> srgb_table() {
    std::vector<uint16_t> table;
    for (int i = 0; i < 1024; ++i) table.push_back(std::lround(255 * srgb({i / 1023.0f, 0, 0}).r));
    return table;
}

Burst bracket(const Room& room, const Homography& dark, const Homography& bright, float noise,
              uint32_t seed) {
    Burst burst(room.width, room.height, 3);
    const Homography motions[] = {dark, identity, bright};
    for (int i = 0; i < 3; ++i)
        render([&](double x, double y) { return srgb(room.light(x, y, i), 2 * (i - 1)); },
               {motions[i], noise, seed * 100 + i}, burst.frames[i]);
    scale_postviews(burst);
    return burst;
}

void scale_postviews(Burst& burst) {
    const auto scale = [](const uint8_t* from, int from_stride, uint8_t* to, int to_stride, int columns,
                          int rows, int channels) {
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns * channels; ++x) {
                int sum = 8;
                for (int i = 0; i < 16; ++i)
                    sum += from[int64_t{4 * y + i / 4} * from_stride + (x / channels * 4 + i % 4) * channels +
                                x % channels];
                to[int64_t{y} * to_stride + x] = static_cast<uint8_t>(sum / 16);
            }
    };
    for (size_t i = 0; i < burst.frames.size(); ++i) {
        const ko_frame &from = burst.frames[i], &to = burst.postviews[i];
        const auto luma = [](const ko_frame& frame) { return static_cast<uint8_t*>(frame.data); };
        const auto chroma = [&](const ko_frame& f) { return luma(f) + int64_t{f.stride} * f.height; };
        scale(luma(from), from.stride, luma(to), to.stride, to.width, to.height, 1);
        scale(chroma(from), from.stride, chroma(to), to.stride, to.width / 2, to.height / 2, 2);
    }
}

namespace {
float luma_of(Rgb c) { return 0.299f * c.r + 0.587f * c.g + 0.114f * c.b; }

// Covariances of the light's logarithm with what pictures show of it
struct Block {
    double x = 0, y = 0, xy = 0;
    int count = 0;
    void add(double log_light, double code) { x += log_light, y += code, xy += log_light * code, ++count; }
    double covariance() const { return xy / count - x / count * y / count; }
};
}

// Least squares for level, contrast and that share
double ghost_at(const Room& room, const ko_frame& picture, double other_frame, double stops) {
    const Room::Disc disc = room.ball(other_frame);
    double m[3][4]{};
    const int reach = static_cast<int>(1.4 * disc.radius);
    for (int y = int(disc.y) - reach; y <= int(disc.y) + reach; ++y)
        for (int x = int(disc.x) - reach; x <= int(disc.x) + reach; ++x) {
            const double without = 255 * luma_of(srgb(room.light(x, y, 1), stops)),
                         with = 255 * luma_of(srgb(room.light(x, y, other_frame), stops));
            const double terms[] = {1, without, with - without, double(luma_at(picture, x, y))};
            for (int i = 0; i < 3; ++i)
                for (int j = 0; j < 4; ++j) m[i][j] += terms[i] * terms[j];
        }
    for (int i = 0; i < 3; ++i)
        for (int row = 0; row < 3; ++row) {
            if (row == i) continue;
            const double factor = m[row][i] / m[i][i];
            for (int j = 0; j < 4; ++j) m[row][j] -= factor * m[i][j];
        }
    return std::abs(m[2][3] / m[2][2] / (m[1][3] / m[1][1]));
}

RoomMeasures measure(const Room& room, const ko_frame& reference, const ko_frame& picture) {
    const int width = reference.width, height = reference.height, side = std::max(8, height * 24 / 1080);
    std::vector<std::array<double, 4>> rows(height / side);   // sums and counts for white and for black
    parallel_for(height / side, [&](int row) {
        for (int column = 0; column < width / side; ++column) {
            Block shown, exposed[3];
            int white = 0, black = 0;
            for (int y = row * side; y < (row + 1) * side; ++y)
                for (int x = column * side; x < (column + 1) * side; ++x) {
                    const Rgb light = room.light(x, y, 1);
                    const double log_light = std::log(luma_of(light));
                    white += luma_at(reference, x, y) > 250;
                    black += luma_at(reference, x, y) < 12;
                    shown.add(log_light, luma_at(picture, x, y));
                    for (int i = 0; i < 3; ++i)
                        exposed[i].add(log_light, std::round(255 * luma_of(srgb(light, 2 * (i - 1)))));
                }
            const double most =
                std::max({exposed[0].covariance(), exposed[1].covariance(), exposed[2].covariance()});
            const int pixels = side * side, three_quarters = 3 * pixels / 4;
            if (most < 0.3 || (white < three_quarters && black < three_quarters)) continue;
            const int kind = white < three_quarters ? 2 : 0;
            rows[row][kind] += std::min(shown.covariance() / most, 1.0);
            rows[row][kind + 1] += 1;
        }
    });
    std::array<double, 4> sums{};
    for (const auto& row : rows)
        for (int i = 0; i < 4; ++i) sums[i] += row[i];

    const Burst truth(width, height, 1);
    render([&](double x, double y) { return srgb(room.light(x, y, 1)); }, {}, truth.frames[0]);
    double error = 0;
    int64_t count = 0;
    for (int y = 0; y < height / 2; ++y)
        for (int x = 0; x < width / 2 * 2; ++x) {
            const int luma = luma_at(reference, x / 2 * 2, 2 * y);
            if (luma < 40 || luma > 220) continue;
            error += std::abs(luma_at(picture, x, height + y) - luma_at(truth.frames[0], x, height + y));
            ++count;
        }
    return {sums[0] / std::max(sums[1], 1.0), sums[2] / std::max(sums[3], 1.0),
            std::max(ghost_at(room, picture, 0), ghost_at(room, picture, 2)),
            error / static_cast<double>(std::max<int64_t>(count, 1))};
}
