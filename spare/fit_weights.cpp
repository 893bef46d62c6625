#include "spare/fit_weights.h"

#include <algorithm>
#include <cmath>

void ko_qv_fit_weight_linear(std::span<double> errors, double deviation) {
    for (double& value : errors) value = 1 / (deviation * deviation);
}

void ko_qv_fit_weight_huber(std::span<double> errors, double deviation) {
    for (double& value : errors)
        value = std::min(1.0, 1.345 * deviation / std::abs(value)) / (deviation * deviation);
}

void ko_qv_fit_weight_cauchy(std::span<double> errors, double deviation) {
    for (double& value : errors) {
        const double u = value / (2.385 * deviation);
        value = 1 / ((1 + u * u) * deviation * deviation);
    }
}

void ko_qv_fit_weight_l1(std::span<double> errors, double deviation) {
    for (double& value : errors) {
        const double size = std::max(std::abs(value), 0.01 * deviation);   // a perfect equation isn't all
        value = 1 / (2 * deviation * deviation * size);
    }
}
