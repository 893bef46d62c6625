// The settings of SCE, contrast and detail enhancement. Its three parts give the fields their names: global
// contrast enhancement (gce) changes tones, middle detail enhancement (mde) and detail enhancement (de)
// strengthen coarser and finer detail.
#pragma once
#include <cstdint>

// One record for all targets. On the processor, the sizes of blocks (`scale` and `downscale`) and of the
// boxes of `mde` are constants. The fields named `linear` are the image-processing unit's.
struct ko_qv_sce_settings {
    int32_t local_scale = 1, local_radius = 2, local_epsilon = 655;
    int32_t local_linear_g0 = 157, local_linear_g1 = 157, local_linear_thr0 = 0, local_linear_thr1 = 4096;
    int32_t global_scale = 3, global_radius = 5, global_epsilon = 65;
    int32_t global_linear_g0 = 300, global_linear_g1 = 300, global_linear_thr0 = 0, global_linear_thr1 = 4096;
    float gce_y_high = 0.9f;        // up to this share of white, tones change
    float gce_p = 0.3f;             // less lifts dark tones more
    int32_t highlights_thr = 204;   // beside tones above it, middle detail stays as it is
    int32_t mde_downscale = 8, mde_box_radius = 1, mde_erosion = 1;
    int32_t de_downscale = 8, de_radius = 2;
    float de_thr_high = 2;   // the deviation from which fine detail is multiplied by de_max_gain
    int32_t de_linear_thr_high = 20;
    float de_max_gain = 2;
    int32_t chroma_denoise = 1, chroma_scale = 1, chroma_radius = 1, chroma_epsilon = 120;
    int32_t chroma_linear_g0 = 512, chroma_linear_g1 = 512, chroma_linear_thr0 = 0, chroma_linear_thr1 = 4096;
    float chroma_sat = 0.58f;   // the share of luma's gain that colours follow
    int32_t roi_ratio = 4;
};

// Each 0 to 255
struct ko_qv_sce_tuning {
    int32_t luma_nr_strength, chroma_nr_strength;
    int32_t enhancement_strength;   // 0: pictures stay as they are
};

// What changes with the frame
struct ko_qv_sce_runtime {
    int32_t force_min_gce_y_high;   // non-zero: tones stay
    int32_t chroma_denoise, chroma_epsilon;
    int32_t roi_ratio;    // negative: the tuned one
    uint8_t total_gain;   // of the sensor
};

// Throws an Error for tuning out of range.
ko_qv_sce_settings sce_tuned(const ko_qv_sce_tuning& tuning);
ko_qv_sce_settings sce_runtime_settings(ko_qv_sce_settings tuned, const ko_qv_sce_runtime& runtime);
void log_sce_settings(const ko_qv_sce_settings& settings);
