// Contrast and detail as the camera's image-processing unit enhances them, in its whole numbers.
#pragma once
#include "core/view.h"
#include "engines/enhance/sce_numbers.h"

// The pictures are distinct.
void sce_ipu(const SceNumbers& numbers, Frame src, Nv12<uint8_t> dst);
inline void ko_qv_sce_ipu_ref(const ko_qv_sce_settings& settings, Frame src, Nv12<uint8_t> dst) {
    sce_ipu(SceNumbers(settings), src, dst);
}
