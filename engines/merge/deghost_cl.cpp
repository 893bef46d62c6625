#include "engines/merge/deghost_cl.h"

#include "engines/merge/deghost.h"
#include "engines/merge/ghost_map.clh"
#include "engines/merge/ghost_map.h"

DeghostCl::DeghostCl(ko_qv_opencl_handler& device)
    : device_(device),
      find_(device, "engines/merge/deghost", "ghosts_found"),
      amplify_(device, "engines/merge/deghost", "amplify"),
      replace_(device, "engines/merge/deghost", "ghosts_replaced") {}

void DeghostCl::run(const DeviceNv12<const uint8_t>& reference, const DeghostParams& params,
                    const DeviceNv12<uint8_t>& frame) {
    const ZelSize picture = frame.luma.size(), size{(picture.width + 1) / 2, (picture.height + 1) / 2};
    auto& [luma, chroma, comparable, scratch] = maps_.of_size(device_, size);
    const DeviceMemory tables = DeviceMemory::copy_of(device_, &params.tables, sizeof params.tables);
    const std::vector<int> rows = seen_blocks(params.motion, picture);
    const DeviceMemory seen_ends = DeviceMemory::copy_of(device_, rows.data(), rows.size() * sizeof rows[0]);

    find_.run(size, reference, tables, frame, luma.memory(), chroma.memory(), comparable);
    const DeghostSettings& settings = params.settings;
    const ZelSize groups{(size.width - 1) / group_boxes + 1, size.height};
    const auto amplify = [&](const DeviceImage<uint8_t>& from, int radius, int gain, bool inverted,
                             const DeviceImage<uint8_t>& to) {
        amplify_.run_groups(groups, group_columns / device_.samples_at_once, from, radius, gain,
                            inverted ? 255 : 0, to);
    };
    ghost_map_smooth(settings.luma_erosion_gain, settings.luma_dilation_gain, amplify, luma, scratch);
    ghost_map_smooth(settings.chroma_erosion_gain, settings.chroma_dilation_gain, amplify, chroma, scratch);
    const DeviceImage<uint8_t>& comparable_grown = scratch;
    if (params.tables.use_exclusion_mask) grow_comparable(comparable, amplify, comparable_grown);
    replace_.run(size, reference, tables, luma.memory(), chroma.memory(), comparable_grown, seen_ends, frame);
}
