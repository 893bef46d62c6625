#include "pipelines/still/ipu/parameters.h"

#include <bit>
#include <cmath>

// The lengths of parts below are those by which the unit's programs divide pictures.
static uint32_t parts(int length, int part) { return (length + part - 1) / part; }

IpuGrid::IpuGrid(const ko_qv_context* context, ZelSize frame)
    : ko_qv_warp_descr(context, frame),
      x_mapping(context, x_coords.get(), x_coords.get_deleter().size),
      y_mapping(context, y_coords.get(), y_coords.get_deleter().size) {}

void fw_init_set_args_warping(const IpuStage<WarpingParameters>& stage, ZelSize frame,
                              std::span<const IpuGrid> grids, std::span<const uint32_t> pictures,
                              uint32_t padded_picture) {
    const PaddedFrame padded = ko_qv_warp_envelope_size(frame);
    WarpingParameters& p = stage.parameters() = {};
    p.count = grids.size();
    p.picture = IpuGeometry(frame);
    p.padded = IpuGeometry(padded.size);
    p.margin_x = padded.margin.x;
    p.margin_y = padded.margin.y;
    p.padded_picture = padded_picture;
    for (size_t i = 0; i < grids.size(); ++i) {
        const IpuGrid& grid = grids[i];
        p.table_width[i] = grid.table_width;
        p.table_height[i] = grid.table_height;
        p.channel_height[i] = grid.channel_height;
        p.last_block_width[i] = grid.last_block_width;
        p.last_block_height[i] = grid.last_block_height;
        p.x_coords[i] = grid.x_mapping.address();
        p.y_coords[i] = grid.y_mapping.address();
        p.pictures[i] = pictures[i];
    }
    p.columns = p.table_width[0] - 1;
    p.rows = p.table_height[0] - 1;
    p.blocks = p.columns * p.rows;
    p.blocks_at_once = 4;
    p.read = {parts(p.picture.width, 7552), parts(p.picture.height, 800), 1};
    p.written = {parts(p.padded.width, 8192), parts(p.padded.height - p.picture.height, 768), 1};
}

void fw_init_set_args_deghost(const IpuStage<DeghostingParameters>& stage,
                              const std::array<DeghostParams, 2>& params) {
    DeghostingParameters& p = stage.parameters();
    p.count = params.size();
    for (size_t i = 0; i < params.size(); ++i) {
        const DeghostSettings& s = params[i].settings;
        p.luma_erosion[i] = s.luma_erosion_gain * 512 / 9;
        p.chroma_erosion[i] = s.chroma_erosion_gain * 512 / 9;
        p.luma_dilation[i] = s.luma_dilation_gain * 4096 / 81;
        p.chroma_dilation[i] = s.chroma_dilation_gain * 4096 / 81;
        const auto set = [i](DeghostingParameters::Range& range, int low, int high) {
            range.low[i] = low, range.high[i] = high;
        };
        set(p.luma, s.luma.low, s.luma.high);
        set(p.chroma, s.chroma.low, s.chroma.high);
        p.luma_slope[i] = s.luma.slope();
        p.chroma_slope[i] = s.chroma.slope();
        p.luma_shift[i] = p.chroma_shift[i] = 7;
        for (int c = 0; c < 3; ++c) {
            const GhostRange& range = params[i].tables.mapped_range[c];
            set(p.comparable[c], range.low, range.high);
            set(p.comparable_again[c], range.low, range.high);
            stage.tables().match[i][c] = params[i].tables.match[c];
        }
        p.use_exclusion_mask[i] = s.use_exclusion_mask;
    }
    constexpr int stripe = 896;
    p.stripes = parts(p.picture.width, stripe);
    p.last_stripe_width = p.picture.width - stripe * (p.stripes - 1);
}

void fw_init_set_args_lumaproc(const IpuStage<LumaParameters>& stage, const ExposureWeights& weights) {
    LumaParameters& p = stage.parameters();
    p.count = 3;
    p.levels = std::bit_width(std::min(p.picture.width, p.picture.height)) - 1;
    uint32_t width = p.picture.width;
    for (uint32_t level = 0; level < std::min(p.levels + 1, 16u); ++level, width = (width + 1) / 2)
        p.stripes[level] = parts(width, 1920);
    p.sharpen_levels = weights.sharpen_levels;
    p.sharpness = weights.sharpness;
    stage.tables().dark = weights.dark;
    stage.tables().middle = weights.middle;
}

