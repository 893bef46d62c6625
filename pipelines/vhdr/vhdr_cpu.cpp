#include <atomic>

#include "core/steps.h"
#include "engines/merge/video_merge.clh"
#include "engines/registration/video_pyramid.clh"
#include "pipelines/vhdr/vhdr_target.h"

namespace {
// Planes as the functions in .clh headers take them
ConstSamples samples(Plane<const uint16_t> plane) { return {plane.data, shape_of(plane)}; }
MutableSamples changeable(Plane<uint16_t> plane) { return {plane.data, shape_of(plane)}; }

using Levels = std::array<Image<uint8_t>, coarsest_level + 1>;   // by their number

Levels levels_of(ZelSize frame) {
    Levels levels;
    for (int i = finest_level; i <= coarsest_level; ++i) levels[i] = Image<uint8_t>(size_of_level(frame, i));
    return levels;
}

void build(Plane<const uint16_t> luma, float brightness, const Levels& levels) {
    for (int i = finest_level; i <= coarsest_level; ++i) {
        const Plane<uint8_t> half = levels[i];
        const Plane<const uint8_t> whole = levels[i - 1];
        for_samples(half.size(), [&](int first, int y) {
            if (i == finest_level)
                halve_frame(samples(luma), brightness, half.data, shape_of(half), first, y);
            else
                halve_level(whole.data, shape_of(whole), half.data, shape_of(half), first, y);
        });
    }
}

void warp_row(Plane<const uint16_t> from, VideoShift shift, Plane<uint16_t> to, int row) {
    for_row(to.width, row, [&](int first, int y) { warp(samples(from), shift, changeable(to), first, y); });
}

class VhdrCpu : public VhdrComposition {
  public:
    VhdrCpu(const ExposurePair& frames, const VideoPicture& picture, std::shared_ptr<int> pairs_left)
        : frames_(frames),
          picture_(picture),
          blocks_{picture.luma.width / 2, picture.luma.height / 2},
          pairs_left_(std::move(pairs_left)) {}

    void build_pyramids(float exposure_ratio) override {
        parallel_for(2, [&](int i) {
            if (i == 0)
                build(frames_.short_one.luma, exposure_ratio / 256, short_levels_);
            else
                build(frames_.long_one.luma, 1 / 256.0f, long_levels_);
        });
    }
    void find_blocks(int level, std::span<const BlockVector> predictions,
                     std::span<BlockVector> found) override {
        ::find_blocks(long_levels_[level], short_levels_[level], predictions, found);
    }
    Plane<const uint8_t> long_level(int level) override { return long_levels_[level]; }

    void align(HalfPixels motion, const MergeLimits& limits) override {
        const Nv12<const uint16_t>& from = frames_.short_one;
        const VideoShift of_luma{2 * motion.x, 2 * motion.y, 1}, of_chroma{motion.x, motion.y, 2};
        std::atomic<int> white_blocks{0};
        parallel_for(blocks_.height, [&](int block_row) {
            warp_row(from.luma, of_luma, luma_, 2 * block_row);
            warp_row(from.luma, of_luma, luma_, 2 * block_row + 1);
            warp_row(from.chroma, of_chroma, chroma_, block_row);
            int white = 0;   // in this row: all threads share the sum
            for_row(blocks_.width, block_row, [&](int first, int row) {
                white += find_moved(pair_.short_one, of_luma, pair_.long_one, limits, changeable(found_),
                                    first, row);
            });
            white_blocks += white;
        });
        pair_.pairs_left = *pairs_left_ = pairs_left(pair_.found.plane, white_blocks, *pairs_left_);
        pair_.limits = limits;
        pair_.shift = of_luma;
    }
    void merge_and_map_tones(const ToneCurves& curves) override {
        const MappedPicture to{changeable(picture_.luma), changeable(picture_.u), changeable(picture_.v)};
        for_samples(blocks_,
                    [&](int first, int row) { ::merge_and_map_tones(pair_, &curves, to, first, row); });
    }

    std::array<Plane<const uint16_t>, 3> merged() override {
        for (Image<uint16_t>& colour : merged_) colour = Image<uint16_t>(picture_.luma.size());
        const auto& [red, green, blue] = merged_;
        const MutableSamples colours[] = {changeable(red), changeable(green), changeable(blue)};
        for_samples(blocks_, [&](int first, int row) { show_merged(pair_, colours, first, row); });
        return {red, green, blue};
    }

  private:
    const ExposurePair frames_;
    const VideoPicture picture_;
    const ZelSize blocks_;                    // of 2x2 pixels
    const std::shared_ptr<int> pairs_left_;   // what `pairs_left` gave for the last pair
    const Levels short_levels_ = levels_of(picture_.luma.size()),
                 long_levels_ = levels_of(picture_.luma.size());
    // The short exposure, aligned
    const Image<uint16_t> luma_{frames_.short_one.luma.size()}, chroma_{frames_.short_one.chroma.size()};
    const Image<uint16_t> found_{blocks_};
    AlignedPair pair_{{samples(luma_), samples(chroma_)},
                      {samples(frames_.long_one.luma), samples(frames_.long_one.chroma)},
                      samples(found_),
                      {},
                      {},
                      {}};
    std::array<Image<uint16_t>, 3> merged_;
};
}

VhdrTarget vhdr_cpu() {
    return [pairs_left = std::make_shared<int>(0)](const ExposurePair& frames, const VideoPicture& picture) {
        return std::make_unique<VhdrCpu>(frames, picture, pairs_left);
    };
}
