#include "engines/merge/mfnr.h"

#include <gtest/gtest.h>

#include <random>

#include "core/convert.h"
#include "engines/enhance/guided_filter.h"
#include "platform/parallel.h"
#include "scenes/picture.h"
#include "tests/support/floats.h"
#include "tests/support/same_samples.h"
#include "tests/support/threads.h"

namespace {
const MfnrSettings at_gain_32{.noise_sigma = 73.6, .ghost_ratio = 1.398, .epsilon = 73};

// In heap blocks of just the needed size, so that the sanitizer sees what lies beyond.
struct TightFrame {
    explicit TightFrame(const Nv12Image& from) : luma(bytes_of(from.luma)), chroma(bytes_of(from.chroma)) {
        const auto [width, height] = from.luma->size();
        frame = {{luma.data(), width, height, width},
                 {chroma.data(), width / 2 * 2, height / 2, width / 2 * 2}};
    }
    static std::vector<uint8_t> bytes_of(Plane<const uint8_t> plane) {
        std::vector<uint8_t> bytes;
        for (int y = 0; y < plane.height; ++y)
            bytes.insert(bytes.end(), plane.row(y), plane.row(y) + plane.width);
        bytes.shrink_to_fit();
        return bytes;
    }
    std::vector<uint8_t> luma, chroma;
    Nv12<uint8_t> frame;
};

double enlarged(const Floats& blocks, int factor, int x, int y) {
    const double u = (x + 0.5) / factor - 0.5, v = (y + 0.5) / factor - 0.5;
    const int i = std::floor(u), j = std::floor(v);
    const double s = u - i, t = v - j;
    return std::nearbyint((1 - t) * ((1 - s) * blocks.at(i, j) + s * blocks.at(i + 1, j)) +
                          t * ((1 - s) * blocks.at(i, j + 1) + s * blocks.at(i + 1, j + 1)));
}

// The noise reduction as it is defined, one sample after the other
Nv12Image reduced(const std::vector<AlignedFrame>& frames, const MfnrSettings& s) {
    const ZelSize size = frames[0].luma.size();
    const auto blocks = [&](const auto& formula) {
        Floats plane{(size.width + 7) / 8, (size.height + 7) / 8, {}};
        plane.samples.resize(plane.width * plane.height);
        parallel_for(plane.height, [&](int y) {
            for (int x = 0; x < plane.width; ++x) plane.samples[y * plane.width + x] = formula(x, y);
        });
        return plane;
    };
    const auto lacking = [&](size_t i) { return frames[i].is_warped ? 0.5 : 0; };
    const double strictness =
        std::min(std::floor(8192 * 60 / std::ceil(2 * s.noise_sigma * s.noise_sigma)), 32768.0);

    // The mean of a channel's differences in a block, or of their squares
    const auto difference = [&](size_t i, int channel, int power, int column, int row) {
        const int together = channel ? 2 : 1, side = 8 / together;
        const auto plane = channel ? &Frame::chroma : &Frame::luma;
        const Plane<const uint8_t> first = frames[0].*plane, other = frames[i].*plane;
        double sum = 0;
        for (int y = row * side - 1; y < (row + 1) * side; ++y)
            for (int x = column * side - 1; x < (column + 1) * side; ++x) {
                const int at = std::clamp(x, 0, first.width / together - 1) * together + channel / 2;
                const double d = first.nearest_row(y)[at] - other.nearest_row(y)[at] - lacking(i);
                sum += power == 1 ? d : std::min(d * d, 32767.0);
            }
        return sum / ((side + 1) * (side + 1));
    };
    // A quarter of how much neighbouring pixels differ is no motion.
    const Floats detail = blocks([&](int column, int row) {
        const Plane<const uint8_t> luma = frames[0].luma;
        double sum = 0;
        for (int y = row * 8; y < row * 8 + 8; ++y)
            for (int i = column * 8; i < column * 8 + 8; ++i) {
                const int x = std::min(i, luma.width - 2);
                const uint8_t* const here = luma.nearest_row(y);
                sum += std::pow(here[x + 1] - here[x], 2) + std::pow(luma.nearest_row(y + 1)[x] - here[x], 2);
            }
        return sum / 64;
    });
    std::vector<Floats> weights{blocks([](int, int) { return 8192; })};
    for (size_t i = 1; i < frames.size(); ++i)
        weights.push_back(blocks([&](int x, int y) {
            const double d = difference(i, 0, 2, x, y) + std::pow(difference(i, 1, 1, x, y), 2) +
                             std::pow(difference(i, 2, 1, x, y), 2);
            const double moved = std::max(d - detail.at(x, y) / 4, 0.0);
            return std::round(8192 * std::exp(-std::nearbyint(moved * strictness / 8192)));
        }));
    const Floats sums = blocks([&](int x, int y) {
        float sum = 0;
        for (const Floats& weight : weights) sum += weight.at(x, y);
        return sum;
    });
    for (Floats& weight : weights)
        weight = blocks([&](int x, int y) { return std::round(weight.at(x, y) * 8192.0 / sums.at(x, y)); });

    const Floats trusted = blocks([&](int x, int y) {
        for (int j = -3; j <= 3; ++j)
            for (int i = -3; i <= 3; ++i)
                if (weights[0].at(std::clamp(x, 0, sums.width - 1) + i, y + j) >
                    std::floor(s.ghost_ratio * 4096))
                    return 0;
        return 128;
    });
    const Floats smooth = blocks([&](int x, int y) {
        float sum = 0;
        for (int i = 0; i < 25; ++i) sum += trusted.at(x + i % 5 - 2, y + i / 5 - 2);
        return std::round(sum / 25);
    });

    std::vector<Image<float>> differences;
    for (size_t i = 1; i < frames.size(); ++i)
        differences.push_back(picture_of<float>({smooth.width, smooth.height},
                                                [&](int x, int y) { return difference(i, 0, 2, x, y); }));
    const std::array<float, 256> noise_of = noise_of_levels(frames[0].luma, differences);
    const Floats noise = blocks([&](int x, int y) {
        int sum = 0, count = 0;
        for (int k = 8 * x; k < std::min(8 * x + 8, size.width); ++k, ++count)
            sum += frames[0].luma.nearest_row(8 * y + 4)[k];
        return noise_of[sum / count];
    });

    // Ghosts are the first frame's alone, and so is more and more of what differs by more than noise.
    for (size_t i = 1; i < weights.size(); ++i)
        weights[i] = blocks([&](int x, int y) {
            const float weight = std::floor(weights[i].at(x, y) * smooth.at(x, y) / 128),
                        difference = differences[i - 1]->row(y)[x];
            return difference > noise.at(x, y) ? std::floor(weight * noise.at(x, y) / difference) : weight;
        });
    weights[0] = blocks([&](int x, int y) {
        float first = 8192;
        for (size_t i = 1; i < weights.size(); ++i) first -= weights[i].at(x, y);
        return first;
    });
    const auto epsilon = [&](int x, int y) {
        x = std::clamp(x, 0, smooth.width - 1), y = std::clamp(y, 0, smooth.height - 1);
        float least = 1.5f * noise.at(x, y), squares = 0;
        for (const Image<float>& difference : differences) least = std::min(least, difference->row(y)[x]);
        for (const Floats& weight : weights) squares += weight.at(x, y) * weight.at(x, y);
        return 16 * std::min<float>(std::max(least - 0.25f, 0.0f) * (squares / (8192 * 8192)), s.epsilon);
    };
    const Grid<uint16_t> epsilons = grid_of<uint16_t>({smooth.width, smooth.height}, 1, epsilon);

    const Nv12Image average(size);
    Nv12Image out(size);
    const auto mean = [&](Plane<const uint8_t> Frame::*plane, int together, Plane<uint8_t> to) {
        parallel_for(to.height, [&](int y) {
            for (int x = 0; x < to.width; ++x) {
                double sum = 0;
                for (size_t i = 0; i < frames.size(); ++i)
                    sum += ((frames[i].*plane).row(y)[x] + lacking(i)) *
                           enlarged(weights[i], 8 / together, x / together, y);
                to.row(y)[x] = std::min(std::nearbyint(sum / 8192), 255.0);
            }
        });
    };
    mean(&Frame::luma, 1, average.luma);
    mean(&Frame::chroma, 2, average.chroma);
    smooth_by_epsilons(epsilons, 8, average.luma, out.luma);
    copy(average.chroma, out.chroma);
    if (size.width > 3 && size.height > 3)
        filter_colours(average, out, [&](auto from, auto to) { smooth_by_epsilons(epsilons, 4, from, to); });
    return out;
}

TEST(Mfnr, EverySampleFollowsItsDefinition) {
    for (const ZelSize size : {ZelSize{2, 2}, {130, 67}, {1030, 403}})
        for (const int count : {2, 8}) {
            std::vector<TightFrame> tight;
            for (int i = 0; i < count; ++i) tight.emplace_back(still_life(size, 0.012f, 5 + i, 60 + 30 * i));
            std::vector<AlignedFrame> frames;
            for (int i = 0; i < count; ++i) frames.push_back({tight[i].frame, i > 2});
            const Nv12Image expected = reduced(frames, at_gain_32);
            for (const int threads : {1, 8}) {
                const ThreadLimit limit(threads);
                const TightFrame out(flat(size, 77));
                sfnr(ko_qv_mfnr(frames, at_gain_32), out.frame);
                EXPECT_EQ(out.luma, TightFrame::bytes_of(expected.luma)) << size.width << ", " << count;
                EXPECT_EQ(out.chroma, TightFrame::bytes_of(expected.chroma)) << size.width << ", " << count;
            }
        }
}

TEST(Mfnr, EqualFramesStayAsTheyAre) {
    const Nv12Image picture = still_life({203, 101}, 0.02f, 1), out({203, 101});
    for (size_t count = 2; count <= 8; ++count) {
        std::vector<AlignedFrame> frames(count, {picture, true});
        frames[0].is_warped = false;
        sfnr(ko_qv_mfnr(frames, at_gain_32), out);
        EXPECT_TRUE(same_samples(out, picture)) << count;
    }
}

// A quarter of the picture is a thing whose fine texture moves on from frame to frame.
TEST(Mfnr, WhatMovesKeepsItsTexture) {
    constexpr ZelSize size{640, 240};
    const auto texture = [](int x, int y) { return (x / 3 * 7 + y / 3 * 11) % 5 * 4 - 8; };
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 1);
    std::vector<Nv12Image> images;
    for (int i = 0; i < 3; ++i) {
        images.push_back(flat(size, 128));
        images[i].luma = picture_of<uint8_t>(size, [&](int x, int y) {
            return std::lround(100 + (x < 160 ? texture(x + 4 * i, y) : 0) + noise(random));
        });
    }
    const Nv12Image out(size);
    sfnr(ko_qv_mfnr(std::vector<AlignedFrame>(images.begin(), images.end()), at_gain_32), out);
    double shown = 0, all = 0;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < 150; ++x) {
            shown += (out.luma->row(y)[x] - 100) * texture(x, y);
            all += texture(x, y) * texture(x, y);
        }
    EXPECT_GT(shown / all, 0.7);
}

