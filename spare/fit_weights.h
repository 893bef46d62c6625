// Other weights than Tukey's for FitSettings::weight
#pragma once
#include "engines/registration/weights.h"

void ko_qv_fit_weight_linear(std::span<double> errors, double deviation);   // the same for all
void ko_qv_fit_weight_huber(std::span<double> errors, double deviation);
void ko_qv_fit_weight_cauchy(std::span<double> errors, double deviation);
void ko_qv_fit_weight_l1(std::span<double> errors, double deviation);
