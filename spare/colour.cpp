#include "spare/colour.h"

Pixel ko_qv_rgb_to_yuv_q12(int r, int g, int b) {
    Pixel yuv = ko_qv_apply_color_matrix(to_yuv_for_hosts, 12, {r, g, b});
    yuv[0] = std::min(yuv[0], 255);
    return yuv;
}

void ko_qv_convert_planes(const View<const uint8_t>& rgb, const View<uint8_t>& yuv) {
    rgb_to_yuv(rgb, yuv, {1225, 2404, 467, -691, -1357, 2048, 2048, -1715, -333});
}
