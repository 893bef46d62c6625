#include "engines/registration/register.h"
#include "pipelines/still/ull_v2.h"

namespace {
class UllV2Cpu : public UllV2Composition {
  public:
    UllV2Cpu(std::span<const Frame> frames, Nv12<uint8_t> picture)
        : burst_(frames.begin(), frames.end()),
          picture_(picture),
          blended_(picture.luma.size()),
          variance_(blocks_of(picture.luma.size())) {}

    std::vector<GlobalMotion> align() override { return put_onto_first(burst_, aligned_); }
    void blend(const BlendSettings& settings) override {
        ::blend(burst_, settings, blended_, variance_);
        latest_ = blended_;
    }
    void denoise_luma(const DenoiseLumaSettings& settings) override {
        ::denoise_luma(blended_.luma, variance_, settings, picture_.luma);
        latest_ = {picture_.luma, blended_.chroma};
    }
    void denoise_chroma(const DenoiseChromaSettings& settings) override {
        ::denoise_chroma(latest_, variance_, settings, picture_.chroma);
        latest_ = picture_;
    }

    std::vector<Frame> burst() override { return burst_; }
    Frame picture() override { return latest_; }

  private:
    std::vector<Frame> burst_;
    const Nv12<uint8_t> picture_;
    std::vector<Nv12Image> aligned_;
    const Nv12Image blended_;
    const Image<float> variance_;   // of the noise that is left in each block
    Frame latest_{};
};
}

UllV2Target ull_v2_cpu() {
    return [](std::span<const Frame> frames, Nv12<uint8_t> picture) {
        return std::make_unique<UllV2Cpu>(frames, picture);
    };
}
