// Looks up values in curves.
#pragma once
#include "core/curve.h"

// Values outside the points give the first or the last one.
uint16_t ko_qv_pwl_lut_apply(const ko_qv_pwl_lut& lut, uint16_t value);
