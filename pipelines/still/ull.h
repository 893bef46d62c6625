// Ultra-low light: a burst of noisy frames becomes one clean frame.
#pragma once
#include <memory>
#include <span>

#include "core/view.h"
#include "include/ko_qv.h"

// How the clean frame is made. The first frame is the reference; all have the picture's size and are only
// read.
class UllVersion {
  public:
    virtual ~UllVersion() = default;
    // Throws where a step fails; the picture is useless then.
    virtual void compose(std::span<const Frame> frames, const ko_qv_ull_runtime_config& config,
                         Nv12<uint8_t> picture) = 0;
};

struct ko_qv_ull {
    const ZelSize size;
    const std::unique_ptr<UllVersion> version;   // none: the first frame is the result
};
