#include "core/convert.h"
#include "engines/enhance/sce.h"
#include "engines/registration/register.h"
#include "pipelines/still/ull_v1.h"

namespace {
class UllV1Cpu : public UllV1Composition {
  public:
    explicit UllV1Cpu(std::span<const Frame> burst) : burst_(burst.begin(), burst.end()) {}

    std::vector<GlobalMotion> align() override { return put_onto_first(burst_, aligned_); }
    std::vector<Frame> burst() override { return {burst_.begin(), burst_.end()}; }
    void blend(const MfnrSettings& settings) override {
        const ZelSize size = burst_[0].luma.size();
        if (burst_.size() == 1) {
            picture_ = Nv12Image(size);
            return copy(burst_[0], picture_);
        }
        const Average average = ko_qv_mfnr(burst_, settings);
        burst_.clear(), aligned_.clear();   // What follows takes their memory.
        picture_ = Nv12Image(size);
        sfnr(average, picture_);
    }
    void enhance(const ko_qv_sce_settings& settings) override { ko_qv_sce(settings, picture_); }
    Frame picture() override { return picture_; }

  private:
    std::vector<AlignedFrame> burst_;
    std::vector<Nv12Image> aligned_;
    Nv12Image picture_;
};
}

UllV1Target ull_v1_cpu() {
    return [](std::span<const Frame> burst) { return std::make_unique<UllV1Cpu>(burst); };
}
