// Ultra-low light: a burst of noisy frames becomes one clean frame.
#pragma once
#include <memory>
#include <span>

#include "core/view.h"
#include "engines/registration/align.h"
#include "include/ko_qv.h"
#include "zel/core/operation.h"

// Tuning record 707, as it is stored, with the defaults of version 2
struct UllTuning {
    uint16_t level = 1;   // 0: the first frame is the result
    uint8_t deghost_strength = 128, luma_nr_strength = 144, chroma_nr_strength = 255;
    uint8_t enhancement_strength = 128;
    // The sensor's noise, of white: slope * gain / 2^16 + offset / 2^15
    uint16_t noise_dev_slope = 26;
    int16_t noise_dev_offset = -33;
};
static_assert(sizeof(UllTuning) == 10);
UllTuning ull_tuning_from(const ko_qv_binary_data* container, const UllTuning& defaults);

// Names those of the frames from the second one on that moved too far, and dumps how all of them moved.
void log_motions(const char* tag, std::span<const GlobalMotion> motions);

// How the clean frame is made. The first frame is the reference; all have the picture's size and are only
// read.
class UllVersion {
  public:
    explicit UllVersion(ZelInterpolation to_postview) : to_postview(to_postview) {}
    virtual ~UllVersion() = default;
    const ZelInterpolation to_postview;   // from the picture
    // Throws where a step fails; the picture is useless then.
    virtual void compose(std::span<const Frame> frames, const ko_qv_ull_runtime_config& config,
                         Nv12<uint8_t> picture) = 0;
};

// A host's handle. Its version knows the steps, and has a target that does them where the pictures are.
struct ko_qv_ull {
    const ZelSize size;
    const std::unique_ptr<UllVersion> version;   // none: the first frame is the result
};
