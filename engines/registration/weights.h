// How much each equation counts when a motion is fitted again: less, the worse the last fit solved it. The
// pipelines take Tukey's weights, and none takes the others.
#pragma once
#include <span>

// Replaces the error of each equation by its weight. `deviation` is that of all errors.
using ko_qv_fit_weight_fn = void (*)(std::span<double> errors, double deviation);

void ko_qv_fit_weight_linear(std::span<double> errors, double deviation);   // the same for all
void ko_qv_fit_weight_huber(std::span<double> errors, double deviation);
void ko_qv_fit_weight_tukey(std::span<double> errors, double deviation);   // nothing from 4.685 deviations on
void ko_qv_fit_weight_cauchy(std::span<double> errors, double deviation);
void ko_qv_fit_weight_l1(std::span<double> errors, double deviation);
