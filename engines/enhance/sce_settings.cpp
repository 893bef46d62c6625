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
#define FIELD(name) Setting{#name, s.name}
    log_settings("KO_QV_SCE", {FIELD(local_scale),        FIELD(local_radius),
                               FIELD(local_epsilon),      FIELD(local_linear_g0),
                               FIELD(local_linear_g1),    FIELD(local_linear_thr0),
                               FIELD(local_linear_thr1),  FIELD(global_scale),
                               FIELD(global_radius),      FIELD(global_epsilon),
                               FIELD(global_linear_g0),   FIELD(global_linear_g1),
                               FIELD(global_linear_thr0), FIELD(global_linear_thr1),
                               FIELD(gce_y_high),         FIELD(gce_p),
                               FIELD(highlights_thr),     FIELD(mde_downscale),
                               FIELD(mde_box_radius),     FIELD(mde_erosion),
                               FIELD(de_downscale),       FIELD(de_radius),
                               FIELD(de_thr_high),        FIELD(de_linear_thr_high),
                               FIELD(de_max_gain),        FIELD(chroma_denoise),
                               FIELD(chroma_scale),       FIELD(chroma_radius),
                               FIELD(chroma_epsilon),     FIELD(chroma_linear_g0),
                               FIELD(chroma_linear_g1),   FIELD(chroma_linear_thr0),
                               FIELD(chroma_linear_thr1), FIELD(chroma_sat),
                               FIELD(roi_ratio)});
#undef FIELD
}
