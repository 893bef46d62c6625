#include "scenes/picture.h"

#include <vector>

Nv12Image rendered(ZelSize size, const Shot& shot, const std::function<Rgb(double x, double y)>& colour) {
    std::vector<uint8_t> bytes(size_t{2} * size.width * size.height);
    render(colour, shot, {bytes.data(), 0, size.width, size.height, ko_frame_format_nv12, size.width, 0});
    Nv12Image image(size);
    for (int y = 0; y < size.height; ++y) std::copy_n(&bytes[y * size.width], size.width, image.luma->row(y));
    for (int y = 0; y < size.height / 2; ++y)
        std::copy_n(&bytes[(size.height + y) * size.width], image.chroma->width, image.chroma->row(y));
    return image;
}

Nv12Image flat(ZelSize size, uint8_t value) {
    Nv12Image image(size);
    for (const Plane<uint8_t> plane : {Plane<uint8_t>(image.luma), Plane<uint8_t>(image.chroma)})
        for (int y = 0; y < plane.height; ++y) std::fill_n(plane.row(y), plane.width, value);
    return image;
}

Nv12Image still_life(ZelSize size, float noise, uint32_t seed, double ball_x) {
    const StillLife scene(size.width, size.height, 1);
    return rendered(size, {identity, noise, seed}, [&](double x, double y) { return scene(x, y, ball_x); });
}
