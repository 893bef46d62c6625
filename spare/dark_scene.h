#pragma once
#include "engines/enhance/sce.h"

// Whether a scene is entirely dark. The pipelines ask how dark it is: a yes or no would make pictures leap.
inline bool ko_qv_sce_is_scene_dark(Plane<const uint8_t> luma) { return darkness_of(luma) > 1; }
