#include "engines/merge/deghost_cl.h"

#include "engines/merge/deghost.h"
#include "engines/merge/ghost_map.h"

DeghostCl::DeghostCl(ko_qv_opencl_handler& device)
    : device_(device),
      find_(device, "engines/merge/deghost", "find_ghosts"),
      add_columns_(device, "engines/merge/deghost", "add_columns"),
      amplify_(device, "engines/merge/deghost", "amplify"),
      limit_(device, "engines/merge/deghost", "limit_ghosts"),
      replace_(device, "engines/merge/deghost", "replace_ghosts") {}

static DeghostTables tables_of(const DeghostParams& params) {
    DeghostTables tables;
    for (int c = 0; c < 3; ++c) {
        std::copy_n(params.match_lut[c].data(), 256, tables.match[c]);
        tables.white[c] = params.white[c];
        tables.ranges[c] = params.mapped_range[c];
    }
    std::copy_n(params.luma_ramp.data(), 256, tables.luma_ramp);
    std::copy_n(params.chroma_ramp.data(), 256, tables.chroma_ramp);
    tables.white_start = params.white_start;
    tables.joint_exclusion = params.settings.joint_exclusion;
    return tables;
}

void DeghostCl::run(const DeviceNv12<const uint8_t>& reference, const DeghostParams& params,
                    const DeviceNv12<uint8_t>& frame) {
    const ZelSize picture = frame.luma.size(), size{(picture.width + 1) / 2, (picture.height + 1) / 2};
    auto& [luma, chroma, comparable, scratch] = maps_.of_size(device_, size);
    const auto& [columns] = columns_.of_size(device_, size);
    const DeghostTables record = tables_of(params);
    const DeviceMemory tables = DeviceMemory::copy_of(device_, &record, sizeof record);
    const std::vector<zel::Span> rows = seen_blocks(params.motion, picture);
    const DeviceMemory seen = DeviceMemory::copy_of(device_, rows.data(), rows.size() * sizeof rows[0]);

    find_.run(size, reference, frame, tables, luma.memory(), chroma.memory(), comparable);
    const DeghostSettings& settings = params.settings;
    const auto amplify = [&](const DeviceImage<uint8_t>& from, int radius, int gain, bool inverted,
                             const DeviceImage<uint8_t>& to) {
        add_columns_.run(size, from, radius, columns);
        amplify_.run(size, columns, radius, gain, inverted ? 255 : 0, to);
    };
    ghost_map_smooth(settings.luma_erosion_gain, settings.luma_dilation_gain, amplify, luma, scratch);
    ghost_map_smooth(settings.chroma_erosion_gain, settings.chroma_dilation_gain, amplify, chroma, scratch);
    if (settings.use_exclusion_mask) grow_comparable(comparable, amplify, scratch);
    for (const DeviceImage<uint8_t>* const map : {&luma, &chroma})
        limit_.run(size, map->memory(), scratch, int{settings.use_exclusion_mask}, seen);
    replace_.run(size, reference, tables, luma.memory(), chroma, frame);
}
