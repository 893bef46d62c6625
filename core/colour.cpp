#include "core/colour.h"

#include "core/numbers.h"

static int byte(int64_t value) { return static_cast<int>(std::clamp<int64_t>(value, 0, 255)); }

static int64_t product(const int16_t* row, const Pixel& p) {
    return int64_t{row[0]} * p[0] + row[1] * p[1] + row[2] * p[2];
}

Pixel ko_qv_yuv_to_rgb_q12(int y, int u, int v) {
    constexpr int16_t matrix[] = {4096, 0, 5742, 4096, -1409, -2925, 4096, 7258, 0};
    Pixel rgb;
    for (int i = 0; i < 3; ++i) rgb[i] = byte(ko_qv_round_shift(product(matrix + 3 * i, {y, u, v}), 12));
    return rgb;
}

Pixel ko_qv_apply_color_matrix(const int16_t (&matrix)[9], int shift, const Pixel& pixel) {
    const bool first_is_one = matrix[0] == 1 << shift && matrix[3] == matrix[0] && matrix[6] == matrix[0];
    Pixel result;
    for (int i = 0; i < 3; ++i) {
        const int64_t value =
            first_is_one
                ? pixel[0] + ko_qv_round_shift(product(matrix + 3 * i, {0, pixel[1], pixel[2]}), shift)
                : ko_qv_round_shift(product(matrix + 3 * i, pixel), shift);
        result[i] = static_cast<int>(std::clamp<int64_t>(value, INT16_MIN, INT16_MAX));
    }
    return result;
}

template <class Formula>
static void to_rgb(const View<const uint8_t>& yuv, const View<uint8_t>& rgb, const Formula& formula) {
    const auto from = channels_of(yuv);
    const auto to = channels_of(rgb);
    const int columns = from[1].width < yuv.size.width, rows = from[1].height < yuv.size.height;
    for (int y = 0; y < yuv.size.height; ++y) {
        const int chroma_y = std::min(y >> rows, from[1].height - 1);
        const uint8_t *const luma = from[0].row(y), *const u = from[1].row(chroma_y),
                             *const v = from[2].row(chroma_y);
        uint8_t* const out[] = {to[0].row(y), to[1].row(y), to[2].row(y)};
        for (int x = 0; x < yuv.size.width; ++x) {
            const int chroma_x = std::min(x >> columns, from[1].width - 1) * from[1].step;
            const Pixel pixel = formula(luma[x * from[0].step], u[chroma_x] - 128, v[chroma_x] - 128);
            for (int i = 0; i < 3; ++i) out[i][x * to[i].step] = static_cast<uint8_t>(byte(pixel[i]));
        }
    }
}

void yuv_to_rgb(const View<const uint8_t>& yuv, const View<uint8_t>& rgb) {
    to_rgb(yuv, rgb, ko_qv_yuv_to_rgb_q12);
}
void ko_qv_yuv420_to_rgb(const View<const uint8_t>& yuv, const View<uint8_t>& rgb) {
    static constexpr int16_t matrix[] = {2048, 0, 2871, 2048, -705, -1463, 2048, 3629, 0};
    to_rgb(yuv, rgb, [](int y, int u, int v) { return ko_qv_apply_color_matrix(matrix, 11, {y, u, v}); });
}

void rgb_to_yuv(const View<const uint8_t>& rgb, const View<uint8_t>& yuv, const int16_t (&matrix)[9]) {
    const auto from = channels_of(rgb);
    const auto to = channels_of(yuv);
    const auto converted = [&](int x, int y, int i) {
        const auto sample = [&](const Channel<const uint8_t>& c) -> int { return c.row(y)[x * c.step]; };
        const Pixel pixel{sample(from[0]), sample(from[1]), sample(from[2])};
        return ko_qv_round_shift(product(matrix + 3 * i, pixel), 12);
    };
    for (int y = 0; y < rgb.size.height; ++y)
        for (int x = 0; x < rgb.size.width; ++x)
            to[0].row(y)[x * to[0].step] = static_cast<uint8_t>(byte(converted(x, y, 0)));
    const int shared = to[1].width < rgb.size.width;   // one colour for 1 pixel or for 2 x 2
    for (int y = 0; y < to[1].height; ++y)
        for (int x = 0; x < to[1].width; ++x)
            for (int i = 1; i < 3; ++i) {
                int64_t sum = 0;
                for (int k = 0; k < (shared ? 4 : 1); ++k)
                    sum += converted((x << shared) + k % 2, (y << shared) + k / 2, i) + 128;
                to[i].row(y)[x * to[i].step] = static_cast<uint8_t>(byte(ko_qv_round_shift(sum, 2 * shared)));
            }
}
