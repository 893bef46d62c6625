// HDR: a dark, a middle and a bright exposure become one picture that looks like the middle one.
#pragma once
#include <climits>
#include <span>

#include "include/ko_qv.h"
#include "pipelines/still/hdr_target.h"

// Tuning record 708, as cameras have it stored. It can't grow: `read_tuning` ignores records that are shorter
// than this.
struct HdrTuning {
    uint16_t hdr_level = 1;   // 0: the middle exposure is the result
    uint8_t dg_luma_thr = 145, dg_chroma_thr = 145;
    uint8_t luma_highlights = 255, luma_mid_tones = 153, luma_shadows = 153, luma_sharpness = 0;
    uint8_t chroma_highlights_sat = 195, chroma_transient_width = 95;
};
static_assert(sizeof(HdrTuning) == 10);
HdrTuning hdr_tuning_from(const ko_qv_binary_data* container);

struct ko_qv_hdr {
    ko_qv_hdr(HdrTarget target, const HdrTuning& tuning, const char* step_tag = "KO_QV_HDR_CPU",
              int most_columns = INT_MAX);

    // All frames have the picture's size. Without a gamma table, BT.709 serves.
    void compose(const Bracket& frames, const Bracket& postviews, std::span<const uint16_t> gamma,
                 Nv12<uint8_t> picture) const;

    const char* const step_tag;   // in the log
    const bool bypass;
    const int most_columns;   // of a picture

  private:
    const HdrTarget target_;
    const DeghostSettings deghost_[2];   // of the dark and the bright exposure
    const LumaBlendSettings luma_;
    const ChromaBlendSettings chroma_;
};
