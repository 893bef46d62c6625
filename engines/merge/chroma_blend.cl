#include "engines/merge/chroma_blend.clh"

kernel void chroma_blended(NV12_ARGUMENTS(const uint8_t, dark), NV12_ARGUMENTS(const uint8_t, middle),
                           NV12_ARGUMENTS(const uint8_t, bright), constant ByteTable* middle_weights,
                           constant ByteTable* bright_weights, constant LightTable* linear,
                           constant CodeTable* codes, NV12_ARGUMENTS(uint8_t, composed)) {
    const ConstNv12 exposures[] = {NV12(dark), NV12(middle), NV12(bright)};
    const ChromaTables tables = {{middle_weights, bright_weights}, linear, codes, single_precision, 0, 0};
    const MutableNv12 picture = NV12(composed);
    blend_chroma(exposures, tables, picture, get_global_id(0) * samples_at_once, get_global_id(1));
}
