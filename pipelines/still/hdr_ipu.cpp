#include "core/timer.h"
#include "engines/merge/deghost.h"
#include "engines/registration/bracket.h"
#include "pipelines/still/dump.h"
#include "pipelines/still/hdr_cpu.h"
#include "pipelines/still/ipu/parameters.h"
#include "platform/parallel.h"

namespace {
// What one picture leaves for the next one of its size: programs, and memory that several steps use in turn
struct Unit {
    Unit(const ko_qv_context* host, ZelSize frame)
        : context(host),
          size(frame),
          pyramids(host),
          warping(host),
          deghosting(host),
          luma(host),
          chroma(host),
          grid(host, frame),
          exposures{{host, geometry}, {host, geometry}},
          scratch{{host, IpuGeometry(ko_qv_warp_envelope_size(frame).size)},
                  {host, geometry},
                  {host, geometry},
                  {host, geometry}} {}

    const ko_qv_context* const context;
    const ZelSize size;
    const IpuGeometry geometry{size};
    const int levels = pyramid_depth(size);
    IpuStage<PyramidParameters> pyramids;
    IpuStage<WarpingParameters> warping;
    IpuStage<DeghostingParameters> deghosting;
    IpuStage<LumaParameters> luma;
    IpuStage<ChromaParameters> chroma;
    IpuGrid grid;
    const IpuMemory exposures[2];   // the dark and the bright one
    const IpuMemory scratch[4];     // the first has room for the padded frame of the warp
};

class HdrIpu : public HdrComposition {
  public:
    HdrIpu(Unit& unit, const Bracket& frames, Nv12<uint8_t> picture)
        : unit_(unit), frames_(frames), picture_(picture), reference_(unit.context, frames[1]) {}

    std::array<Histogram, 3> statistics(const Bracket&) override { return luma_histograms(frames_); }
    std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) override;
    void deghost(const std::array<DeghostParams, 2>& params) override;
    void fuse_luma(const LumaBlendSettings& settings) override;
    void blend_chroma(const ChromaBlendSettings& settings, const GammaCurves& gamma) override;
    void finish() override { copy(picture(), picture_); }
    Bracket exposures() override {
        finish_warping();
        return {at(*exposures_[0]), frames_[1], at(*exposures_[1])};
    }
    Frame picture() override { return at(composed_); }

  private:
    Nv12<uint8_t> at(const IpuMemory& memory) const { return unit_.geometry.at(memory.data()); }
    std::array<uint32_t, 3> addresses() const {   // of the exposures
        return {exposures_[0]->address(), reference_.address(), exposures_[1]->address()};
    }
    IpuRun start_pyramids(int exposure, const std::array<Histogram, 3>& histograms);
    Plane<const uint8_t> packed_pyramid(const IpuMemory& memory) const;
    void finish_warping();

    Unit& unit_;
    const Bracket frames_;
    const Nv12<uint8_t> picture_;
    const IpuSource reference_;
    const IpuMemory* exposures_[2] = {&unit_.exposures[0], &unit_.exposures[1]};
    const IpuMemory& composed_ = unit_.scratch[2];
    std::optional<IpuRun> warping_;
};

// Of an exposure and the reference, whose tones are spread alike. They go to two parts of the scratch memory.
IpuRun HdrIpu::start_pyramids(int i, const std::array<Histogram, 3>& histograms) {
    const IpuMemory &exposure = unit_.exposures[i], *const pyramids = unit_.scratch + 2 * i;
    copy(frames_[2 * i], at(exposure));
    const auto tones = even_tones(histograms[1], histograms[2 * i]);
    PyramidParameters& p = unit_.pyramids.parameters() = {};
    p.count = 2;
    p.levels = unit_.levels;
    p.picture = unit_.geometry;
    p.pictures = {exposure.address(), reference_.address()};
    p.pyramids = {pyramids[0].address(), pyramids[1].address()};
    PyramidParameters::Tables& tables = unit_.pyramids.tables() = {};
    tables.tones[0] = tones[1];
    tables.tones[1] = tones[0];
    return unit_.pyramids.start();
}

Plane<const uint8_t> HdrIpu::packed_pyramid(const IpuMemory& memory) const {
    const auto [width, height] = pyramid_layout(unit_.size, unit_.levels, PyramidPlacement::packed).buffer;
    return {memory.data(), width, height, static_cast<int>(unit_.geometry.stride)};
}

