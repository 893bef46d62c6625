#pragma once
#include "zel/image/logic/operations.h"

namespace zel {

// What premultiplied samples are multiplied by before they are added
struct AlphaWeights {
    u8 first, second;
};
[[gnu::always_inline]] inline AlphaWeights alpha_weights(ZelAlphaType type, u8 alpha1, u8 alpha2) {
    const u8 beside1 = 255 - alpha1, beside2 = 255 - alpha2;
    switch (type % zelAlphaOverPremul) {
        case zelAlphaOver: return {255, beside1};
        case zelAlphaIn: return {alpha2, 0};
        case zelAlphaOut: return {beside2, 0};
        case zelAlphaAtop: return {alpha2, beside1};
        case zelAlphaXor: return {beside2, beside1};
        default: return {255, 255};
    }
}
}
