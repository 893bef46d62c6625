#include "core/dump.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/configuration.h"
#include "core/image.h"
#include "core/log.h"
#include "platform/system.h"
#include "scenes/system_folder.h"

namespace {
std::string messages;
const ko_qv_env host = {nullptr, [](const char* line, void*) { (messages += line) += '\n'; }, nullptr};

struct Dump : testing::Test {
    explicit Dump(const char* configuration = "dump=1\n") : folder(configuration) {
        messages = "";
        ko_qv_log_init(ko_qv_read_config(&host).log);
    }
    ~Dump() {
        ko_qv_log_deinit();
        clear_switches();
    }
    std::string image(const std::string& rest) const {
        return folder.read(("IMG_" + ko_qv_log_get_timestamp() + "_" + rest).c_str());
    }
    size_t files() const {
        return std::distance(std::filesystem::directory_iterator(folder.path()), {}) - 1;   // without qv.cfg
    }

    const SystemFolder folder;
};
struct DumpIsOff : Dump {
    DumpIsOff() : Dump("dump=0\n") {}
};

// Bytes count up from `first`, through all planes.
Picture counting(Layout layout, ZelSize size, uint8_t first = 'A', int sample_size = 1) {
    Picture picture(layout, size, sample_size);
    for (const Plane<uint8_t>& plane : picture->planes)
        for (int y = 0; y < plane.height; ++y)
            for (int x = 0; x < plane.width; ++x) plane.row(y)[x] = first++;
    return picture;
}

TEST_F(Dump, PicturesAreWrittenPlaneByPlane) {
    const Picture nv12 = counting(Layout::nv12, {5, 4}), grey = counting(Layout::grey, {3, 2}),
                  full = counting(Layout::yuv444, {2, 2});
    ko_qv_log_ko_frame("in", {nv12, grey, full});
    EXPECT_EQ(image("in_5x4_P420_01.yuv"),
              "ABCDEFGHIJKLMNOPQRST"
              "UWY["
              "VXZ\\");
    EXPECT_EQ(image("in_3x2_P400_02.yuv"), "ABCDEF");
    EXPECT_NE(messages.find("Unsupported frame format"), std::string::npos);
    ko_qv_log_ko_frame("one", {grey});
    EXPECT_EQ(image("one_3x2_P400.yuv"), "ABCDEF");
    EXPECT_EQ(files(), 3u);
}

TEST_F(Dump, PicturesOfOneSecondHaveNamesOfTheirOwn) {
    const auto now = [] { return std::string(local_time("%Y%m%d_%H%M%S").data()); };
    const std::string before = now();
    std::vector<std::string> times(1);
    std::thread([&] { times[0] = ko_qv_log_get_timestamp(); }).join();   // composes nothing
    for (int i = 0; i < 30; ++i) {
        ko_qv_log_update_timestamp();
        ko_qv_log_ko_frame("in", {counting(Layout::grey, {3, 2})});
        times.push_back(ko_qv_log_get_timestamp());
    }
    EXPECT_EQ(files(), 30u);
    for (const std::string& time : times) {
        EXPECT_GE(time, before);
        EXPECT_LE(time.substr(0, before.size()), now());
    }
}

TEST_F(Dump, PicturesOfSeveralThreadsHaveNamesOfTheirOwn) {
    ko_qv_log_update_timestamp();
    const std::string name = ko_qv_log_get_timestamp();
    std::thread(ko_qv_log_update_timestamp).join();
    EXPECT_EQ(ko_qv_log_get_timestamp(), name);
    for (int i = 0; i < 3; ++i) log_bytes("pair", "A", 1);   // in one millisecond
    EXPECT_EQ(files(), 3u);
}

TEST_F(DumpIsOff, NothingIsWritten) {
    const Picture grey = counting(Layout::grey, {3, 2});
    ko_qv_log_ko_frame("in", {grey});
    ko_qv_log_pgm_frame("in", grey->planes[0]);
    EXPECT_EQ(files(), 0u);
}

TEST_F(Dump, ImagesHaveTheHeaderOfTheirKind) {
    ko_qv_log_pgm_frame("p", counting(Layout::grey, {3, 2})->planes[0]);
    EXPECT_EQ(image("p_3x2.pgm"), "P5\n3 2 255\nABCDEF");
    ko_qv_log_ppm_frame("p", counting(Layout::rgb, {2, 1}));
    EXPECT_EQ(image("p_2x1.ppm"), "P6\n2 1 255\nACEBDF");
    ko_qv_log_ppm_frame("nv12", counting(Layout::nv12, {2, 2}, 128));
    EXPECT_EQ(image("nv12_2x2.ppm").size(), 11u + 12);

    uint16_t samples16[] = {1022, 1018, 4};
    ko_qv_log_pgm_frame("p16", {samples16, 3, 1, 6}, 2);
    EXPECT_EQ(image("p16_3x1.pgm"), "P5\n3 1 255\n\xFF\xFE\x01");

    const Picture deep(Layout::rgb, {1, 1}, 2);
    const int samples[] = {1022, 1018, 0x1234};   // 1018 / 4 lies half way
    for (int i = 0; i < 3; ++i)
        deep->planes[i].data[0] = samples[i] & 255, deep->planes[i].data[1] = samples[i] >> 8;
    ko_qv_log_ppm_frame("deep", deep, 2);
    EXPECT_EQ(image("deep_1x1.ppm"), "P6\n1 1 255\n\xFF\xFE\xFF");
}

TEST_F(Dump, WritersTellOfTheirFailures) {
    const std::string path = folder.path() / "frame";
    const std::array<uint32_t, 7> words = {0x31323334, 0, 0, 0, 0, 0, 0x35363738};
    for (const char* const impossible : {"/nowhere/at/all", "/dev/full"})
        EXPECT_EQ(ko_qv_write_to_file_with_ftrn(counting(Layout::nv12, {2, 2}), impossible, words), -1);
    EXPECT_EQ(ko_qv_write_to_file_with_ftrn(counting(Layout::nv12, {2, 2}), path, words), 0);
    EXPECT_EQ(folder.read("frame"), "ABCDEFFTRNV24321" + std::string(20, '\0') + "8765");
    std::filesystem::remove(path);
    EXPECT_EQ(ko_qv_write_to_file_with_ftrn(counting(Layout::grey, {2, 2}), path, words), -1);
    EXPECT_FALSE(std::filesystem::exists(path));
}
}
