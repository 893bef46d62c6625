// Low light, version 2: what agrees with the first frame is blended, then luma and colour are smoothed, then
// contrast and detail enhanced. Log and dumps call these steps WFB (multi-frame blending), SFNR (spatial
// noise reduction) and SCE (contrast and detail enhancement).
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "engines/enhance/denoise_chroma.h"
#include "engines/enhance/denoise_luma.h"
#include "engines/merge/blend.h"
#include "engines/registration/align.h"
#include "pipelines/still/dump.h"
#include "pipelines/still/ull.h"

UllTuning ull_v2_tuning_from(const ko_qv_binary_data* container);

// One picture in the making, as in hdr_target.h
class UllV2Composition {
  public:
    virtual ~UllV2Composition() = default;
    // Onto the first frame. Tells how the others moved; those that moved too far take no further part.
    virtual std::vector<GlobalMotion> align() = 0;
    virtual void blend(const BlendSettings& settings) = 0;
    virtual void denoise_luma(const DenoiseLumaSettings& settings) = 0;
    virtual void denoise_chroma(const DenoiseChromaSettings& settings) = 0;
    virtual void finish() {}   // the picture is complete, in the host's memory

    // What the steps have made so far, for dumps alone
    virtual std::vector<Frame> burst() = 0;
    virtual Frame picture() = 0;
    virtual bool dumps(UllDump step) const { return is_on(step); }
};
using UllV2Target =
    std::function<std::unique_ptr<UllV2Composition>(std::span<const Frame> frames, Nv12<uint8_t> picture)>;
UllV2Target ull_v2_cpu();
UllV2Target ull_v2_opencl(ko_qv_context& context);   // for bursts of three

struct UllV2 : ko_qv_ull {
    UllV2(const UllTuning& tuning, ZelSize size, UllV2Target target)
        : ko_qv_ull(tuning, size, zelInterNearest), target_(std::move(target)) {}
    void compose(std::span<const Frame> frames, const ko_qv_ull_runtime_config& config,
                 Nv12<uint8_t> picture) const override;

  private:
    const UllV2Target target_;
};
