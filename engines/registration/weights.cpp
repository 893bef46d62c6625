#include "engines/registration/weights.h"

#include "core/vector_code.h"

VECTOR_CODE void ko_qv_fit_weight_tukey(std::span<double> errors, double deviation) {
    for (double& value : errors) {
        const double u = value / (4.685 * deviation), rest = 1 - u * u;
        value = rest > 0 ? rest * rest / (deviation * deviation) : 0;
    }
}
