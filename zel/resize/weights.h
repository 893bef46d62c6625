// How much source samples count. Levels above the portable one calculate in single precision, as far as
// pictures show it.
#pragma once
#include <cstdint>

// Of the 4 samples around a position that lies `share` behind the second one. B 0 and C 0.5 keep the samples
// as they are, B 1 and C 0 blur them.
void zelResizeCubicWeights(double b, double c, float share, float* weights);

// The same with 2 or 3 lobes, for 4 or 6 samples
void zelResizeLanczosWeights(int lobes, float share, float* weights);

// For `dst` samples that cover `src` of the source, `taps` each: which ones, and how much of them
void zelResizeCoverage(int src, int dst, int taps, int32_t* index, float* weights);