void fw_init_set_args_chromaproc(const IpuStage<ChromaParameters>& stage, const ChromaBlendSettings& settings,
                                 const GammaCurves& gamma) {
    ChromaParameters& p = stage.parameters();
    for (int i = 0; i < 2; ++i) {
        const ChromaBlendStage& s = settings.stages[i];
        p.ramp_log2[i] = s.ramp_log2();
        p.ramp_start[i] = s.low_thr;
        p.ramp_end[i] = s.ramp_end();
        p.weight_low[i] = s.low_weight;
        p.weight_high[i] = s.high_weight;
        p.weight_delta[i] = s.high_weight - s.low_weight;
    }
    static constexpr ko_qv_pwl_lut_reciprocal reciprocal;
    stage.tables().reciprocal = reciprocal.at;
    stage.tables().linear = gamma.linear;
    stage.tables().codes = gamma.codes;
}

// At most 8191: 8192 / x, and from x = 128 on 16384 / (x - 128)
static std::array<uint16_t, 384> ko_qv_pwl_lut_build_curve() {
    std::array<uint16_t, 384> values;
    for (int x = 0; x < 384; ++x) {
        const int dividend = x < 128 ? 8192 : 16384, divisor = x < 128 ? x : x - 128;
        values[x] = divisor ? std::min((dividend + divisor / 2) / divisor, 8191) : 8191;
    }
    return values;
}

void fw_init_set_args_mfnr(const IpuStage<BlendParameters>& stage, const MfnrSettings& settings) {
    BlendParameters& p = stage.parameters();
    const auto [width, height, stride] = p.picture;
    p.ghost_ratio = static_cast<uint32_t>(4096 * settings.ghost_ratio);
    p.read = {0, parts(width, 1792), 0, parts(height, 2448), 1};
    p.written = {0, parts(width, 256), 0, parts(height, 3104), 1};
    p.last_part_width = (width - 1) % 256 + 1;
    p.last_block_height = (height - 1) % 8 + 1;

    std::array<uint16_t, 256> noise, weights;
    const double variances = 2 * settings.noise_sigma * settings.noise_sigma;   // of two frames
    for (int i = 0; i < 256; ++i) {
        noise[i] = i ? std::min(std::lround(16384.0 * 4 * i / (settings.epsilon + 4 * i)), 16383L) : 0;
        weights[i] =
            i ? static_cast<uint16_t>(8191 * static_cast<float>(std::exp(-20.0 * i * i / variances))) : 8191;
    }
    BlendParameters::Tables& tables = stage.tables();
    tables.luma_noise = noise;
    tables.chroma_noise = noise;
    tables.weights[0] = weights;
    tables.weights[1] = weights;
    tables.reciprocals = ko_qv_pwl_lut_build_curve();
}

void fw_init_set_args_sce(const IpuStage<EnhancementParameters>& stage, const SceNumbers& numbers) {
    EnhancementParameters& p = stage.parameters();
    const auto [width, height, stride] = p.picture;
    p.scratch_picture = IpuGeometry(p.scratch_size);
    p.luma_parts_across = parts(width, 256);
    p.chroma_parts_across = parts(width, 1920);
    p.luma_parts_down = parts(height, 3936);
    p.chroma_parts_down = parts(height / 2, 3936);
    p.parts_at_once[0] = p.parts_at_once[1] = 1;
    p.local = numbers.local;
    p.global = numbers.global;
    p.chroma = numbers.chroma;
    p.highlights_thr = numbers.highlights_thr;
    p.de_thr_high = numbers.de_thr_high;
    p.de_max_gain = numbers.de_max_gain;
    p.de_slope = numbers.de_slope;
    p.chroma_sat = numbers.chroma_sat;
    p.chroma_rest = numbers.chroma_rest;
    stage.tables().tone = numbers.tone;
    stage.tables().tone_gain = numbers.tone_gain;
    stage.tables().reciprocal = numbers.reciprocal;
}
