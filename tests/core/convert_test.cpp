#include "core/convert.h"

#include <gtest/gtest.h>

#include <cmath>

#include "core/image.h"
#include "spare/frame.h"
#include "tests/support/noise.h"

namespace {
enum class Record { frame, host_buffer, qv_frame };

// A record of the host's, whose memory ends with its last sample. Where samples lie is written down here once
// more, one sample at a time.
class HostPicture {
  public:
    HostPicture(Record record, int format, ZelSize size, int gap, uint32_t seed = 1)
        : record_(record), format_(format), size_(size) {
        const char* const kinds[] = {"npfga2", "npfg.a2", "g..fpn.rtb"};
        kind_ = kinds[int(record)][format];
        stride_ = size.width * (kind_ == 't'                   ? 3
                                : kind_ == '2'                 ? 2
                                : kind_ == 'a' || kind_ == 'b' ? 4
                                                               : 1) +
                  gap;
        Noise random(seed);
        std::array<int64_t, 3> bytes{};
        for_each_sample([&](int c, int x, int y) {
            const auto [block, offset] = place(c, x, y);
            bytes[block] = std::max(bytes[block], offset + 1);
        });
        for (int i = 0; i < 3; ++i) {
            blocks_[i].resize(bytes[i]);
            blocks_[i].shrink_to_fit();
            for (uint8_t& byte : blocks_[i]) byte = random.sample<uint8_t>();
        }
    }

    // The record itself, as a frame, a host buffer or a QV frame
    operator ko_frame() const {
        return {data(0), int(blocks_[0].size()), size_.width, size_.height, format_, stride_, 0};
    }
    operator ko_qv_host_buffer() const {
        return {data(0), size_.width, size_.height, int(blocks_[0].size()), stride_, format_};
    }
    operator ko_qv_frame() const {
        return {size_.width, size_.height, stride_, format_, 0, {data(0), data(1), data(2)}};
    }

    int convert_to(HostPicture& dst) const {
        if (record_ == Record::frame) return convert_to<ko_frame>(dst, ko_convert_frame);
        if (record_ == Record::host_buffer)
            return convert_to<ko_qv_host_buffer>(dst, ko_qv_convert_host_buffer_no_alloc);
        return convert_to<ko_qv_frame>(dst, GetQvLibrary()->convert_qv_frame);
    }

    bool is_rgb() const { return strchr("abrt", kind_); }
    char kind() const { return kind_; }
    ZelSize size() const { return size_; }
    std::array<std::vector<uint8_t>, 3>& blocks() { return blocks_; }

    // Channel 0 to 2: Y, U, V or R, G, B; 3: alpha
    template <class Body> void for_each_sample(const Body& body) const {
        const int channels = kind_ == 'g' ? 1 : kind_ == 'a' || kind_ == 'b' ? 4 : 3;
        for (int c = 0; c < channels; ++c)
            for (int y = 0; y < size_.height; ++y)
                for (int x = 0; x < size_.width; ++x) body(c, x, y);
    }
    // The block and byte of the sample that serves a pixel
    std::pair<int, int64_t> place(int c, int x, int y) const {
        const int64_t s = stride_, h = size_.height;
        const int cx = std::min(x / 2, size_.width / 2 - 1), cy = std::min(y / 2, size_.height / 2 - 1);
        const bool apart = record_ == Record::qv_frame;
        const auto plane = [&](int i, int64_t begin, int64_t offset) {
            return apart ? std::pair{i, offset} : std::pair{0, begin + offset};
        };
        if (c == 0 && strchr("npfgr", kind_)) return {0, y * s + x};
        switch (kind_) {
            case 'n': return plane(1, h * s, cy * s + 2 * cx + c - 1);
            case 'p': return plane(c, c == 1 ? h * s : 5 * h * s / 4, cy * (apart ? s : s / 2) + cx);
            case 'f':
            case 'r': return plane(c, c * h * s, y * s + x);
            case '2': return {0, y * s + (c == 0 ? 2 * x : c == 1 ? x / 2 * 4 + 1 : cx * 4 + 3)};
            case 't': return {0, y * s + 3 * x + c};
            default: return {0, y * s + 4 * x + (c < 3 && !red_first ? 2 - c : c)};
        }
    }
    int at(int c, int x, int y) const {
        const auto [block, offset] = place(c, x, y);
        return blocks_[block][offset];
    }

