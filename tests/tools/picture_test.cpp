#include "tools/picture.h"

#include <gtest/gtest.h>
#include <png.h>

#include <memory>

#include "scenes/room.h"
#include "scenes/system_folder.h"

namespace {
constexpr int width = 256, height = 16;

// Rows that brighten from black to white, as other programs write them: without a word on their colour space
void write_ramp(const char* path, int colour_type, int bit_depth, int interlacing,
                int stated_height = height) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path, "wb"), fclose);
    png_struct* png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_info* info = png_create_info_struct(png);
    png_init_io(png, file.get());
    png_set_IHDR(png, info, width, stated_height, bit_depth, colour_type, interlacing,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    std::vector<uint8_t> row;
    const int colours = colour_type & PNG_COLOR_MASK_COLOR ? 3 : 1,
              channels = colours + (colour_type & PNG_COLOR_MASK_ALPHA ? 1 : 0);
    for (int x = 0; x < width; ++x)
        for (int channel = 0; channel < channels; ++channel)
            row.insert(row.end(), bit_depth / 8, static_cast<uint8_t>(channel < colours ? x : 100));
    for (int pass = png_set_interlace_handling(png); pass; --pass)
        for (int y = 0; y < height; ++y) png_write_row(png, row.data());
    if (stated_height == height)
        png_write_end(png, info);
    else   // which complains of missing rows
        png_write_chunk(png, reinterpret_cast<const uint8_t*>("IDAT"), nullptr, 0);
    png_destroy_write_struct(&png, &info);
}

TEST(Picture, IsTheSameFromEveryKindOfFile) {
    const SystemFolder folder;
    const std::string path = folder.path() / "ramp.png";
    const struct {
        const char* name;
        int colour_type;
    } kinds[] = {{"grey", PNG_COLOR_TYPE_GRAY},
                 {"grey and transparent", PNG_COLOR_TYPE_GRAY_ALPHA},
                 {"colour", PNG_COLOR_TYPE_RGB},
                 {"colour and transparent", PNG_COLOR_TYPE_RGB_ALPHA}};
    for (const auto& [name, colour_type] : kinds)
        for (const auto& [bit_depth, interlacing] :
             {std::pair{8, PNG_INTERLACE_NONE}, {8, PNG_INTERLACE_ADAM7}, {16, PNG_INTERLACE_NONE}}) {
            write_ramp(path.c_str(), colour_type, bit_depth, interlacing);
            const RgbPicture picture = read_png(path);
            ASSERT_EQ(picture.rgb.size(), 3u * width * height);
            for (int i = 0; i < 3 * width * height; ++i)
                ASSERT_EQ(picture.rgb[i], i / 3 % width) << name << ", " << bit_depth << " bits";
        }
}

TEST(Picture, OfAVideoIsLinear) {
    const SystemFolder folder;
    const std::string path = folder.path() / "ramp.png";
    for (const int bit_depth : {8, 16}) {
        write_ramp(path.c_str(), PNG_COLOR_TYPE_RGB, bit_depth, PNG_INTERLACE_NONE);
        const LinearPicture picture = read_linear_png(path);
        ASSERT_EQ(picture.rgb.size(), 3u * width * height);
        for (int i = 0; i < 3 * width * height; ++i) {
            const float light = picture.rgb[i] / 65535.0f,
                        shown = bit_depth == 8 ? srgb({light, 0, 0}).r : light;
            ASSERT_NEAR(255 * shown, i / 3 % width, 0.1) << bit_depth << " bits";
        }
    }
}

TEST(Picture, ThatCantBeReadIsRefusedWithTheReason) {
    const SystemFolder folder;
    const std::string path = folder.path() / "ramp.png";
    const struct {
        int bit_depth, interlacing, height;
        const char* reason;
    } cases[] = {{8, PNG_INTERLACE_NONE, 900000, "16384"},   // before it takes memory
                 {16, PNG_INTERLACE_ADAM7, height, "interlaced"}};
    for (const auto& [bit_depth, interlacing, stated_height, reason] : cases) {
        write_ramp(path.c_str(), PNG_COLOR_TYPE_GRAY, bit_depth, interlacing, stated_height);
        try {
            read_png(path);
            ADD_FAILURE() << "It was read: " << reason;
        } catch (const std::runtime_error& error) {
            EXPECT_NE(std::string(error.what()).find(reason), std::string::npos) << error.what();
        }
    }
}
}
