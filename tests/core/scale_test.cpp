#include "core/scale.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <thread>
#include <vector>

#include "core/convert.h"
#include "core/dump.h"
#include "spare/frame.h"

namespace {
constexpr ZelSize small{16, 14}, large{25, 22};
constexpr ZelSize high{12, 300}, lower{6, 270};   // which are scaled in several bands

// Each plane of a different brightness, so that samples of the wrong one show.
Picture slopes(Layout layout, ZelSize size) {
    Picture picture(layout, size);
    const auto channels = channels_of<uint8_t>(picture);
    for (int c = 0; c < 3 && channels[c].data; ++c)
        for (int y = 0; y < channels[c].height; ++y)
            for (int x = 0; x < channels[c].width; ++x)
                channels[c].row(y)[x * channels[c].step] =
                    static_cast<uint8_t>(c * 80 + 5 * (x % 9) + 3 * (y % 7));
    return picture;
}

struct Records {
    explicit Records(const Picture& picture) {
        const View<uint8_t> view = picture;
        const int format = view.layout == Layout::rgb      ? ko_qv_frame_format_rgb_planar
                           : view.layout == Layout::yuv444 ? ko_qv_frame_format_yuv444
                           : view.layout == Layout::nv12   ? ko_qv_frame_format_nv12
                                                           : ko_qv_frame_format_yuv420;
        frame = GetQvLibrary()->alloc_qv_frame(view.size.width, view.size.height, format);
        copy(view, view_of(*frame));
    }
    ~Records() { GetQvLibrary()->free_qv_frame(frame); }
    ko_qv_frame* frame;
};

using Formula = std::function<double(Plane<const uint8_t> src, ZelSize dst, int x, int y)>;

double nearest(Plane<const uint8_t> src, ZelSize dst, int x, int y) {
    return src.row(
        int((y + 0.5) * src.height / dst.height - 1e-10))[int((x + 0.5) * src.width / dst.width - 1e-10)];
}
// The samples around the pixel, weighted by their distance, with the plane's edge repeated
Formula weighted(int radius, double (*weight)(double distance)) {
    return [=](Plane<const uint8_t> src, ZelSize dst, int x, int y) {
        const double u = (x + 0.5) * src.width / dst.width - 0.5,
                     v = (y + 0.5) * src.height / dst.height - 0.5;
        double sum = 0, weights = 0;
        for (int j = int(std::floor(v)) - radius + 1; j <= int(std::floor(v)) + radius; ++j)
            for (int i = int(std::floor(u)) - radius + 1; i <= int(std::floor(u)) + radius; ++i) {
                const double w = weight(std::abs(u - i)) * weight(std::abs(v - j));
                sum += w * src.row(std::clamp(j, 0, src.height - 1))[std::clamp(i, 0, src.width - 1)];
                weights += w;
            }
        return std::clamp(sum / weights, 0.0, 255.0);
    };
}
double linear(double d) { return 1 - d; }
double cubic(double d) {
    return d < 1 ? 1.5 * d * d * d - 2.5 * d * d + 1 : -0.5 * d * d * d + 2.5 * d * d - 4 * d + 2;
}
double lanczos(double d) {
    return d < 1e-9 ? 1 : 3 * std::sin(M_PI * d) * std::sin(M_PI * d / 3) / (M_PI * M_PI * d * d);
}

// The mean of the area that the pixel covers
double area(Plane<const uint8_t> src, ZelSize dst, int x, int y) {
    const double width = double(src.width) / dst.width, height = double(src.height) / dst.height;
    const auto share = [](double begin, double length, int i) {
        return std::max(0.0, std::min(begin + length, i + 1.0) - std::max(begin, double(i))) / length;
    };
    double sum = 0;
    for (int j = 0; j < src.height; ++j)
        for (int i = 0; i < src.width; ++i)
            sum += src.row(j)[i] * share(x * width, width, i) * share(y * height, height, j);
    return sum;
}

void expect_scaled(const View<const uint8_t>& src, const View<const uint8_t>& dst, const Formula& formula,
                   double tolerance) {
    const auto from = channels_of(src), to = channels_of(dst);
    for (int c = 0; c < 3 && from[c].data; ++c) {
        const Image<uint8_t> plane(from[c].size());
        copy(from[c], {plane, 1});
        for (int y = 0; y < to[c].height; ++y)
            for (int x = 0; x < to[c].width; ++x)
                ASSERT_NEAR(to[c].row(y)[x * to[c].step], formula(plane, to[c].size(), x, y), tolerance)
                    << "channel " << c << " at " << x << ", " << y;
    }
}

TEST(Scale, PicturesOfEveryLayoutFollowTheFormula) {
    const std::pair<int, Formula> interpolations[] = {{0, nearest},
                                                      {2, weighted(1, linear)},
                                                      {3, weighted(2, cubic)},
                                                      {4, area},
                                                      {5, weighted(3, lanczos)}};
    for (const auto& [from, to] : {std::pair{small, large}, {large, small}, {small, small}, {high, lower}})
        for (const auto& [interpolation, formula] : interpolations) {
            const double tolerance = interpolation ? 1 : 0;
            const bool refused = interpolation == 4 && to.width > from.width;
            for (int format : {0, 1, 2, 3}) {
                SCOPED_TRACE(testing::Message()
                             << "ko_frame " << format << ", interpolation " << interpolation);
                ko_frame *const src = ko_alloc_frame(from.width, from.height, format), *const dst =
                                                                                           ko_alloc_frame(
                                                                                               to.width,
                                                                                               to.height,
                                                                                               format);
                copy(slopes(view_of(*src).layout, from), view_of(*src));
                ASSERT_EQ(ko_qv_scale_ko_frame(src, dst, interpolation), refused);
                if (!refused) expect_scaled(view_of(*src), view_of(*dst), formula, tolerance);
                ko_free_frame(src), ko_free_frame(dst);
            }
            for (Layout layout : {Layout::yuv444, Layout::yuv420, Layout::rgb}) {
                SCOPED_TRACE(testing::Message()
                             << "layout " << int(layout) << ", interpolation " << interpolation);
                const Records src(slopes(layout, from)), dst(Picture(layout, to));
                ASSERT_EQ(GetQvLibrary()->scale_frame(src.frame, dst.frame, interpolation, 0), refused);
                if (!refused) expect_scaled(view_of(*src.frame), view_of(*dst.frame), formula, tolerance);
            }
        }
}

// Their colour has fewer samples than most interpolations look at.
TEST(Scale, TinyPicturesAreScaledAsAWhole) {
    for (const ZelSize from : {ZelSize{2, 2}, {2, 5}, {7, 4}, {11, 11}})
        for (int interpolation : {0, 2, 3, 5}) {
            Picture even(Layout::yuv420, from);
            for (int i = 0; i < 3; ++i)
                for (int y = 0; y < even->planes[i].height; ++y)
                    memset(even->planes[i].row(y), 50 + i, even->planes[i].width);
            const Records src(even), dst(slopes(Layout::yuv420, large));
            ASSERT_EQ(GetQvLibrary()->scale_frame(src.frame, dst.frame, interpolation, 0), 0);
            expect_scaled(even, view_of(*dst.frame), nearest, 0);
        }
}

// The camera's fixed-point scaler, one sample at a time
int gdc(Plane<const uint8_t> src, ZelSize dst, int x, int y, int unit, int interpolation, bool luma) {
    const auto scaled = [&](int from, int to, int i) {
        return (unit * (luma ? from / 2 * 2 : from) - unit) / to * i;
    };
    const int u = scaled(src.width, dst.width, x), v = scaled(src.height, dst.height, y);
    const int column = u / unit, row = v / unit, s = u % unit, t = v % unit;
    const auto at = [&](int i, int j) {
        return int{src.row(std::min(row + j, src.height - 1))[std::min(column + i, src.width - 1)]};
    };
    if (interpolation < 2) return at(0, 0);
    if (interpolation == 2) {
        const int a = 16 * s / unit, b = 16 * t / unit;
        return ((at(0, 0) * (16 - b) + at(0, 1) * b) * (16 - a) + (at(1, 0) * (16 - b) + at(1, 1) * b) * a) >>
               8;
    }
    const int one = 4 * unit, shift = unit == 64 ? 8 : 12;
    const auto cubic = [&](int a, int b, int c, int d, int share) {
        const double f = double(share) / unit;
        const int l0 = int(one * (0.5 * f * f * f - 0.5 * f * f)),
                  l1 = int(one * (-1.5 * f * f * f + 2 * f * f + 0.5 * f)),
                  l2 = int(one * (1.5 * f * f * f - 2.5 * f * f + 1));
        return std::clamp((d * l0 + c * l1 + b * l2 + a * (one - l0 - l1 - l2)) >> shift, 0, 255);
    };
    int m[4];
    for (int k = 0; k < 4; ++k) m[k] = cubic(at(0, k), at(1, k), at(2, k), at(3, k), s);
    return cubic(m[0], m[1], m[2], m[3], t);
}

TEST(Scale, GdcModelsFollowTheirFormula) {
    for (int model : {1, 2})
        for (int interpolation : {0, 1, 2, 3})
            for (Layout layout : {Layout::yuv420, Layout::nv12})
                for (const auto& [from, to] : {std::pair{small, large}, {large, small}, {small, small}}) {
                    SCOPED_TRACE(testing::Message()
                                 << "model " << model << ", interpolation " << interpolation);
                    const Records src(slopes(layout, from)), dst(Picture(layout, to));
                    const int status =
                        GetQvLibrary()->scale_frame(src.frame, dst.frame, interpolation, model);
                    ASSERT_EQ(status, model == 1 && interpolation == 1);
                    if (status) continue;
                    expect_scaled(
                        view_of(*src.frame), view_of(*dst.frame),
                        [&](Plane<const uint8_t> plane, ZelSize size, int x, int y) {
                            return gdc(plane, size, x, y, model == 1 ? 64 : 1024, interpolation,
                                       size.width == dst.frame->width);
                        },
                        0);
                    if (!same(from, to)) continue;
                    ASSERT_EQ(GetQvLibrary()->scale_frame(src.frame, src.frame, interpolation, model), 0);
                    EXPECT_EQ(bytes_of(view_of(*src.frame)), bytes_of(view_of(*dst.frame))) << "in place";
                }
}

// The planes of one size lie on others of the other size there.
TEST(Scale, FramesChangeTheirSizeWithinOneBlock) {
    constexpr ZelSize narrow{600, 400}, wide{640, 480};
    for (const auto& [from, to] : {std::pair{narrow, wide}, {wide, narrow}})
        for (const auto& [format, model] :
             {std::pair{ko_qv_frame_format_yuv444, 0}, {ko_qv_frame_format_nv12, 2}}) {
            SCOPED_TRACE(testing::Message() << "format " << format << " to " << to.width << " columns");
            std::vector<uint8_t> block(3 * wide.width * wide.height);
            for (size_t i = 0; i < block.size(); ++i) block[i] = static_cast<uint8_t>(i % 251 + i / 5000);
            std::vector<uint8_t> apart = block;
            const auto frame = [&, format = format](std::vector<uint8_t>& memory,
                                                    ZelSize size) -> ko_qv_frame {
                const int plane = size.width * size.height;
                uint8_t* const first = memory.data();
                return {size.width, size.height, size.width,
                        format,     0,           {first, first + plane, first + 2 * plane}};
            };
            const ko_qv_frame src = frame(block, from);
            ko_qv_frame dst = frame(block, to), other = frame(apart, to);
            ASSERT_EQ(GetQvLibrary()->scale_frame(&src, &other, 2, model), 0);
            ASSERT_EQ(GetQvLibrary()->scale_frame(&src, &dst, 2, model), 0);
            EXPECT_TRUE(block == apart);
        }
}

TEST(Scale, WhatCannotBeScaledIsRefused) {
    const Records src(slopes(Layout::yuv420, small)), dst(slopes(Layout::yuv420, large)),
        nv12(slopes(Layout::nv12, large)), full(slopes(Layout::yuv444, large));
    const struct {
        const char* name;
        const Records &from, &to;
        int interpolation, model;
    } cases[] = {{"interpolation 1", src, dst, 1, 0},
                 {"interpolation 6", src, dst, 6, 0},
                 {"interpolation -1", src, dst, -1, 0},
                 {"Lanczos with a model", src, dst, 5, 1},
                 {"model 3", src, dst, 2, 3},
                 {"two formats", src, nv12, 2, 0},
                 {"NV12 without a model", nv12, nv12, 2, 0},
                 {"4:4:4 with a model", full, full, 2, 1}};
    for (const auto& c : cases)
        EXPECT_EQ(GetQvLibrary()->scale_frame(c.from.frame, c.to.frame, c.interpolation, c.model), 1)
            << c.name;
}

// Colour keeps its size where an even side grows by 1, and other threads could scale it while luma is
// refused. Several hosts at once keep them awake.
TEST(Scale, WhatIsRefusedIsNotWritten) {
    const Records src(slopes(Layout::yuv420, {16, 14}));
    std::atomic<int> written = 0;
    const auto host = [&] {
        for (int i = 0; i < 500; ++i) {
            const Records dst(Picture(Layout::yuv420, {17, 14}));
            for (void* plane : dst.frame->planes) *static_cast<uint8_t*>(plane) = 255;
            ASSERT_EQ(GetQvLibrary()->scale_frame(src.frame, dst.frame, ko_qv_interpolation_super, 0), 1);
            for (const void* plane : dst.frame->planes) written += *static_cast<const uint8_t*>(plane) != 255;
        }
    };
    {
        std::vector<std::jthread> hosts;
        for (int i = 0; i < 6; ++i) hosts.emplace_back(host);
    }
    EXPECT_EQ(written, 0);
}
}
