#include "spare/warp_ref.h"

#include "core/convert.h"
#include "engines/registration/warp_host.h"
#include "platform/parallel.h"
#include "spare/border.h"
#include "spare/warp_gdc.h"
#include "spare/warp_plane.h"

Picture ko_frame_yuv420_copy_with_border(const View<const uint8_t>& src, Border border) {
    const auto [size, margin] = ko_qv_warp_envelope_size(src.size);
    const ZelRect luma{-margin.x, -margin.y, size.width, size.height},
        colour{luma.x / 2, luma.y / 2, luma.width / 2, luma.height / 2};
    Picture padded(Layout::yuv420, size);
    for (int i = 0; i < 3; ++i)
        copy(ko_qv_get_roi<uint8_t>(src.planes[i], i ? colour : luma, border), padded->planes[i]);
    return padded;
}

void warp_blocks(const Frame& frame, const ko_qv_warp_descr& grid, int32_t mode, Nv12<uint8_t> dst) {
    const Picture source(Layout::yuv420, frame.luma.size()), warped(Layout::yuv420, frame.luma.size());
    convert(frame, source);
    const Picture padded = ko_frame_yuv420_copy_with_border(source);
    parallel_for(3, [&](int i) {
        if (mode == 2)
            warp_plane_gdc_v2(padded->planes[i], grid, i > 0, warped->planes[i]);
        else
            warp_plane_gdc_v1(padded->planes[i], grid, i > 0, warped->planes[i]);
    });
    convert(warped, dst);
}

static void warp_and_repair(const Frame& frame, const Motion& motion, Nv12<uint8_t> dst) {
    const ZelSize size = frame.luma.size();
    const auto [across, down] = ko_qv_warp_envelope_size(size).margin;
    const Image<uint8_t> luma(size), mask(size);
    copy(frame.luma, luma);
    ko_qv_preproc_frame_border(luma, across, down);
    // Luma stays 0 where the frame shows nothing. Colours repeat their edges there.
    parallel_for(size.height, [&](int y) { std::fill_n(dst.luma.row(y), size.width, 0); });
    ko_qv_warp_plane_parallel(luma, motion, dst.luma);
    View<uint8_t> colours = dst;
    colours.planes[0] = {};
    ko_qv_warp_host(frame, motion, colours);
    ko_qv_border_create_mask(dst.luma, mask, across, down);
    ko_qv_border_process(dst, Frame{luma, frame.chroma}, mask, warp_borders(size, motion), 8);
}

void ko_qv_warp_ref(const Frame& frame, const Motion& motion, const ko_qv_warp_descr& grid,
                    const ko_qv_acceleration_api* unit, Nv12<uint8_t> dst) {
    if (ko_qv_motion_matrix_is_identity(motion))
        copy(frame, dst);
    else if (unit)
        warp_blocks(frame, grid, ko_qv_isp_warp_mode(unit), dst);
    else
        warp_and_repair(frame, motion, dst);
}