    bool red_first = false;

  private:
    uint8_t* data(int i) const {
        return blocks_[i].empty() ? nullptr : const_cast<uint8_t*>(blocks_[i].data());
    }
    template <class R, class Convert> int convert_to(HostPicture& dst, const Convert& convert) const {
        const R from = *this;
        R to = dst;
        return convert(&from, &to);
    }

    Record record_;
    int format_;
    char kind_;
    ZelSize size_;
    int stride_;
    std::array<std::vector<uint8_t>, 3> blocks_;
};

int rounded(double value) { return std::clamp(int(std::nearbyint(value)), 0, 255); }

// What the sample of `dst` that serves a pixel has to be
int expected(const HostPicture& src, const HostPicture& dst, int c, int x, int y) {
    if (c == 3) return 255;
    if (src.is_rgb() == dst.is_rgb()) {
        if (c == 0 || src.is_rgb()) return src.at(c, x, y);
        if (src.kind() == 'g') return 0;
        const bool halved = strchr("np", dst.kind());
        if (halved)
            x = std::min(x / 2, src.size().width / 2 - 1) * 2,
            y = std::min(y / 2, src.size().height / 2 - 1) * 2;
        if (!halved || src.kind() != 'f') return src.at(c, x, y);
        return (src.at(c, x, y) + src.at(c, x + 1, y) + src.at(c, x, y + 1) + src.at(c, x + 1, y + 1)) / 4;
    }
    const double a = src.at(0, x, y), b = src.at(1, x, y), d = src.at(2, x, y), u = b - 128, v = d - 128;
    if (dst.is_rgb())
        return rounded((4096 * a + (c == 0 ? 5742 * v : c == 1 ? -1409 * u - 2925 * v : 7258 * u)) / 4096);
    return c == 0   ? rounded((1255 * a + 2404 * b + 467 * d) / 4096)
           : c == 1 ? rounded(std::nearbyint((-692 * a - 1356 * b + 2044 * d) / 4096) + 128)
                    : rounded(std::nearbyint((2044 * a - 1712 * b - 333 * d) / 4096) + 128);
}

const ZelSize sizes[] = {{2, 2}, {3, 3}, {5, 4}, {64, 48}, {131, 77}};

void expect_conversion(Record record, int from, int to, ZelSize size, int gap) {
    SCOPED_TRACE(testing::Message() << "record " << int(record) << ", format " << from << " to " << to << ", "
                                    << size.width << "x" << size.height << ", gap " << gap);
    const HostPicture src(record, from, size, gap);
    HostPicture dst(record, to, size, 7 - gap, 2);
    dst.red_first = record != Record::qv_frame;
    auto before = dst.blocks();
    ASSERT_EQ(src.convert_to(dst), 0);
    std::string wrong;
    dst.for_each_sample([&](int c, int x, int y) {
        const int found = dst.at(c, x, y), wanted = expected(src, dst, c, x, y);
        if (wrong.empty() && found != wanted)
            wrong = "channel " + std::to_string(c) + " at " + std::to_string(x) + ", " + std::to_string(y) +
                    " is " + std::to_string(found) + ", not " + std::to_string(wanted);
        const auto [block, offset] = dst.place(c, x, y);
        before[block][offset] = dst.blocks()[block][offset];
    });
    EXPECT_EQ(wrong, "");
    EXPECT_EQ(before, dst.blocks()) << "bytes beside the picture changed";
}

TEST(Convert, EveryPairFollowsTheFormulaOfOnePixel) {
    const struct {
        Record record;
        std::vector<std::string> sources;   // of each format
    } records[] = {{Record::frame, {"0135", "0123", "124", "", "2", "0"}},
                   {Record::host_buffer, {"0136", "0123", "125", "", "", "2", "0"}},
                   {Record::qv_frame, {"", "", "", "4789", "0345", "045", "", "389", "3479", "378"}}};
    for (const auto& [record, sources] : records)
        for (size_t to = 0; to < sources.size(); ++to)
            for (char from : sources[to])
                for (ZelSize size : sizes)
                    for (int gap : {0, 7}) expect_conversion(record, from - '0', int(to), size, gap);
}

TEST(Convert, OtherPairsAreRefused) {
    ko_frame* const frames[] = {ko_alloc_frame(8, 8, 0), ko_alloc_frame(8, 8, 4), ko_alloc_frame(8, 8, 9)};
    EXPECT_EQ(ko_convert_frame(frames[0], frames[1]), -1);
    EXPECT_EQ(ko_convert_frame(frames[2], frames[0]), -1);
    EXPECT_EQ(ko_clone_frame(frames[0], ko_frame_format_yuv420_16), nullptr);
    for (ko_frame* frame : frames) ko_free_frame(frame);
    const ko_qv_library& library = *GetQvLibrary();
    ko_qv_frame *const nv12 = library.alloc_qv_frame(8, 8, 5), *const two_planes =
                                                                   library.alloc_qv_frame(8, 8, 6);
    EXPECT_EQ(library.convert_qv_frame(nv12, two_planes), -1);
    EXPECT_EQ(library.convert_qv_frame(two_planes, nv12), -1);
    library.free_qv_frame(nv12), library.free_qv_frame(two_planes);
}

TEST(Convert, MovedBytesComeBack) {
    const struct {
        Record record;
        int format, other;
    } trips[] = {{Record::frame, 0, 1},       {Record::frame, 1, 0},    {Record::frame, 1, 2},
                 {Record::host_buffer, 0, 1}, {Record::qv_frame, 5, 4}, {Record::qv_frame, 7, 8},
                 {Record::qv_frame, 8, 9},    {Record::qv_frame, 7, 9}};
    for (const auto& [record, format, other] : trips)
        for (ZelSize size : sizes) {
            HostPicture first(record, format, size, 0), between(record, other, size, 3, 2),
                last(record, format, size, 0, 3);
            ASSERT_EQ(first.convert_to(between) | between.convert_to(last), 0);
            first.for_each_sample(
                [&](int c, int x, int y) { ASSERT_EQ(first.at(c, x, y), last.at(c, x, y)); });
        }
}

TEST(Convert, Nv12BecomesPlanarInPlace) {
    for (ZelSize size : sizes) {
        const HostPicture nv12(Record::frame, 0, size, 6);
        HostPicture planar(Record::frame, 1, size, 6);
        ASSERT_EQ(nv12.convert_to(planar), 0);
        ko_frame* const frame = ko_alloc_frame(size.width, size.height, ko_frame_format_nv12);
        const ko_frame original = nv12;
        ASSERT_EQ(ko_convert_frame(&original, frame), 0);
        auto as_planar =
            ko_frame_alloc_container(size.width, size.height, frame->stride, frame->data, frame->size, 1);
        ASSERT_TRUE(as_planar);
        ASSERT_EQ(ko_convert_frame(frame, &*as_planar), 0);
        const View<uint8_t> view = view_of(*as_planar);
        for (int c = 0; c < 3; ++c)
            for (int y = 0; y < view.planes[c].height; ++y)
                for (int x = 0; x < view.planes[c].width; ++x)
                    ASSERT_EQ(view.planes[c].row(y)[x], planar.at(c, c ? 2 * x : x, c ? 2 * y : y));
        ASSERT_EQ(ko_convert_frame(&*as_planar, frame), 0);
        const View<uint8_t> back = view_of(*frame);
        nv12.for_each_sample([&](int c, int x, int y) {
            const Channel<uint8_t> channel = channels_of(back)[c];
            if (c) x = std::min(x / 2, channel.width - 1), y = std::min(y / 2, channel.height - 1);
            ASSERT_EQ(channel.row(y)[x * channel.step], nv12.at(c, c ? 2 * x : x, c ? 2 * y : y));
        });
        ko_free_frame(frame);
    }
}

TEST(Convert, PlanarRgbBecomesYuvInPlace) {
    for (bool blue_first : {false, true}) {
        HostPicture picture(Record::qv_frame, ko_qv_frame_format_yuv444, {5, 4}, 0),
            apart(Record::qv_frame, ko_qv_frame_format_yuv444, {5, 4}, 0, 2);
        ko_qv_frame rgb = picture, yuv = picture, other = apart;
        rgb.format = ko_qv_frame_format_rgb_planar;
        if (blue_first) std::swap(rgb.planes[0], rgb.planes[2]);
        const ko_qv_library& library = *GetQvLibrary();
        ASSERT_EQ(library.convert_qv_frame(&rgb, &other) | library.convert_qv_frame(&rgb, &yuv), 0);
        EXPECT_EQ(picture.blocks(), apart.blocks()) << (blue_first ? "blue first" : "red first");
    }
}

TEST(Convert, LargerFramesAreFilledInTheirCorner) {
    const HostPicture grey(Record::frame, 3, {5, 4}, 0), nv12(Record::frame, 0, {5, 4}, 0);
    HostPicture large(Record::frame, 0, {8, 8}, 0, 2), large_planar(Record::frame, 1, {8, 8}, 0, 2);
    const auto before = large.blocks(), before_planar = large_planar.blocks();
    EXPECT_EQ(large.convert_to(large_planar), 0);
    large_planar.blocks() = before_planar;
    EXPECT_EQ(nv12.convert_to(large_planar), -1);   // these two only between equal sizes
    EXPECT_EQ(large_planar.blocks(), before_planar);
    EXPECT_EQ(grey.convert_to(large), 0);
    large.for_each_sample([&](int c, int x, int y) {
        const bool covered = c ? x < 4 && y < 4 : x < 5 && y < 4;
        const auto [block, offset] = large.place(c, x, y);
        ASSERT_EQ(large.at(c, x, y), !covered ? before[block][offset] : c ? 0 : grey.at(0, x, y));
    });
}

// Through the library's table, as a host would
TEST(Convert, RecordsThatLieAreRefusedAndNothingIsWritten) {
    const std::pair<const char*, std::function<void(ko_qv_frame&)>> cases[] = {
        {"no luma", [](ko_qv_frame& f) { f.planes[0] = nullptr; }},
        {"no colour", [](ko_qv_frame& f) { f.planes[2] = nullptr; }},
        {"rows that overlap", [](ko_qv_frame& f) { f.stride = f.width - 1; }},
        {"a negative stride", [](ko_qv_frame& f) { f.stride = -f.stride; }},
        {"no width", [](ko_qv_frame& f) { f.width = 0; }},
        {"a negative height", [](ko_qv_frame& f) { f.height = -1; }},
        {"one row", [](ko_qv_frame& f) { f.height = 1; }},
        {"more than 32 bits can hold", [](ko_qv_frame& f) { f.width = f.height = f.stride = 70000; }},
        {"another size", [](ko_qv_frame& f) { f.height -= 2; }},
        {"no such format", [](ko_qv_frame& f) { f.format = 10; }},
        {"a negative format", [](ko_qv_frame& f) { f.format = -1; }},
    };
    const ko_qv_library& library = *GetQvLibrary();
    for (const auto& [name, spoil] : cases)
        for (bool source : {true, false}) {
            SCOPED_TRACE(name);
            const HostPicture src(Record::qv_frame, 4, {16, 12}, 0);
            HostPicture dst(Record::qv_frame, 4, {16, 12}, 0, 2);
            const auto before = dst.blocks();
            ko_qv_frame from = src, to = dst;
            spoil(source ? from : to);
            EXPECT_EQ(library.convert_qv_frame(&from, &to), -1);
            if (std::string(name) != "another size") {
                EXPECT_EQ(library.scale_frame(&from, &to, 2, 0), 1);
                EXPECT_EQ(library.scale_frame(&from, &to, 2, 1), 1);
            }
            EXPECT_EQ(dst.blocks(), before);
        }
    ko_qv_frame frame = HostPicture(Record::qv_frame, 4, {16, 12}, 0);
    EXPECT_EQ(library.convert_qv_frame(nullptr, &frame), -1);
    EXPECT_EQ(library.convert_qv_frame(&frame, nullptr), -1);
    EXPECT_EQ(library.scale_frame(nullptr, &frame, 0, 0), 1);
    EXPECT_EQ(library.scale_frame(&frame, nullptr, 0, 1), 1);
}

TEST(Convert, FramesEndWithinTheirStatedSize) {
    for (int format = 0; format < 6; ++format) {
        const HostPicture picture(Record::frame, format, {5, 3}, 0);
        ko_frame frame = picture;
        EXPECT_NO_THROW(view_of(frame)) << format;
        --frame.size;
        EXPECT_ANY_THROW(view_of(frame)) << format;
        frame.size = 0;   // not stated
        EXPECT_NO_THROW(view_of(frame)) << format;
        for (int side : {-1, 0, 70000}) {
            frame.width = frame.height = side;
            frame.stride = std::max(frame.stride, 4 * side);
            EXPECT_ANY_THROW(view_of(frame)) << format << ", sides of " << side;
        }
    }
}

TEST(Convert, CropsStartOnAPairOfPixels) {
    for (int format : {0, 3, 4, 5, 7, 8}) {
        const HostPicture src(Record::qv_frame, format, {15, 13}, 3);
        HostPicture dst(Record::qv_frame, format, {8, 6}, 0, 2);
        const ko_qv_frame from = src;
        ko_qv_frame to = dst;
        ASSERT_EQ(ko_qv_crop_qv_frame(&from, &to), 0);
        const bool shared = format == 4 || format == 5;
        const int left = shared ? 2 : 3, top = shared ? 2 : 3;
        dst.for_each_sample([&](int c, int x, int y) {
            ASSERT_EQ(dst.at(c, x, y), src.at(c, x + left, y + top)) << "format " << format;
        });
        EXPECT_EQ(ko_qv_crop_qv_frame(&to, const_cast<ko_qv_frame*>(&from)), 1);
    }
}

// Writes each plane, which must leave the others alone.
void expect_planes_apart(const View<uint8_t>& view) {
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < view.planes[i].height; ++y)
            memset(view.planes[i].row(y), i + 1, view.planes[i].width);
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < view.planes[i].height; ++y)
            for (int x = 0; x < view.planes[i].width; ++x) ASSERT_EQ(view.planes[i].row(y)[x], i + 1);
}

