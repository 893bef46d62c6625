#include "engines/merge/chroma_blend.clh"

kernel void chroma_blended(global const uint8_t* dark_luma, DevicePlane dark_luma_plane,
                           global const uint8_t* dark_chroma, DevicePlane dark_chroma_plane,
                           global const uint8_t* middle_luma, DevicePlane middle_luma_plane,
                           global const uint8_t* middle_chroma, DevicePlane middle_chroma_plane,
                           global const uint8_t* bright_luma, DevicePlane bright_luma_plane,
                           global const uint8_t* bright_chroma, DevicePlane bright_chroma_plane,
                           constant ByteTable* middle_weights, constant ByteTable* bright_weights,
                           constant LightTable* linear, constant CodeTable* codes, global uint8_t* luma,
                           DevicePlane luma_plane, global uint8_t* chroma, DevicePlane chroma_plane) {
    const ConstNv12 exposures[] = {{dark_luma, dark_luma_plane, dark_chroma, dark_chroma_plane},
                                   {middle_luma, middle_luma_plane, middle_chroma, middle_chroma_plane},
                                   {bright_luma, bright_luma_plane, bright_chroma, bright_chroma_plane}};
    const ChromaTables tables = {{middle_weights, bright_weights}, linear, codes, single_precision, 0, 0};
    const MutableNv12 picture = {luma, luma_plane, chroma, chroma_plane};
    blend_chroma(exposures, tables, picture, get_global_id(0) * samples_at_once, get_global_id(1));
}
