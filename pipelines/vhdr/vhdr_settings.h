// What a host may set for each pair.
#pragma once
#include "include/ko_qv.h"
#include "pipelines/vhdr/merge.clh"
#include "pipelines/vhdr/motion_vote.h"
#include "pipelines/vhdr/tone_mapping.clh"

// Brightness and its limits, 255 being white
struct MergeTuning {
    int mrg_dg_sens = 123, mrg_dg_softness = 123;   // darker than this, ever more by the second: a ghost,
    int mrg_dg_excl_thr = 123;                      // where the long exposure is brighter than this
    int mrg_blend_thr_high = 255, mrg_blend_thr_low = 100;   // between these, the exposures are mixed
};
// The deghosting limits are for the long exposure's light.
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
