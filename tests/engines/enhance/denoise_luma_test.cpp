#include "engines/enhance/denoise_luma.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engines/enhance/denoise_luma.clh"
#include "engines/enhance/denoise_luma_cl.h"
#include "scenes/picture.h"
#include "tests/support/guarded_memory.h"
#include "tests/support/same_samples.h"

namespace {
// The filter as it is defined, pixel by pixel, with white at 1. Every faster form must give the same bytes.
uint8_t denoised(Plane<const uint8_t> src, int x, int y, float noise, const DenoiseLumaSettings& settings) {
    const auto at = [&](int column, int row) {
        return src.row(std::clamp(row, 0, src.height - 1))[std::clamp(column, 0, src.width - 1)] / 256.0f;
    };
    struct Spread {
        float mean, variance;
    };
    const auto spread_along = [&](float dx, float dy, int step) {
        float sum = 0, squares = 0, taps = 0;
        for (int t = -4; t <= 4; t += step, ++taps) {
            const float sample = at(x + static_cast<int>(dx * t), y + static_cast<int>(dy * t));
            sum += sample;
            squares += sample * sample;
        }
        return Spread{sum / taps, squares / taps - (sum / taps) * (sum / taps)};
    };
    Spread line{0, 1e30f};
    const struct {
        float dx, dy;
        int step;
    } lines[] = {{1, 0, 1},    {0, 1, 1},     {1, 1, 1},    {-1, 1, 1},
                 {0.5f, 1, 2}, {0.5f, -1, 2}, {1, 0.5f, 2}, {1, -0.5f, 2}};
    for (const auto& l : lines) {
        const Spread found = spread_along(l.dx, l.dy, l.step);
        if (found.variance < line.variance) line = found;
    }
    float sum = 0, squares = 0;
    for (int dy = -4; dy <= 4; ++dy)
        for (int dx = -4; dx <= 4; ++dx) {
            sum += at(x + dx, y + dy);
            squares += at(x + dx, y + dy) * at(x + dx, y + dy);
        }
    const float sample = at(x, y), mean = sum / 81, variance = squares / 81 - mean * mean;
    const float about_sample = squares / 81 - sample * sample;
    const auto kept = [&](float deviation, float most) {
        const float share = (deviation - noise) / (noise + (deviation - noise));
        return share > 0 ? std::min(share, most) : 0;
    };
    const float detail = std::min(std::abs(variance - about_sample) / settings.detail_threshold, 1.0f);
    const float mixed = variance * (1 - detail) + about_sample * detail;
    const float along = std::clamp((mixed - noise) * settings.direction_gain, 0.0f, 1.0f);
    const float keep = kept(line.variance, 0.8f) * along + kept(variance, 0.9f) * (1 - along);
    const float result = keep * sample + (1 - keep) * (along * line.mean + (1 - along) * mean);
    return static_cast<uint8_t>(std::clamp(std::nearbyint(result * 256), 0.0f, 255.0f));
}

TEST(DenoiseLuma, EqualsTheDefinition) {
    const DenoiseLumaSettings settings(144);
    for (const ZelSize size : {ZelSize{64, 40}, ZelSize{301, 17}, ZelSize{9, 5}, ZelSize{2, 2}}) {
        const Nv12Image picture = still_life(size, 0.01f, 3);
        const Image<float> variance =
            picture_of<float>({(size.width + 7) / 8, (size.height + 7) / 8}, [](int, int) { return 1e-4f; });
        Image<uint8_t> found(size);
        denoise_luma(picture.luma, variance, settings, found);
        const Image<uint8_t> expected = picture_of<uint8_t>(size, [&](int x, int y) {
            return denoised(picture.luma, x, y, 1e-4f * settings.noise_boost, settings);
        });
        EXPECT_TRUE(same_samples(found, expected)) << size.width << "x" << size.height;
    }
}

// By a bit more or less, another line might be the one whose samples differ least.
TEST(DenoiseLuma, MeansAlongLinesAreThoseOfADivision) {
    for (const int taps : {5, 9})
        for (int sum = 0; sum <= taps * 255 * 255; ++sum)
            ASSERT_EQ(mean_on_line(sum, taps == 9), static_cast<float>(sum) / taps) << sum << " / " << taps;
}

TEST(DenoiseLuma, FlatAreasStayFlat) {
    for (float noise : {0.0f, 1e-4f}) {
        const Image<uint8_t> flat = picture_of<uint8_t>({40, 30}, [](int, int) { return 77; });
        const Image<float> variance = picture_of<float>({5, 4}, [&](int, int) { return noise; });
        Image<uint8_t> found({40, 30});
        denoise_luma(flat, variance, DenoiseLumaSettings(255), found);
        EXPECT_TRUE(same_samples(found, flat)) << noise;
    }
}

TEST(DenoiseLuma, DevicesReadNothingBeyondTheMapOfNoise) {
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    const ZelSize size{130, 64}, blocks{17, 8};
    const GuardedMemory memory(4096);
    const Plane<float> variance = memory.plane_at_end<float>(blocks, 4 * blocks.width, 0);
    std::fill_n(variance.data, blocks.width * blocks.height, 1e-4f);
    Nv12Image picture = still_life(size, 0.01f, 3);
    Image<uint8_t> expected(size), found(size);
    denoise_luma(picture.luma, variance, DenoiseLumaSettings(144), expected);
    DenoiseLumaCl(device).run({device, picture.luma}, {device, variance}, DenoiseLumaSettings(144),
                              {device, found});
    device.finish();
    EXPECT_TRUE(same_samples(found, expected));
}
}
