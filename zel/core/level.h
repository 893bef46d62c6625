// The processor level that a source is being built for: zel::ZEL_LEVEL::level.
#pragma once
#include "zel/core/cpu.h"

namespace zel::portable {
constexpr ZelCpuLevel level = zelCpuLevelPortable;
}
namespace zel::sse2 {
constexpr ZelCpuLevel level = zelCpuLevelSse2;
}
namespace zel::ssse3 {
constexpr ZelCpuLevel level = zelCpuLevelSsse3;
}
namespace zel::sse41 {
constexpr ZelCpuLevel level = zelCpuLevelSse41;
}
namespace zel::avx {
constexpr ZelCpuLevel level = zelCpuLevelAvx;
}
namespace zel::avx2 {
constexpr ZelCpuLevel level = zelCpuLevelAvx2;
}

namespace zel::ZEL_LEVEL {
constexpr bool has_vectors = level > zelCpuLevelPortable;
}
