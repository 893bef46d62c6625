// What a host may set for each pair.
#pragma once
#include "engines/enhance/tone_curves.clh"
#include "engines/merge/merge_limits.clh"
#include "engines/registration/motion_vote.h"
#include "include/ko_qv.h"

// Levels of brightness, of 255
struct MergeTuning {
    // Of the long exposure: between these, the short one counts more and more.
    int mrg_blend_thr_high = 255, mrg_blend_thr_low = 100;
};
MergeLimits merge_limits(const MergeTuning& tuning, float exposure_ratio);

ko_qv_gtm_cfg default_tones();
ToneCurves tone_curves(const ko_qv_gtm_cfg& tones);

struct VhdrSettings {
    float exposure_ratio = 4;   // of the long exposure to the short one
    MotionTuning motion;
    MergeTuning merge;
    ko_qv_gtm_cfg tones = default_tones();

    // Without a configuration, exposures and tones are the default ones, and the rest stays. Refuses a
    // configuration whole.
    void apply(const ko_vhdr_config* config);
};
void print_config_params_tolog(const VhdrSettings& settings);
