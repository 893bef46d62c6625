#include "spare/dump.h"

#include <gtest/gtest.h>

#include "core/log.h"
#include "include/ko_qv.h"
#include "scenes/picture.h"
#include "scenes/system_folder.h"

TEST(SpareDump, FilesHoldWhatPlanesShow) {
    const SystemFolder folder("log_dest=0\ndump=1\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    const Image<uint8_t> letters = picture_of<uint8_t>({2, 3}, [](int x, int y) { return 'A' + x + 2 * y; });
    const View<const uint8_t> picture{Layout::grey, 1, {2, 3}, {letters}};
    EXPECT_EQ(ko_write_to_file(picture, folder.path() / "frame"), 0);
    EXPECT_EQ(folder.read("frame"), "ABCDEF");
    EXPECT_EQ(ko_write_to_file(picture, "/nowhere/at/all"), -1);
    EXPECT_EQ(ko_write_to_file(picture, "/dev/full"), -1);

    uint16_t samples[] = {1022, 1018, 0x1234};
    ko_qv_log_ppm16_frame("deep", {{{samples, 1, 1, 2}, {samples + 1, 1, 1, 2}, {samples + 2, 1, 1, 2}}});
    EXPECT_EQ(folder.read(("IMG_" + ko_qv_log_get_timestamp() + "_deep_1x1.ppm").c_str()),
              "P6\n1 1 65535\n\x03\xFE\x03\xFA\x12\x34");

    const struct {
        ko_qv_frame frame;
        std::string expected;
    } frames[] = {
        {{3, 1, 6, ko_qv_frame_format_plane16, 0, {samples}},
         {"BHBY2 \3\0\1\0EHBP\xFE\x03\xFA\x03\x34\x12"
          "EP",
          22}},
        {{3, 1, 6, ko_qv_frame_format_raw16, 0, {samples}}, "\xFE\x03\xFA\x03\x34\x12"},
        {{2, 1, letters->stride, ko_qv_frame_format_y8, 0, {letters->data}}, "AB"},
        {{2, 2, letters->stride, ko_qv_frame_format_nv12, 0, {letters->data, letters->row(2)}}, "ABCDEF"}};
    for (const auto& [frame, expected] : frames) {
        EXPECT_EQ(ko_qv_write_qv_frame_to_file(frame, folder.path() / "frame"), 0);
        EXPECT_EQ(folder.read("frame"), expected) << frame.format;
        EXPECT_EQ(ko_qv_write_qv_frame_to_file(frame, "/dev/full"), 1);
    }

    ko_qv_warp_descr grids[] = {{nullptr, {100, 60}}, {nullptr, {100, 60}}};
    for (ko_qv_warp_descr& grid : grids)
        for (int i = 0; i < 9; ++i) {
            const int at = i / 3 * grid.row_length + i % 3;
            grid.x_coords[at] = i, grid.y_coords[at] = -i;
        }
    ko_qv_log_warp_params(std::array{no_motion, no_motion}, grids);
    const std::string text = folder.read(("warp_params_" + ko_qv_log_get_timestamp() + ".log").c_str());
    EXPECT_EQ(text.substr(text.find("motion_params[1]")),
              "motion_params[1] = {\n"
              "  1.00000000, 0.00000000, 0.00000000,\n"
              "  0.00000000, 1.00000000, 0.00000000,\n"
              "  0.00000000, 0.00000000, 1.00000000 \n"
              "};\n"
              "warp_descr[1].table_width = 3\n"
              "warp_descr[1].table_height = 3\n"
              "warp_descr[1].channel_height = 0\n"
              "warp_descr[1].x_coords = {\n"
              "       0,     1,     2,\n"
              "       3,     4,     5,\n"
              "       6,     7,     8,\n"
              "};\n"
              "warp_descr[1].y_coords = {\n"
              "       0,    -1,    -2,\n"
              "      -3,    -4,    -5,\n"
              "      -6,    -7,    -8,\n"
              "};\n\n");
    ko_qv_uninit(context);
}
