#include "core/log.h"
#include "core/opencl/kernel.h"
#include "core/timer.h"
#include "engines/merge/video_merge.clh"
#include "engines/registration/block_motion.clh"
#include "engines/registration/motion_accelerator.h"
#include "pipelines/vhdr/vhdr_target.h"
#include "platform/system.h"

namespace {
constexpr char pyramid[] = "engines/registration/video_pyramid",
               block_motion[] = "engines/registration/block_motion", merge[] = "engines/merge/video_merge";

using Levels = std::array<DeviceImage<uint8_t>, coarsest_level + 1>;   // by their number

// Kernels, and what they hand on to each other
struct Workshop {
    Workshop(ko_qv_opencl_handler& device, ZelSize frame)
        : device(device),
          accelerator(motion_accelerator(device)),
          blocks{frame.width / 2, frame.height / 2},
          aligned(device, frame),
          found(device, blocks),
          white_blocks(device, sizeof(int)),
          pairs_left(device, sizeof(int)) {
        white_blocks.map<int>()[0] = pairs_left.map<int>()[0] = 0;
        for (int i = finest_level; i <= coarsest_level; ++i) {
            short_levels[i] = {device, size_of_level(frame, i)};
            long_levels[i] = {device, size_of_level(frame, i)};
        }
    }
    ~Workshop() {
        LOG_INFO("KO_QV_VHDR_CL", "vHDR pipe (CL implementation) host-side profiling:");
        times.print();
    }

    ko_qv_opencl_handler& device;
    const std::unique_ptr<MotionAccelerator> accelerator;   // null if there is none
    const ZelSize blocks;                                   // of 2x2 pixels
    Levels short_levels, long_levels;
    const DeviceNv12<uint16_t> aligned;   // the short exposure
    const DeviceImage<uint16_t> found;
    const DeviceMemory white_blocks;   // so far, in this pair
    const DeviceMemory pairs_left;     // what the function of this name gave for the last pair
    HostEvents times;                  // of whole pairs

    ko_qv_opencl_kernel frame_halved{device, pyramid, "frame_halved"},
        level_halved{device, pyramid, "level_halved"}, blocks_found{device, block_motion, "blocks_found"},
        warped{device, merge, "warped"}, moved_found{device, merge, "moved_found"},
        pairs_counted{device, merge, "pairs_counted"}, merged{device, merge, "merged"},
        tones_mapped{device, merge, "tones_mapped"};
};

class VhdrOpencl : public VhdrComposition {
  public:
    VhdrOpencl(Workshop& workshop, const ExposurePair& frames, const VideoPicture& picture)
        : shop_(workshop),
          short_one_(shop_.device, frames.short_one),
          long_one_(shop_.device, frames.long_one),
          picture_(planes_on_device(shop_.device, {picture.luma, picture.u, picture.v})) {}

    void build_pyramids(float exposure_ratio) override {
        build(short_one_.luma, exposure_ratio / 256, shop_.short_levels);
        build(long_one_.luma, 1 / 256.0f, shop_.long_levels);
    }
    void find_blocks(int level, std::span<const BlockVector> predictions,
                     std::span<BlockVector> found) override {
        const DeviceImage<uint8_t>&plane = shop_.long_levels[level], &other = shop_.short_levels[level];
        const auto predicted =
            DeviceMemory::copy_of(shop_.device, predictions.data(), predictions.size_bytes());
        const DeviceMemory result(shop_.device, found.data(), found.size_bytes());
        if (shop_.accelerator)
            shop_.accelerator->find_blocks(plane, other, predicted, result);
        else
            shop_.blocks_found.run_groups(blocks_of_plane(plane.size()), items_of_block, plane, other,
                                          predicted, result);
        result.map<BlockVector>();
    }
    Plane<const uint8_t> long_level(int level) override {
        return seen_levels_.emplace_back(shop_.long_levels[level].map());
    }

    void align(HalfPixels motion, const MergeLimits& limits) override {
        seen_levels_.clear();
        const auto& [luma, chroma] = shop_.aligned;
        const VideoShift of_luma{2 * motion.x, 2 * motion.y, 1};
        shop_.warped.run(luma.size(), short_one_.luma, of_luma, luma);
        shop_.warped.run(chroma.size(), short_one_.chroma, VideoShift{motion.x, motion.y, 2}, chroma);
        shop_.moved_found.run(shop_.blocks, shop_.aligned, of_luma, long_one_, limits, shop_.found,
                              shop_.white_blocks);
        shop_.pairs_counted.run_items({1, 1}, shop_.found, shop_.white_blocks, shop_.pairs_left);
        limits_ = limits;
        shift_ = of_luma;
    }
    void merge_and_map_tones(const ToneCurves& curves) override {
        const auto& [luma, u, v] = picture_;
        shop_.tones_mapped.run(shop_.blocks, shop_.aligned, long_one_, shop_.found, shop_.pairs_left, limits_,
                               shift_, DeviceMemory::copy_of(shop_.device, &curves, sizeof curves), luma, u,
                               v);
    }
    void finish() override {
        for (const DeviceImage<uint16_t>& plane : picture_) plane.map();
        shop_.times.add((microseconds() - start_) / 1000.0);
    }

    std::array<Plane<const uint16_t>, 3> merged() override {
        for (DeviceImage<uint16_t>& colour : merged_) colour = {shop_.device, shop_.aligned.luma.size()};
        const auto& [red, green, blue] = merged_;
        shop_.merged.run(shop_.blocks, shop_.aligned, long_one_, shop_.found, shop_.pairs_left, limits_,
                         shift_, red, green, blue);
        for (int i = 0; i < 3; ++i) seen_colours_[i] = merged_[i].map();
        return {seen_colours_[0], seen_colours_[1], seen_colours_[2]};
    }

  private:
    void build(const DeviceImage<const uint16_t>& luma, float brightness, const Levels& levels) {
        for (int i = finest_level; i <= coarsest_level; ++i)
            if (i == finest_level)
                shop_.frame_halved.run(levels[i].size(), luma, brightness, levels[i]);
            else
                shop_.level_halved.run(levels[i].size(), levels[i - 1], levels[i]);
    }

    Workshop& shop_;
    const int64_t start_ = microseconds();
    const DeviceNv12<const uint16_t> short_one_, long_one_;
    const std::array<DeviceImage<uint16_t>, 3> picture_;   // luma, u, v
    std::vector<MappedPlane<const uint8_t>> seen_levels_;
    MergeLimits limits_;
    VideoShift shift_;
    std::array<DeviceImage<uint16_t>, 3> merged_;
    std::array<MappedPlane<const uint16_t>, 3> seen_colours_;
};
}

VhdrTarget vhdr_opencl(ko_qv_context& context, ZelSize frame) {
    ko_qv_opencl_handler* const device = opencl_device(context);
    require(device, "Failed to get OpenCL handler from QV context");
    print_opencl_device_info(*device);
    const auto workshop = std::make_shared<Workshop>(*device, frame);
    return [workshop](const ExposurePair& frames, const VideoPicture& picture) {
        return std::make_unique<VhdrOpencl>(*workshop, frames, picture);
    };
}
