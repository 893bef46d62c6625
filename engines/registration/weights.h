#pragma once
#include <span>

// Puts in place of each equation's error how much it counts, by the deviation of all errors. The more is
// wrong, the less.
using ko_qv_fit_weight_fn = void (*)(std::span<double> errors, double deviation);

void ko_qv_fit_weight_linear(std::span<double> errors, double deviation);   // the same for all
void ko_qv_fit_weight_huber(std::span<double> errors, double deviation);
void ko_qv_fit_weight_tukey(std::span<double> errors, double deviation);   // nothing from 4.685 deviations on
void ko_qv_fit_weight_cauchy(std::span<double> errors, double deviation);
void ko_qv_fit_weight_l1(std::span<double> errors, double deviation);
