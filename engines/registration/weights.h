#pragma once

// How much an equation counts, by its error and the deviation of all errors. The more is wrong, the less.
using ko_qv_fit_weight_fn = double (*)(double error, double deviation);

double ko_qv_fit_weight_linear(double error, double deviation);   // the same for all
double ko_qv_fit_weight_huber(double error, double deviation);
double ko_qv_fit_weight_tukey(double error, double deviation);   // nothing from 4.685 deviations on
double ko_qv_fit_weight_cauchy(double error, double deviation);
double ko_qv_fit_weight_l1(double error, double deviation);
