// Low light on an OpenCL device, for bursts of three
#pragma once
#include "include/ko_qv.h"
#include "pipelines/still/ull_v2.h"

UllTarget ull_opencl(ko_qv_context& context);
