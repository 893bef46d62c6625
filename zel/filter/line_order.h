// Single precision shows in which order a sum was made.
#pragma once
#include "zel/filter/window.h"

namespace zel {

enum class Direction { row, column };

// The sum of a row or column filter on 16-bit samples, with the precision of the processor level and in its
// order.
float sum_in_order(const Window<float>& line, Direction direction, const int16_t* at);
}
