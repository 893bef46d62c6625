// Low light, version 1: the frames are averaged as far as they agree, then contrast and detail are enhanced.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "engines/enhance/sce_settings.h"
#include "engines/merge/mfnr.h"
#include "engines/registration/align.h"
#include "pipelines/still/ull.h"

inline constexpr UllTuning ull_v1_defaults{1, 110, 100, 127, 200, 162, 6831};
UllTuning ull_v1_tuning_from(const ko_qv_binary_data* container);

// How one picture is made
struct UllV1Settings {
    MfnrSettings mfnr;
    ko_qv_sce_settings sce;
};
// `frames` is how many are blended.
UllV1Settings ko_qv_set_algo_params(const UllTuning& tuning, const ko_qv_ull_runtime_config& config,
                                    size_t frames);
// The most that filters may smooth, in squared levels, of a noise in levels and at a strength of 0 to 255
int smoothing_epsilon(double noise, int strength);

// One picture in the making, as in hdr_target.h
class UllV1Composition {
  public:
    virtual ~UllV1Composition() = default;
    // Onto the first frame. Tells how the others moved; those that moved too far take no further part.
    virtual std::vector<GlobalMotion> align() = 0;
    virtual std::vector<Frame> burst() = 0;
    virtual void blend(const MfnrSettings& settings) = 0;
    virtual void enhance(const ko_qv_sce_settings& settings) = 0;
    virtual Frame picture() = 0;   // what the steps have made so far
};
using UllV1Target = std::function<std::unique_ptr<UllV1Composition>(std::span<const Frame> burst)>;
UllV1Target ull_v1_cpu();
// On the image-processing unit, with the programs that the host has loaded. The context must outlive it.
UllV1Target ull_v1_ipu(ko_qv_context* context, ZelSize size);
inline constexpr size_t ull_v1_ipu_frames = 3;   // at most

// The picture may lie in the first frame's memory.
struct UllV1 : ko_qv_ull {
    UllV1(const UllTuning& tuning, ZelSize size, UllV1Target target, size_t most_frames)
        : ko_qv_ull(tuning, size, zelInterLinear), target_(std::move(target)), most_frames_(most_frames) {}
    size_t reference(const ko_qv_ull_runtime_config& config, size_t frames) const override;
    void compose(std::span<const Frame> frames, const ko_qv_ull_runtime_config& config,
                 Nv12<uint8_t> picture) const override;

  private:
    const UllV1Target target_;
    const size_t most_frames_;
};