// The standard deviation of some columns from the level that they should show
double noise_around(double level, Plane<const uint8_t> luma, int begin, int end) {
    double squares = 0;
    for (int y = 0; y < luma.height; ++y)
        for (int x = begin; x < end; ++x) squares += std::pow(luma.row(y)[x] - level, 2);
    return std::sqrt(squares / luma.height / (end - begin));
}

TEST(Mfnr, EveryFrameTakesNoiseAway) {
    constexpr ZelSize size{640, 480};
    const struct {
        float gain;
        double noise_sigma;   // of the default tuning
    } cases[] = {{32, 73.6}, {64, 93.9}};
    for (const auto& [gain, noise_sigma] : cases) {
        std::vector<Nv12Image> images;
        for (int i = 0; i < 8; ++i)
            images.push_back(rendered(size, {identity, sensor_noise(gain), 1u + i}, [](double, double) {
                return Rgb{0.5f, 0.5f, 0.5f};
            }));
        const MfnrSettings settings{.noise_sigma = noise_sigma, .ghost_ratio = 1.398, .epsilon = 90};
        const Nv12Image out(size);
        for (int count = 1; count <= 8; ++count) {
            sfnr(ko_qv_mfnr(std::vector<AlignedFrame>(images.begin(), images.begin() + count), settings),
                 out);
            const double left = noise_around(127.5, out.luma, 0, size.width) / (255 * sensor_noise(gain));
            EXPECT_LT(left, 0.6 / std::sqrt(count)) << "gain " << gain << ", frames " << count;
        }
    }
}

