#include "engines/enhance/denoise_chroma.h"

#include "core/image.h"
#include "core/log.h"
#include "core/numbers.h"
#include "core/steps.h"
#include "engines/enhance/denoise_chroma.clh"

DenoiseChromaSettings::DenoiseChromaSettings(int chroma_nr_strength, int enhancement_strength,
                                             const SensorNoise& noise) {
    const float strength = ko_qv_map_clamped_log(0, 255, 0.125f, 8, chroma_nr_strength);
    const float sharpness = ko_qv_map_clamped_log(0, 255, 0.125f, 8, enhancement_strength);
    const float scale = strength * 4 * noise.gain_weight(0.3692f);
    distance = 500.0f * scale;
    luma = 5.0f * scale;
    chroma = 2.5f * scale;
    edge_enhancement = 0.1f * std::sqrt(sharpness);
}

void denoise_chroma(Nv12<const uint8_t> src, Plane<const float> variance,
                    const DenoiseChromaSettings& settings, Plane<uint8_t> out) {
    const ZelSize size{(src.luma.width + 3) / 4, (src.luma.height + 3) / 4};
    const Image<float> planes({size.width + 2 * chroma_radius, 3 * size.height}),
        smoothed({size.width, 2 * size.height});
    const DevicePlane small = shape_of<float>(planes), smooth_planes = shape_of<float>(smoothed);
    for_samples(size, [&](int first, int y) {
        reduce(src.luma.data, shape_of(src.luma), 4, first, y, planes->data, small);
        reduce(src.chroma.data, shape_of(src.chroma), 2, first, y, planes->row(size.height), small);
    });
    for_samples(size, [&](int first, int y) {
        smooth(planes->data, small, variance.data, shape_of(variance), settings, first, y, smoothed->data,
               smooth_planes);
    });
    for_samples({size.width, out.height}, [&](int first, int y) {
        enlarge(smoothed->data, smooth_planes, first, y, out.data, shape_of(out));
    });
}

void log_sfnr_chroma_settings(const DenoiseChromaSettings& s) {
    log_settings("KO_QV_SFNR_CHROMA", {{"ds_ratio", 2},
                                       {"var_ds_ratio", 8},
                                       {"filter_radius", chroma_radius},
                                       {"sigma_d", s.distance},
                                       {"sigma_y", s.luma},
                                       {"sigma_uv", s.chroma},
                                       {"edge_enhancement", s.edge_enhancement}});
}
