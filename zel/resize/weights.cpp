#include "zel/resize/weights.h"

#include <cmath>
#include <vector>

#include "zel/core/cpu.h"

static double cubic(double a, double b, double c) {
    if (a < 1) return ((2 - 1.5 * b - c) * a + (-3 + 2 * b + c)) * (a * a) + (1 - b / 3);
    if (a < 2) return (((-b / 6 - c) * a + (b + 5 * c)) * a - (2 * b + 8 * c)) * a + (4 * b / 3 + 4 * c);
    return 0;
}

void zelResizeCubicWeights(double b, double c, float share, float* weights) {
    double distance = -1.0 - share;
    for (int k = 0; k < 4; ++k, distance = static_cast<float>(distance) + 1.0) {
        if (zelDispatchLevel > zelCpuLevelPortable) distance = static_cast<float>(distance);
        weights[k] = static_cast<float>(cubic(std::abs(distance), b, c));
    }
}

// `per_unit` values of the kernel for each unit of distance
static std::vector<float> lanczos_table(int lobes, int per_unit) {
    const auto sinc = [](double x) { return x == 0 ? 1 : std::sin(M_PI * x) / (M_PI * x); };
    std::vector<float> table(lobes * per_unit + 1);
    for (size_t i = 0; i < table.size(); ++i) {
        const double x = static_cast<double>(i) / per_unit;
        table[i] = static_cast<float>(sinc(x) * sinc(x / lobes));
    }
    return table;
}

template <class Number>
static void lanczos(int lobes, const std::vector<float>& table, int per_unit, float share, float* weights) {
    float distance = static_cast<float>(1 - lobes) - share, sum = 0;
    for (int k = 0; k < 2 * lobes; ++k, ++distance) {
        Number weight = 0;
        if (std::abs(distance) < lobes) {
            const Number place = static_cast<Number>(std::abs(distance)) * per_unit;
            const int i = static_cast<int>(place);
            weight = table[i] + (static_cast<Number>(table[i + 1]) - table[i]) * (place - i);
        }
        weights[k] = static_cast<float>(weight);
        sum = static_cast<float>(sum + weight);
    }
    for (int k = 0; k < 2 * lobes; ++k) weights[k] /= sum;
}

void zelResizeLanczosWeights(int lobes, float share, float* weights) {
    // Nothing destroys them when the process ends: threads may still work then.
    static const std::vector<float>& two = *new std::vector(lanczos_table(2, 200));
    static const std::vector<float>& three = *new std::vector(lanczos_table(3, 100));
    const auto fill = zelDispatchLevel == zelCpuLevelPortable ? lanczos<double> : lanczos<float>;
    fill(lobes, lobes == 2 ? two : three, lobes == 2 ? 200 : 100, share, weights);
}

template <class Number> static void cover(int src, int dst, int taps, int32_t* index, float* weights) {
    const Number ratio = static_cast<Number>(src) / dst, nothing = static_cast<Number>(1e-7);
    Number begun = 1;   // what is left of the first sample
    for (int i = 0; i < dst; ++i, index += taps, weights += taps) {
        const int first = static_cast<int>(i * ratio);
        int k = 0;
        const auto add = [&](int sample, Number part) {
            index[k] = sample;
            weights[k++] = part > nothing ? static_cast<float>(part) : 0;
        };
        add(first, begun);
        Number rest = ratio - begun;
        for (; k < taps - 1 && rest >= 1; --rest) add(first + k, 1);
        if (k < taps && first + k < src) add(first + k, rest);
        while (k < taps) add(index[k - 1], 0);
        begun = 1 - rest;
    }
}

void zelResizeCoverage(int src, int dst, int taps, int32_t* index, float* weights) {
    // In long periods single precision drifts: a white picture would get dark columns.
    const bool drifts = int64_t{src} * dst >= 1 << 13;
    const auto fill = drifts || zelDispatchLevel == zelCpuLevelPortable ? cover<double> : cover<float>;
    fill(src, dst, taps, index, weights);
}
