// What may follow the blend of low light, version 1. The pipeline always enhances, which is mode 2.
#pragma once
#include "pipelines/still/ull_v1.h"

// Works in place. Mode 1 filters noise away in place of enhancing, mode 3 enhances in the whole numbers of
// the image-processing unit, and others leave the picture as it is.
void ko_qv_ull_v1_sce_stage(int sce_mode, const UllTuning& tuning, const UllV1Settings& settings,
                            Nv12<uint8_t> picture);
