#include "engines/enhance/tone_mapping.clh"

kernel void tones_mapped(NV12_ARGUMENTS(const uint16_t, short_one), NV12_ARGUMENTS(const uint16_t, long_one),
                         PLANE_ARGUMENTS(const uint16_t, ghosts), MergeLimits limits, VideoShift shift,
                         constant ToneCurves* curves, PLANE_ARGUMENTS(uint16_t, luma),
                         PLANE_ARGUMENTS(uint16_t, u), PLANE_ARGUMENTS(uint16_t, v)) {
    const AlignedPair pair = {NV12(short_one), NV12(long_one), PLANE(ghosts), limits, shift};
    const MappedPicture picture = {PLANE(luma), PLANE(u), PLANE(v)};
    merge_and_map_tones(pair, curves, picture, get_global_id(0) * samples_at_once, get_global_id(1));
}