// What is around a wall tells little of the wall's noise: black and white hide most of their own, and what is
// lit well has less.
TEST(Mfnr, AWallLosesItsNoiseWhateverIsAroundIt) {
    constexpr ZelSize size{640, 240};
    const struct {
        const char* name;
        int wall, beside;   // levels
        float noise;        // of all but the wall
    } cases[] = {{"dark, beside black", 24, -14, 8},
                 {"bright, beside white", 225, 271, 8},
                 {"dark, in a lit room", 28, 120, 3}};
    for (const auto& c : cases) {
        std::mt19937 random(1);
        std::normal_distribution<float> noise(0, 1);
        std::vector<Nv12Image> images;
        for (int i = 0; i < 3; ++i) {
            images.push_back(flat(size, 128));
            images[i].luma = picture_of<uint8_t>(size, [&](int x, int) {
                const int level = x < 80 ? c.wall : x < 400 ? c.beside : 120;
                return std::clamp<int>(std::lround(level + (x < 80 ? 8 : c.noise) * noise(random)), 0, 255);
            });
        }
        const Nv12Image out(size);
        sfnr(ko_qv_mfnr(std::vector<AlignedFrame>(images.begin(), images.end()), at_gain_32), out);
        EXPECT_LT(noise_around(c.wall, out.luma, 0, 64), 2) << c.name;
    }
}

