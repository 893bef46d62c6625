// Another choice of points than that of each level, for FitSettings::list_points
#pragma once
#include "engines/registration/sample_points.h"

// Points spread over a picture: as many as wanted, if so many samples count, and at most 1200
std::vector<zel::Point> listed_points(Plane<const uint8_t> picture, int wanted, SampleRange range);
