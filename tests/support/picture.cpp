#include "tests/support/picture.h"

#include <vector>

Nv12Image still_life(ZelSize size, float noise, uint32_t seed, double ball_x) {
    const StillLife scene(size.width, size.height, 1);
    std::vector<uint8_t> bytes(size_t{2} * size.width * size.height);
    const ko_frame frame{bytes.data(), 0, size.width, size.height, ko_frame_format_nv12, size.width, 0};
    render([&](double x, double y) { return scene(x, y, ball_x); }, {identity, noise, seed}, frame);
    Nv12Image image(size);
    for (int y = 0; y < size.height; ++y) std::copy_n(&bytes[y * size.width], size.width, image.luma->row(y));
    for (int y = 0; y < size.height / 2; ++y)
        std::copy_n(&bytes[(size.height + y) * size.width], image.chroma->width, image.chroma->row(y));
    return image;
}
