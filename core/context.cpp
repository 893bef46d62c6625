#include "core/context.h"

#include <new>

#include "core/configuration.h"
#include "zel/core/cpu.h"

// Hosts scale frames without a context, too.
[[maybe_unused]] static const ZelStatus at_start = zelInit();

void ko_qv_init(ko_qv_context** context, ko_qv_acceleration_api* acceleration, ko_qv_env* env,
                ko_qv_memory_callbacks* memory) {
    constexpr char tag[] = "KO_QV_INIT";
    if (context) *context = nullptr;
    bool has_made_logger = false;
    try {
        const Configuration configuration = ko_qv_read_config(env);
        has_made_logger = ko_qv_log_init(configuration.log);
        if (context)
            *context = new ko_qv_context{acceleration, memory, configuration.ocl_kernel_profile};
        else
            LOG_ERROR(tag, "NULL pointer passed as argument.");
    } catch (const std::bad_alloc&) {
        LOG_ERROR(tag, "Failed to allocate QV context.");
    }
    if (!context || !*context) {
        LOG_ERROR("KO_QV_LOGGER", "Failed to initialize QV context.");
        if (has_made_logger) ko_qv_log_deinit();   // `env` is the host's again
        return;
    }
    if (const ZelStatus status = zelInit(); status < 0)
        LOG_ERROR(tag, "ZEL call failure %s", zelGetStatusString(status));
}

void ko_qv_uninit(ko_qv_context* context) {
    delete context;   // which may have something to log
    clear_switches();
    ko_qv_log_deinit();
}
