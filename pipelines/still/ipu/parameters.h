// What the programs of the image-processing unit read, word for word. Addresses are the unit's, strides are
// in bytes, and pairs belong to the dark and the bright exposure.
//
// Whoever starts a program clears its record, fills in pictures and addresses, then calls the function that
// adds the rest. That for warping does all of it.
#pragma once
#include "engines/enhance/sce_numbers.h"
#include "engines/merge/chroma_blend.h"
#include "engines/merge/deghost_settings.h"
#include "engines/merge/luma_fusion.h"
#include "engines/merge/mfnr.h"
#include "engines/registration/warp_descr.h"
#include "pipelines/still/ipu/picture.h"

// A table of 16-bit numbers. The unit reads eight at a time, and finds each eight sixteen times.
template <int entries> struct IpuTable {
    uint16_t rows[entries / 8][16][8];

    IpuTable& operator=(const auto& values) {
        for (int i = 0; i < entries; ++i)
            for (auto& copy : rows[i / 8]) copy[i % 8] = values[i];
        return *this;
    }
    void read(auto& to) const {
        for (int i = 0; i < entries; ++i) to[i] = rows[i / 8][0][i % 8];
    }
};

// Packed pyramids of up to four pictures, seen through tables
struct PyramidParameters {
    static constexpr IpuProgramId program = IpuProgramId::pyramids;
    struct Tables {
        IpuTable<256> tones[4];
    };
    IpuHeader header;
    uint32_t count, levels;
    IpuGeometry picture;
    std::array<uint32_t, 4> pictures, pyramids;
};
static_assert(sizeof(PyramidParameters) == 64 && sizeof(PyramidParameters::Tables) == 32768);

// A grid in memory that host and unit share
struct IpuGrid : ko_qv_warp_descr {
    IpuGrid(const ko_qv_context* context, ZelSize frame);
    IpuMapping x_mapping, y_mapping;
};
// Up to ten pictures by their grids, in place
struct WarpingParameters {
    static constexpr IpuProgramId program = IpuProgramId::warping;
    struct Tables {};
    // How a program divides a picture, and how many parts it takes at once
    struct Parts {
        uint32_t across, down, at_once;
    };
    IpuHeader header;
    uint32_t count;
    IpuGeometry picture, padded;
    uint32_t reserved_10;
    uint32_t columns, rows, blocks;   // of the first grid
    uint32_t margin_x, margin_y;
    uint32_t reserved_16[2], blocks_at_once, reserved_19[12];
    Parts read, written;
    uint32_t table_width[10], table_height[10], channel_height[10], last_block_width[10],
        last_block_height[10];
    uint32_t x_coords[10], y_coords[10];
    uint32_t pictures[10], padded_picture;   // working memory for the size with margins
};
static_assert(sizeof(WarpingParameters) == 472);
// The padded picture is working memory, of the size that ko_qv_warp_envelope_size tells.
void fw_init_set_args_warping(const IpuStage<WarpingParameters>& stage, ZelSize frame,
                              std::span<const IpuGrid> grids, std::span<const uint32_t> pictures,
                              uint32_t padded_picture);

// Two exposures against their reference
struct DeghostingParameters {
    static constexpr IpuProgramId program = IpuProgramId::deghosting;
    struct Tables {
        IpuTable<256> match[2][3];
    };
    struct Range {
        uint32_t high[2], low[2];
    };
    IpuHeader header;
    uint32_t count;
    // Gains of window filters, divided by the window's area
    uint32_t luma_erosion[2], chroma_erosion[2], luma_dilation[2], chroma_dilation[2];
    Range luma, chroma;                                                        // differences
    uint32_t luma_slope[2], chroma_slope[2], luma_shift[2], chroma_shift[2];   // between them
    Range comparable[3], comparable_again[3];   // levels of red, green and blue
    uint32_t use_exclusion_mask[2];
    IpuGeometry picture;
    std::array<uint32_t, 2> reference, pictures, results;
    uint32_t stripes, last_stripe_width;   // 896 columns wide
};
static_assert(sizeof(DeghostingParameters) == 260 && sizeof(DeghostingParameters::Tables) == 49152);
void fw_init_set_args_deghost(const IpuStage<DeghostingParameters>& stage,
                              const std::array<DeghostParams, 2>& params);

