#include "spare/chroma_mask.h"

#include <numeric>

#include "core/error.h"
#include "zel/image/copy_convert/operations.h"

std::array<uint8_t, 256> weights_by_points(const ChromaBlendStage& stage) {
    const auto& [low_thr, high_thr, low_weight, high_weight] = stage;
    const int32_t codes[] = {0, low_thr, high_thr, 256},
                  points[] = {low_weight, low_weight, high_weight, high_weight};
    std::array<uint8_t, 256> weights;
    std::iota(weights.begin(), weights.end(), uint8_t{0});
    check(zelImgLutLinear_8u_c1(weights.data(), 256, weights.data(), 256, {256, 1}, points, codes, 4));
    return weights;
}