std::array<GlobalMotion, 2> HdrIpu::align(const std::array<Histogram, 3>& histograms) {
    const StepTimer step("Multires+Warping+AlignEst", 2);
    std::array<GlobalMotion, 2> motions;
    std::optional<IpuRun> pyramids(start_pyramids(0, histograms));
    for (int i = 0; i < 2; ++i) {
        pyramids->wait();
        pyramids.reset();
        const IpuMemory* const made = unit_.scratch + 2 * i;
        const Plane<const uint8_t> exposure = packed_pyramid(made[0]), reference = packed_pyramid(made[1]);
        if (is_on(dump_pyramids)) log_packed_pyramids(i, unit_.size, exposure, reference);
        // The unit works on what comes next while the processor looks for the motion.
        if (i == 0) pyramids.emplace(start_pyramids(1, histograms));
        const std::optional<Motion> motion =
            fit_evened({reference, unit_.size, unit_.levels}, {exposure, unit_.size, unit_.levels});
        finish_warping();
        const bool follows =
            motion && ko_qv_warp_calc_coordinates(unit_.grid, unit_.size, *motion,
                                                  ko_qv_isp_warp_mode(unit_.context->acceleration));
        motions[i] = {motion.value_or(no_motion), !follows};
        if (!follows) {
            copy(frames_[1], at(unit_.exposures[i]));
        } else if (!ko_qv_motion_matrix_is_identity(*motion)) {
            const uint32_t picture = unit_.exposures[i].address();
            fw_init_set_args_warping(unit_.warping, unit_.size, {&unit_.grid, 1}, {&picture, 1},
                                     unit_.scratch[0].address());
            warping_.emplace(unit_.warping.start());
        }
    }
    return motions;
}

void HdrIpu::finish_warping() {
    if (warping_) warping_->wait();
    warping_.reset();
}

void HdrIpu::deghost(const std::array<DeghostParams, 2>& known) {
    finish_warping();
    const std::array params{by_tables_alone(known[0], frames_[1], at(unit_.exposures[0])),
                            by_tables_alone(known[1], frames_[1], at(unit_.exposures[1]))};
    parallel_for(2, [&](int i) {   // the program doesn't know how the frames moved
        replace_unseen(frames_[1], params[i], Arithmetic::whole_numbers, at(unit_.exposures[i]));
    });
    const IpuMemory* const results = unit_.scratch;
    DeghostingParameters& p = unit_.deghosting.parameters() = {};
    p.picture = unit_.geometry;
    p.reference = {reference_.address(), reference_.address()};
    p.pictures = {exposures_[0]->address(), exposures_[1]->address()};
    p.results = {results[0].address(), results[1].address()};
    fw_init_set_args_deghost(unit_.deghosting, params);
    unit_.deghosting.start().wait();
    exposures_[0] = &results[0], exposures_[1] = &results[1];
}

void HdrIpu::fuse_luma(const LumaBlendSettings& settings) {
    const auto [width, height, stride] = unit_.geometry;
    const IpuMemory& last = unit_.scratch[3];   // has room for two pyramids
    const uint32_t rows = 3 * height / 4, room_size = stride * rows;
    LumaParameters& p = unit_.luma.parameters() = {};
    p.picture = unit_.geometry;
    p.pictures = addresses();
    p.pyramids = {unit_.exposures[0].address(), unit_.exposures[1].address(), last.address()};
    p.result = composed_.address();
    p.result_pyramid = last.address() + room_size;
    fw_init_set_args_lumaproc(unit_.luma, ExposureWeights(settings));
    unit_.luma.start().wait();
    if (!is_on(dump_luma)) return;
    const ZelRect whole{0, 0, int(width), int(rows)};   // The unit alone knows where levels lie in it.
    const auto pyramid = [&, stride = int(stride)](const uint8_t* data) {
        return Plane<const uint8_t>{data, whole.width, whole.height, stride};
    };
    log_fused_luma(exposures(),
                   {pyramid(unit_.exposures[0].data()), pyramid(unit_.exposures[1].data()),
                    pyramid(last.data()), pyramid(last.data() + room_size)},
                   {&whole, 1});
}

void HdrIpu::blend_chroma(const ChromaBlendSettings& settings, const GammaCurves& gamma) {
    ChromaParameters& p = unit_.chroma.parameters() = {};
    p.picture = unit_.geometry;
    p.pictures = addresses();
    p.result = composed_.address();
    fw_init_set_args_chromaproc(unit_.chroma, settings, gamma);
    unit_.chroma.start().wait();
}
}

HdrTarget hdr_ipu(const ko_qv_context* context, ZelSize size) {
    require_ipu_programs(context);
    const auto unit = std::make_shared<std::unique_ptr<Unit>>(std::make_unique<Unit>(context, size));
    return [=](const Bracket& frames, Nv12<uint8_t> picture) {
        const ZelSize wanted = picture.luma.size();
        if (!*unit || !same((*unit)->size, wanted)) {
            unit->reset();   // first, for its memory
            *unit = std::make_unique<Unit>(context, wanted);
        }
        return std::make_unique<HdrIpu>(**unit, frames, picture);
    };
}
