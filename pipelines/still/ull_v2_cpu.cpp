#include "engines/registration/register.h"
#include "pipelines/still/ull_v2.h"

namespace {
class UllV2Cpu : public UllV2Composition {
  public:
    UllV2Cpu(std::span<const Frame> frames, Nv12<uint8_t> picture)
        : burst_(frames.begin(), frames.end()),
          picture_(picture),
          variance_(blocks_of(picture.luma.size())) {}

    std::vector<GlobalMotion> align() override { return put_onto_first(burst_, aligned_); }
    void blend(const BlendSettings& settings) override {
        blended_ = Image<uint8_t>(picture_.luma.size());
        latest_ = {blended_, picture_.chroma};
        ::blend(burst_, settings, {blended_, picture_.chroma}, variance_);
        burst_.clear(), aligned_.clear();   // What follows takes their memory.
    }
    void denoise_luma(const DenoiseLumaSettings& settings) override {
        ::denoise_luma(blended_, variance_, settings, picture_.luma);
        latest_ = picture_;
        blended_ = {};
    }
    void denoise_chroma(const DenoiseChromaSettings& settings) override {
        ::denoise_chroma(picture_, variance_, settings, picture_.chroma);
    }

    std::vector<Frame> burst() override { return {burst_.begin(), burst_.end()}; }
    Frame picture() override { return latest_; }
    bool dumps(UllDump) const override { return ko_qv_log_get_dump_mask(); }

  private:
    std::vector<AlignedFrame> burst_;
    const Nv12<uint8_t> picture_;
    std::vector<Nv12Image> aligned_;
    Image<uint8_t> blended_;        // luma; the colours are blended in the picture
    const Image<float> variance_;   // of the noise that is left in each block
    Frame latest_{};
};
}

UllV2Target ull_v2_cpu() {
    return [](std::span<const Frame> frames, Nv12<uint8_t> picture) {
        return std::make_unique<UllV2Cpu>(frames, picture);
    };
}
