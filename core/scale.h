// Pictures of one size from those of another.
#pragma once
#include "core/image.h"
#include "include/ko_qv.h"
#include "zel/core/operation.h"

// Cubic with the parameters 0 and 0.5, Lanczos with 3 lobes
void ko_qv_resize_plane(Plane<const uint8_t> src, Plane<uint8_t> dst, ZelInterpolation interpolation);

// Both pictures have the same layout, samples of one byte and no alpha.
void scale(const View<const uint8_t>& src, const View<uint8_t>& dst, ZelInterpolation interpolation);

ZelInterpolation operation_for(int32_t interpolation);   // as hosts number them; refuses those without one

// The host's records are checked first. 0, or 1 on failure.
int32_t ko_qv_scale_frame(const ko_qv_frame* src, ko_qv_frame* dst, int32_t interpolation, int32_t gdc_model);
