// HDR on an OpenCL device. Its pictures have the built-in gamma curve, whatever the host's table says.
#pragma once
#include "include/ko_qv.h"
#include "pipelines/still/hdr_target.h"

HdrTarget hdr_opencl(ko_qv_context* context);
