// The order in which filters add up their products. In single precision, a sum's last bits depend on it.
#pragma once
#include "zel/filter/window.h"

namespace zel {

enum class Direction { row, column };

// The sum of a row or column filter on 16-bit samples, with the precision of the processor level and in its
// order.
float sum_in_order(const Window<float>& line, Direction direction, const int16_t* at);
}
