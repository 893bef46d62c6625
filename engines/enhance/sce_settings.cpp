#include "engines/enhance/sce_settings.h"

#include <algorithm>

#include "core/error.h"
#include "core/log.h"

ko_qv_sce_settings sce_tuned(const ko_qv_sce_tuning& tuning) {
    for (const int strength :
         {tuning.enhancement_strength, tuning.luma_nr_strength, tuning.chroma_nr_strength})
        require(strength >= 0 && strength <= 255, "An SCE tuning value is out of range.");
    const float luma = tuning.luma_nr_strength, chroma = tuning.chroma_nr_strength;
    ko_qv_sce_settings s;
    s.de_thr_high = luma * 2.9f / 255 + 1;
    s.de_max_gain = 2 - luma / 255;
    s.de_linear_thr_high = static_cast<int>(luma * 19 / 255 + 1);
    s.chroma_linear_g0 = s.chroma_linear_g1 = static_cast<int>(chroma * -4096 / 255 + 4096);
    s.gce_p = 1 + tuning.enhancement_strength * -0.9f / 255;
    return s;
}

ko_qv_sce_settings sce_runtime_settings(ko_qv_sce_settings s, const ko_qv_sce_runtime& runtime) {
    constexpr float least = 0.004f;   // one level
    if (runtime.roi_ratio >= 0) s.roi_ratio = runtime.roi_ratio;
    s.chroma_denoise = runtime.chroma_denoise;
    s.chroma_epsilon = runtime.chroma_epsilon;
    s.gce_y_high = runtime.force_min_gce_y_high
                       ? least
                       : std::max(static_cast<float>(runtime.total_gain - 1) * -0.896f / 95 + 0.9f, least);
    return s;
}

void log_sce_settings(const ko_qv_sce_settings& s) {
    log_settings("KO_QV_SCE", {{"local_scale", s.local_scale},
                               {"local_radius", s.local_radius},
                               {"local_epsilon", s.local_epsilon},
                               {"local_linear_g0", s.local_linear_g0},
                               {"local_linear_g1", s.local_linear_g1},
                               {"local_linear_thr0", s.local_linear_thr0},
                               {"local_linear_thr1", s.local_linear_thr1},
                               {"global_scale", s.global_scale},
                               {"global_radius", s.global_radius},
                               {"global_epsilon", s.global_epsilon},
                               {"global_linear_g0", s.global_linear_g0},
                               {"global_linear_g1", s.global_linear_g1},
                               {"global_linear_thr0", s.global_linear_thr0},
                               {"global_linear_thr1", s.global_linear_thr1},
                               {"gce_y_high", s.gce_y_high},
                               {"gce_p", s.gce_p},
                               {"highlights_thr", s.highlights_thr},
                               {"mde_downscale", s.mde_downscale},
                               {"mde_box_radius", s.mde_box_radius},
                               {"mde_erosion", s.mde_erosion},
                               {"de_downscale", s.de_downscale},
                               {"de_radius", s.de_radius},
                               {"de_thr_high", s.de_thr_high},
                               {"de_linear_thr_high", s.de_linear_thr_high},
                               {"de_max_gain", s.de_max_gain},
                               {"chroma_denoise", s.chroma_denoise},
                               {"chroma_scale", s.chroma_scale},
                               {"chroma_radius", s.chroma_radius},
                               {"chroma_epsilon", s.chroma_epsilon},
                               {"chroma_linear_g0", s.chroma_linear_g0},
                               {"chroma_linear_g1", s.chroma_linear_g1},
                               {"chroma_linear_thr0", s.chroma_linear_thr0},
                               {"chroma_linear_thr1", s.chroma_linear_thr1},
                               {"chroma_sat", s.chroma_sat},
                               {"roi_ratio", s.roi_ratio}});
}