// Cameras brighten what their lenses leave dark at the edge, and the noise there. It is noise all the same:
// three frames leave 1 / sqrt(3) of it.
TEST(Mfnr, TheNoiseAtTheEdgeIsAveragedToo) {
    constexpr ZelSize size{640, 240};
    constexpr int edge = 160;
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 4);
    std::vector<Nv12Image> images;
    for (int i = 0; i < 3; ++i) {
        images.push_back(flat(size, 128));
        images[i].luma = picture_of<uint8_t>(
            size, [&](int x, int) { return std::lround(100 + (x < edge ? 1.4f : 1) * noise(random)); });
    }
    const Average average = ko_qv_mfnr(std::vector<AlignedFrame>(images.begin(), images.end()), at_gain_32);
    EXPECT_LT(noise_around(100, average.picture.luma, 0, edge - 8) / (1.4 * 4), 0.585);
}

// The warp puts edges up to half a pixel away, which is no motion: all frames count beside a lit window.
TEST(Mfnr, ALitWindowHasNoNoiseAroundIt) {
    constexpr ZelSize size{640, 240};
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 10);
    std::vector<Nv12Image> images;
    for (const double moved : {0.0, 0.5, -0.5}) {
        images.push_back(flat(size, 128));
        images.back().luma = picture_of<uint8_t>(size, [&](int x, int) {
            const double lit = std::clamp(x - 320 - moved, 0.0, 1.0);
            return std::clamp<int>(std::lround(40 + 200 * lit + noise(random)), 0, 255);
        });
    }
    const Nv12Image out(size);
    sfnr(ko_qv_mfnr(std::vector<AlignedFrame>(images.begin(), images.end()), at_gain_32), out);
    EXPECT_LT(noise_around(40, out.luma, 290, 310), 3);
}

// The same place in all frames but one, where a disc has moved on.
TEST(Mfnr, WhatMovesAppearsOnce) {
    constexpr ZelSize size{480, 120};
    const auto in_disc = [](int x, int y, int i) { return std::hypot(x - 60 - 90 * i, y - 60) < 30; };
    const struct {
        int luma, blue;   // how much more than what is around it
    } discs[] = {{30, 0}, {60, 0}, {120, 0}, {0, 30}};
    for (const auto& [luma, blue] : discs) {
        std::mt19937 random(1);
        std::normal_distribution<float> noise(0, 3);
        std::vector<Nv12Image> images;
        for (int i = 0; i < 4; ++i) {
            Nv12Image& image = images.emplace_back();
            image.luma = picture_of<uint8_t>(size, [&, luma = luma](int x, int y) {
                return std::lround(90 + luma * in_disc(x, y, i) + noise(random));
            });
            image.chroma = picture_of<uint8_t>({size.width, size.height / 2}, [&, blue = blue](int x, int y) {
                return std::lround(128 + blue * (x % 2 == 0 && in_disc(x, 2 * y, i)) + noise(random));
            });
        }
        const Nv12Image out(size);
        sfnr(ko_qv_mfnr(std::vector<AlignedFrame>(images.begin(), images.end()), at_gain_32), out);
        for (int disc = 0; disc < 4; ++disc) {
            double sum = 0, blue_sum = 0;
            int count = 0;
            for (int y = 0; y < size.height; y += 2)
                for (int x = 0; x < size.width; x += 2)
                    if (std::hypot(x - 60 - 90 * disc, y - 60) < 27) {
                        sum += out.luma->row(y)[x];
                        blue_sum += out.chroma->row(y / 2)[x];
                        ++count;
                    }
            EXPECT_NEAR(sum / count, disc ? 90 : 90 + luma, 1) << luma << ", " << disc;
            EXPECT_NEAR(blue_sum / count, disc ? 128 : 128 + blue, 1) << blue << ", " << disc;
        }
    }
}
}
