// HDR on an OpenCL device. Its pictures have the built-in gamma curve, whatever the host's table says.
#pragma once
#include "core/opencl/device.h"
#include "pipelines/still/hdr_target.h"

HdrTarget hdr_opencl(ko_qv_opencl_handler& device);
