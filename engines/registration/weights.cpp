#include "engines/registration/weights.h"

#include <algorithm>
#include <cmath>

double ko_qv_fit_weight_linear(double, double deviation) { return 1 / (deviation * deviation); }

double ko_qv_fit_weight_huber(double error, double deviation) {
    return std::min(1.0, 1.345 * deviation / std::abs(error)) / (deviation * deviation);
}

double ko_qv_fit_weight_tukey(double error, double deviation) {
    const double u = error / (4.685 * deviation), rest = 1 - u * u;
    return rest > 0 ? rest * rest / (deviation * deviation) : 0;
}

double ko_qv_fit_weight_cauchy(double error, double deviation) {
    const double u = error / (2.385 * deviation);
    return 1 / ((1 + u * u) * deviation * deviation);
}

double ko_qv_fit_weight_l1(double error, double deviation) {
    const double size = std::max(std::abs(error), 0.01 * deviation);   // a perfect equation isn't all
    return 1 / (2 * deviation * deviation * size);
}
