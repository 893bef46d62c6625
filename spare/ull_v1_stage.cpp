#include "spare/ull_v1_stage.h"

#include "core/convert.h"
#include "core/dump.h"
#include "core/image.h"
#include "core/timer.h"
#include "engines/enhance/guided_filter.h"
#include "engines/enhance/sce.h"
#include "spare/sce_ipu.h"

static void post_filter(int luma_epsilon, int chroma_epsilon, Nv12<uint8_t> picture) {
    const GuidedFilterParams pf_luma{.scale = 1,
                                     .radius = 1,
                                     .epsilon = luma_epsilon,
                                     .linear_enable = true,
                                     .linear_thr0 = 0,
                                     .linear_thr1 = 8,
                                     .linear_gain = 2},
        pf_chroma{.scale = 1, .radius = 1, .epsilon = chroma_epsilon};
    ko_qv_guided_filter_tiled(pf_luma, picture.luma, picture.luma);
    filter_colours(picture, picture,
                   [&](auto from, auto to) { ko_qv_guided_filter_tiled(pf_chroma, from, to); });
}

void ko_qv_ull_v1_sce_stage(int sce_mode, const UllTuning& tuning, const UllV1Settings& settings,
                            Nv12<uint8_t> picture) {
    if (sce_mode < 1 || sce_mode > 4) return;
    constexpr const char* names[] = {"PF", "SCE", "SCE_IPU", "DHZ"};
    const char* const name = names[sce_mode - 1];
    const StepTimer step(name);
    if (sce_mode == 1) {
        post_filter(smoothing_epsilon(settings.mfnr.noise_sigma, tuning.luma_nr_strength),
                    settings.sce.chroma_epsilon, picture);
    } else if (sce_mode == 2) {
        ko_qv_sce(settings.sce, picture);
    } else if (sce_mode == 3) {
        const Nv12Image before(picture.luma.size());
        copy(picture, before);
        ko_qv_sce_ipu_ref(settings.sce, before, picture);
    }
    ko_qv_log_ko_frame(name, {picture});
}