struct LumaParameters {
    static constexpr IpuProgramId program = IpuProgramId::luma;
    struct Tables {
        IpuTable<256> dark, middle;   // weights
    };
    IpuHeader header;
    uint32_t levels, count;
    IpuGeometry picture;
    uint32_t stripes[16];                         // of each level, 1920 columns wide
    std::array<uint32_t, 3> pictures, pyramids;   // the latter have room for 3/4 of the pictures' rows
    uint32_t result, result_pyramid;
    int32_t sharpen_levels, sharpness;
};
static_assert(sizeof(LumaParameters) == 136 && sizeof(LumaParameters::Tables) == 16384);
void fw_init_set_args_lumaproc(const IpuStage<LumaParameters>& stage, const ExposureWeights& weights);

struct ChromaParameters {
    static constexpr IpuProgramId program = IpuProgramId::chroma;
    struct Tables {
        IpuTable<1024> reciprocal;
        IpuTable<256> linear;
        IpuTable<1024> codes;
    };
    IpuHeader header;
    IpuGeometry picture;
    // Where the weight of the next exposure goes over from one to the other
    int32_t ramp_start[2], ramp_end[2], weight_low[2], weight_high[2], weight_delta[2], ramp_log2[2];
    std::array<uint32_t, 3> pictures;
    uint32_t result;   // which holds the luma
};
static_assert(sizeof(ChromaParameters) == 88 && sizeof(ChromaParameters::Tables) == 73728);
void fw_init_set_args_chromaproc(const IpuStage<ChromaParameters>& stage, const ChromaBlendSettings& settings,
                                 const GammaCurves& gamma);

// Up to three frames of low light
struct BlendParameters {
    static constexpr IpuProgramId program = IpuProgramId::lasting_blend;
    struct Tables {
        IpuTable<256> luma_noise, chroma_noise;   // how much of a variance is signal, in 16384ths
        IpuTable<256> weights[2];                 // by the difference to the first frame, of the two others
        IpuTable<384> reciprocals;
    };
    struct Parts {
        uint32_t first_column, across, first_row, down, at_once;
    };
    IpuHeader header;
    IpuGeometry picture;
    uint32_t count, reference;   // the latter is always the first picture, 0
    uint32_t ghost_ratio;        // in 4096ths
    uint32_t reserved_9;
    Parts read, written;
    uint32_t last_part_width, last_block_height;
    std::array<uint32_t, 3> pictures;
    uint32_t scratch, result;
};
static_assert(sizeof(BlendParameters) == 108 && sizeof(BlendParameters::Tables) == 45056);
void fw_init_set_args_mfnr(const IpuStage<BlendParameters>& stage, const MfnrSettings& settings);

struct EnhancementParameters {
    static constexpr IpuProgramId program = IpuProgramId::lasting_enhancement;
    struct Tables {
        IpuTable<256> tone, tone_gain, reciprocal;
    };
    static constexpr ZelSize scratch_size{384, 232};   // whatever size the picture has
    IpuHeader header;
    IpuGeometry picture, scratch_picture;
    uint32_t reserved_9[2], luma_parts_across, chroma_parts_across, reserved_13, luma_parts_down,
        chroma_parts_down, parts_at_once[2];
    SceNumbers::Edges local, global, chroma;
    int32_t highlights_thr, de_thr_high, de_max_gain, de_slope, chroma_sat, chroma_rest;
    uint32_t scratch, source, result;
};
static_assert(sizeof(EnhancementParameters) == 156 && sizeof(EnhancementParameters::Tables) == 24576);
void fw_init_set_args_sce(const IpuStage<EnhancementParameters>& stage, const SceNumbers& numbers);
