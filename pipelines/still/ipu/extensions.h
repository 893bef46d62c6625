// The programs of low light, which hosts load once and keep.
#pragma once
#include "pipelines/still/ipu/parameters.h"

// Loads all of them.
struct IpuExtensions {
    explicit IpuExtensions(const ko_qv_context* context)
        : warping(context, IpuProgramId::lasting_warping), blend(context), enhancement(context) {}
    const LastingIpuStage<WarpingParameters> warping;
    const LastingIpuStage<BlendParameters> blend;
    const LastingIpuStage<EnhancementParameters> enhancement;
};
// Null while the host doesn't have them loaded
inline IpuExtensions* extensions_of(const ko_qv_context& context) {
    return static_cast<IpuExtensions*>(context.extensions);
}

// Loading what is loaded, and unloading what isn't, does nothing.
ko_qv_err ko_qv_load_extensions(ko_qv_context* context);
ko_qv_err ko_qv_unload_extensions(ko_qv_context* context);
