#include "core/error.h"
#include "core/timer.h"
#include "engines/enhance/sce.h"
#include "engines/registration/register.h"
#include "pipelines/still/ipu/extensions.h"
#include "pipelines/still/ull_v1.h"

namespace {
// Enough for the padded frame of the warp and for the enhancement
IpuGeometry scratch_size(ZelSize frame) {
    const auto [width, height] = ko_qv_warp_envelope_size(frame).size;
    const auto [least_width, least_height] = EnhancementParameters::scratch_size;
    return IpuGeometry({std::max(width, least_width), std::max(height, least_height)});
}

// What one picture leaves for the next
struct Unit {
    Unit(ko_qv_context* host, ZelSize size)
        : context(host),
          geometry(size),
          frames{{host, geometry}, {host, geometry}},
          composed(host, geometry),
          scratch(host, scratch_size(size)),
          grids{{host, size}, {host, size}} {}

    ko_qv_context* const context;
    const IpuGeometry geometry;
    const IpuMemory frames[ull_v1_ipu_frames - 1];   // all but the first
    const IpuMemory composed, scratch;
    IpuGrid grids[ull_v1_ipu_frames - 1];
};

class UllV1Ipu : public UllV1Composition {
  public:
    UllV1Ipu(Unit& unit, std::span<const Frame> burst)
        : unit_(unit),
          programs_in_use_(unit.context->extensions_in_use),
          first_(unit.context, burst[0]),
          burst_(burst.begin(), burst.end()) {
        if (!extensions_of(*unit.context))
            throw Error(KO_QV_ERR_GENERAL,
                        "The programs of low light aren't loaded on the image-processing unit.");
        for (size_t i = 1; i < burst.size(); ++i) {
            copy(burst[i], at(unit.frames[i - 1]));
            burst_[i] = at(unit.frames[i - 1]);
            addresses_[i] = unit.frames[i - 1].address();
        }
    }

    std::vector<GlobalMotion> align() override;
    std::vector<Frame> burst() override { return burst_; }
    void blend(const MfnrSettings& settings) override;
    void enhance(const ko_qv_sce_settings& settings) override;
    Frame picture() override { return at(*picture_); }

  private:
    Nv12<uint8_t> at(const IpuMemory& memory) const { return unit_.geometry.at(memory.data()); }
    const IpuExtensions& programs() const { return *extensions_of(*unit_.context); }

    Unit& unit_;
    const std::scoped_lock<std::mutex> programs_in_use_;
    const IpuSource first_;
    std::vector<Frame> burst_;
    std::array<uint32_t, ull_v1_ipu_frames> addresses_{first_.address()};
    const IpuMemory* picture_ = &unit_.composed;
};

std::vector<GlobalMotion> UllV1Ipu::align() {
    const ZelSize size = burst_[0].luma.size();
    std::vector<GlobalMotion> motions = find_motions(burst_);

    std::vector<Frame> usable{burst_[0]};
    std::vector<uint32_t> moved;   // those that the unit has to warp, by the grids in this order
    for (size_t i = 0; i < motions.size(); ++i) {
        auto& [motion, is_lost] = motions[i];
        constexpr int32_t mode = 2;   // On every unit, this program reads 10 fraction bits.
        is_lost = is_lost || !ko_qv_warp_calc_coordinates(unit_.grids[moved.size()], size, motion, mode);
        if (is_lost) continue;
        addresses_[usable.size()] = addresses_[i + 1];
        usable.push_back(burst_[i + 1]);
        if (!ko_qv_motion_matrix_is_identity(motion)) moved.push_back(addresses_[i + 1]);
    }
    burst_ = usable;
    if (moved.empty()) return motions;
    const StepTimer step("Warping");
    fw_init_set_args_warping(programs().warping, size, {unit_.grids, moved.size()}, moved,
                             unit_.scratch.address());
    programs().warping.run();
    return motions;
}

void UllV1Ipu::blend(const MfnrSettings& settings) {
    if (burst_.size() == 1) return copy(burst_[0], at(unit_.composed));
    BlendParameters& p = programs().blend.parameters() = {};
    p.picture = unit_.geometry;
    p.count = burst_.size();
    p.pictures = addresses_;
    p.scratch = unit_.scratch.address();
    p.result = unit_.composed.address();
    fw_init_set_args_mfnr(programs().blend, settings);
    programs().blend.run();
}

void UllV1Ipu::enhance(const ko_qv_sce_settings& settings) {
    ko_qv_sce_settings sce = settings;
    sce.gce_p = gce_p_for(picture().luma, sce.gce_p);
    const IpuMemory& enhanced = unit_.frames[0];   // blended by now
    EnhancementParameters& p = programs().enhancement.parameters() = {};
    p.picture = unit_.geometry;
    p.scratch = unit_.scratch.address();
    p.source = unit_.composed.address();
    p.result = enhanced.address();
    fw_init_set_args_sce(programs().enhancement, SceNumbers(sce));
    programs().enhancement.run();
    picture_ = &enhanced;
}
}

UllV1Target ull_v1_ipu(ko_qv_context* context, ZelSize size) {
    require_ipu_programs(context);
    const auto unit = std::make_shared<Unit>(context, size);
    return [=](std::span<const Frame> burst) { return std::make_unique<UllV1Ipu>(*unit, burst); };
}
