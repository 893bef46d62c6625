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

    const uint16_t samples[] = {1022, 1018, 0x1234};
    ko_qv_log_ppm16_frame("deep", {{{samples, 1, 1, 2}, {samples + 1, 1, 1, 2}, {samples + 2, 1, 1, 2}}});
    EXPECT_EQ(folder.read(("IMG_" + ko_qv_log_get_timestamp() + "_deep_1x1.ppm").c_str()),
              "P6\n1 1 65535\n\x03\xFE\x03\xFA\x12\x34");
    ko_qv_uninit(context);
}
