// Low light on an OpenCL device, for bursts of three
#pragma once
#include "core/opencl/device.h"
#include "pipelines/still/ull_v2.h"

UllTarget ull_opencl(ko_qv_opencl_handler& device);
