// HDR on the camera's image-processing unit
#pragma once
#include "core/context.h"
#include "pipelines/still/hdr_target.h"

// Needs a context with the host's functions for the unit, which must outlive the target. Pictures have at
// most ko_qv_warp_descr::most_columns; those of `size` find everything prepared.
HdrTarget hdr_ipu(const ko_qv_context* context, ZelSize size);