TEST(Frame, EveryLayoutHasItsPlanesInItsMemory) {
    constexpr int width = 129, height = 7;   // one column more than whole blocks of 64 bytes
    for (int format = 0; format < 11; ++format) {
        ko_frame* const frame = ko_alloc_frame(width, height, format);
        expect_planes_apart(view_of(*frame));
        ko_free_frame(frame);
    }
    for (int format = 0; format < 10; ++format) {
        ko_qv_frame* const frame = ko_qv_alloc_qv_frame(width, height, format);
        expect_planes_apart(view_of(*frame));
        ko_qv_free_qv_frame(frame);
    }
    for (int format = 0; format < 15; ++format)
        for (int stride : {0, 8 * width}) {
            ko_qv_host_buffer* const buffer = ko_qv_alloc_host_buffer(width, height, stride, format);
            expect_planes_apart(view_of(*buffer));
            ko_qv_free_host_buffer(buffer);
        }
}

TEST(Frame, QvFramesHavePlanesOfOneStride) {
    const ko_qv_library& library = *GetQvLibrary();
    const struct {
        int width, height, format, stride, size;
    } cases[] = {{100, 10, 9, 448, 4480}, {1920, 1080, 4, 1920, 2 * 1080 * 1920},
                 {64, 5, 5, 64, 480},     {100, 10, 2, 256, 2560},
                 {100, 10, 7, 128, 3840}, {100, 10, 8, 320, 3200}};
    for (const auto& c : cases) {
        ko_qv_frame* const frame = library.alloc_qv_frame(c.width, c.height, c.format);
        ASSERT_TRUE(frame);
        EXPECT_EQ(frame->stride, c.stride) << c.format;
        EXPECT_EQ(frame->size, c.size) << c.format;
        EXPECT_NO_THROW(view_of(*frame));
        library.free_qv_frame(frame);
    }
    for (int format : {-1, 10}) EXPECT_EQ(library.alloc_qv_frame(8, 8, format), nullptr);
    EXPECT_EQ(library.alloc_qv_frame(1, 1, 4), nullptr);
    EXPECT_EQ(library.alloc_qv_frame(30000, 30000, 3), nullptr);
    EXPECT_EQ(library.alloc_qv_frame(INT32_MAX, 2, 9), nullptr);
    library.free_qv_frame(nullptr);
}
}
