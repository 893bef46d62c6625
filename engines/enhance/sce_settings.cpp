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
    constexpr char tag[] = "KO_QV_SCE";
#define LOG_WHOLE(field) LOG_INFO(tag, "  ." #field " = %d", s.field)
#define LOG_REAL(field) LOG_INFO(tag, "  ." #field " = %f", s.field)
    LOG_WHOLE(local_scale);
    LOG_WHOLE(local_radius);
    LOG_WHOLE(local_epsilon);
    LOG_WHOLE(local_linear_g0);
    LOG_WHOLE(local_linear_g1);
    LOG_WHOLE(local_linear_thr0);
    LOG_WHOLE(local_linear_thr1);
    LOG_WHOLE(global_scale);
    LOG_WHOLE(global_radius);
    LOG_WHOLE(global_epsilon);
    LOG_WHOLE(global_linear_g0);
    LOG_WHOLE(global_linear_g1);
    LOG_WHOLE(global_linear_thr0);
    LOG_WHOLE(global_linear_thr1);
    LOG_REAL(gce_y_high);
    LOG_REAL(gce_p);
    LOG_WHOLE(highlights_thr);
    LOG_WHOLE(mde_downscale);
    LOG_WHOLE(mde_box_radius);
    LOG_WHOLE(mde_erosion);
    LOG_WHOLE(de_downscale);
    LOG_WHOLE(de_radius);
    LOG_REAL(de_thr_high);
    LOG_WHOLE(de_linear_thr_high);
    LOG_REAL(de_max_gain);
    LOG_WHOLE(chroma_denoise);
    LOG_WHOLE(chroma_scale);
    LOG_WHOLE(chroma_radius);
    LOG_WHOLE(chroma_epsilon);
    LOG_WHOLE(chroma_linear_g0);
    LOG_WHOLE(chroma_linear_g1);
    LOG_WHOLE(chroma_linear_thr0);
    LOG_WHOLE(chroma_linear_thr1);
    LOG_REAL(chroma_sat);
    LOG_WHOLE(roi_ratio);
#undef LOG_WHOLE
#undef LOG_REAL
}
