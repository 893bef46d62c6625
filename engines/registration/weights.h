// How much each equation counts when a motion is fitted again: less, the worse the last fit solved it
#pragma once
#include <span>

// Replaces the error of each equation by its weight. `deviation` is that of all errors.
using ko_qv_fit_weight_fn = void (*)(std::span<double> errors, double deviation);

void ko_qv_fit_weight_tukey(std::span<double> errors, double deviation);   // nothing from 4.685 deviations on
