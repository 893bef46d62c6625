#include "pipelines/still/ipu/extensions.h"

static constexpr char tag[] = "KO_QV_FW_INIT";

static void require_unit(const ko_qv_context* context) {
    require(context, "QV context not set");
    require(context->acceleration, "The host has no functions for the image-processing unit.");
}

ko_qv_err ko_qv_load_extensions(ko_qv_context* context) {
    const ko_qv_err status = guarded(tag, [&] {
        require_unit(context);
        require_ipu_programs(context);
        const std::scoped_lock lock(context->extensions_in_use);
        if (!context->extensions) context->extensions = new IpuExtensions(context);
    });
    return status == KO_QV_ERR_NOMEMORY ? KO_QV_ERR_GENERAL : status;
}

ko_qv_err ko_qv_unload_extensions(ko_qv_context* context) {
    return guarded(tag, [&] {
        require_unit(context);
        const std::scoped_lock lock(context->extensions_in_use);
        IpuExtensions* const loaded = extensions_of(*context);
        context->extensions = nullptr;
        release_whole([&] { delete loaded; });
    });
}
