#include "picture.h"

#include <png.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <stdexcept>

static std::ifstream open(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    file.peek();   // Folders can be opened, but not read.
    if (file.fail()) throw std::runtime_error(path + " can't be read: " + strerror(errno));
    return file;
}
std::vector<uint8_t> read_file(const std::string& path) {
    std::ifstream file = open(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

static std::vector<uint8_t> read_png_file(const std::string& path) {
    std::ifstream stream = open(path);
    std::vector<uint8_t> file(8);   // Others, such as films, may be larger than the memory.
    stream.read(reinterpret_cast<char*>(file.data()), file.size());
    if (png_sig_cmp(file.data(), 0, file.size()))
        throw std::runtime_error(path +
                                 " isn't a PNG file. JPEG and other files have to be converted first.");
    file.insert(file.end(), std::istreambuf_iterator<char>(stream), {});
    return file;
}

template <class Picture>
static Picture decoded(const std::vector<uint8_t>& file, int format, const std::string& path) {
    png_image png{};
    const std::unique_ptr<png_image, void (*)(png_image*)> freed(&png, png_image_free);
    png.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&png, file.data(), file.size()))
        throw std::runtime_error(path + " can't be read as a PNG file: " + png.message);
    if (!is_possible(png.width, png.height))   // A file of a few bytes may claim any size.
        throw std::runtime_error(path + " doesn't have 16 to 16384 pixels in each direction.");
    const bool is_linear = format & PNG_FORMAT_FLAG_LINEAR, has_16_bits = png.format & PNG_FORMAT_FLAG_LINEAR,
               is_interlaced = file[28];   // the header's last byte
    // Making 8 bits of these, libpng mixes up the rows. Older versions write beyond the picture's memory.
    if (has_16_bits && is_interlaced && !is_linear)
        throw std::runtime_error(path + " has 16 bits and is interlaced. Save it without interlacing first.");
    png.format = format;
    if (!is_linear) png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;   // where a file doesn't name its colour space
    Picture picture{static_cast<int>(png.width), static_cast<int>(png.height), {}};
    auto& samples = picture.rgb;
    samples.resize(size_t{PNG_IMAGE_SAMPLE_CHANNELS(format)} * png.width * png.height);
    if (!png_image_finish_read(&png, nullptr, samples.data(), 0, nullptr))
        throw std::runtime_error(path + " can't be read: " + png.message);
    if (format & PNG_FORMAT_FLAG_ALPHA) {   // cameras see nothing transparent
        for (size_t i = 0; i < samples.size() / 4; ++i) std::copy_n(&samples[4 * i], 3, &samples[3 * i]);
        samples.resize(samples.size() / 4 * 3);
    }
    return picture;
}
RgbPicture read_png(const std::string& path) {
    return decoded<RgbPicture>(read_png_file(path), PNG_FORMAT_RGBA, path);
}
LinearPicture read_linear_png(const std::string& path) {
    const std::vector<uint8_t> file = read_png_file(path);   // once: pipes can't be read again
    constexpr size_t place_of_bit_depth = 24;
    if (file.size() > place_of_bit_depth && file[place_of_bit_depth] == 16)
        return decoded<LinearPicture>(file, PNG_FORMAT_LINEAR_RGB, path);
    // Of 8 bits, libpng would make 256 levels of light, which leaves few to shadows.
    std::array<uint16_t, 256> light;
    for (int i = 0; i < 256; ++i) {
        const double shown = i / 255.0;
        light[i] =
            std::lround(65535 * (shown < 0.04045 ? shown / 12.92 : std::pow((shown + 0.055) / 1.055, 2.4)));
    }
    const RgbPicture picture = decoded<RgbPicture>(file, PNG_FORMAT_RGBA, path);
    LinearPicture linear{picture.width, picture.height, std::vector<uint16_t>(picture.rgb.size())};
    std::ranges::transform(picture.rgb, linear.rgb.begin(), [&](uint8_t sample) { return light[sample]; });
    return linear;
}

void write_png(const std::string& path, const RgbPicture& picture) {
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    png.width = picture.width;
    png.height = picture.height;
    png.format = PNG_FORMAT_RGB;
    png.flags = PNG_IMAGE_FLAG_FAST;
    const std::string unfinished = path + ".part";   // no half picture ever stands at its place
    errno = 0;   // tells more than libpng, which calls a full disk a "Write Error"
    if (!png_image_write_to_file(&png, unfinished.c_str(), 0, picture.rgb.data(), 0, nullptr))
        throw std::runtime_error(path + " can't be written: " + (errno ? strerror(errno) : png.message));
    std::error_code wrong;
    std::filesystem::rename(unfinished, path, wrong);
    if (!wrong) return;
    std::filesystem::remove(unfinished);
    throw std::runtime_error(path + " can't be written: " + wrong.message());
}

static uint8_t byte(float value) { return static_cast<uint8_t>(std::clamp(value + 0.5f, 0.0f, 255.0f)); }

void to_nv12(const RgbPicture& picture, const ko_frame& frame) {
    uint8_t* const luma = static_cast<uint8_t*>(frame.data);
    uint8_t* const chroma = luma + int64_t{frame.stride} * frame.height;
    const auto at = [&](int x, int y) { return &picture.rgb[(int64_t{y} * picture.width + x) * 3]; };
    const auto luma_of = [](const uint8_t* c) { return 0.299f * c[0] + 0.587f * c[1] + 0.114f * c[2]; };
    for (int y = 0; y < frame.height; ++y)
        for (int x = 0; x < frame.width; ++x) luma[int64_t{y} * frame.stride + x] = byte(luma_of(at(x, y)));
    for (int y = 0; y < frame.height / 2; ++y)
        for (int x = 0; x < frame.width / 2; ++x) {
            float u = 0, v = 0;
            for (int k = 0; k < 4; ++k) {
                const uint8_t* const c = at(2 * x + k % 2, 2 * y + k / 2);
                u += (c[2] - luma_of(c)) * (0.564f / 4);
                v += (c[0] - luma_of(c)) * (0.713f / 4);
            }
            uint8_t* const to = chroma + int64_t{y} * frame.stride + 2 * x;
            to[0] = byte(u + 128);
            to[1] = byte(v + 128);
        }
}

RgbPicture from_nv12(const ko_frame& frame) {
    RgbPicture picture{frame.width, frame.height,
                       std::vector<uint8_t>(size_t{3} * frame.width * frame.height)};
    const uint8_t* const luma = static_cast<const uint8_t*>(frame.data);
    const uint8_t* const chroma = luma + int64_t{frame.stride} * frame.height;
    uint8_t* to = picture.rgb.data();
    for (int y = 0; y < frame.height; ++y)
        for (int x = 0; x < frame.width; ++x, to += 3) {
            const int row = std::min(y / 2, frame.height / 2 - 1),
                      column = std::min(x / 2, frame.width / 2 - 1);
            const uint8_t* const colour = chroma + int64_t{row} * frame.stride + 2 * column;
            const float code = luma[int64_t{y} * frame.stride + x], u = colour[0] - 128, v = colour[1] - 128;
            to[0] = byte(code + 1.402f * v);
            to[1] = byte(code - 0.344f * u - 0.714f * v);
            to[2] = byte(code + 1.772f * u);
        }
    return picture;
}
