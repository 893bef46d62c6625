#include "core/error.h"

#include "core/log.h"

ko_qv_err report_exception(const char* tag, const char* function) {
    try {
        throw;
    } catch (const Error& error) {
        ko_qv_log(LogLevel::error, tag, function, error.line(), "%s", error.what());
        return error.status();
    } catch (const std::bad_alloc&) {
        ko_qv_log(LogLevel::error, tag, function, 0, "Memory allocation failed.");
        return KO_QV_ERR_NOMEMORY;
    } catch (const std::exception& error) {
        ko_qv_log(LogLevel::error, tag, function, 0, "%s", error.what());
        return KO_QV_ERR_GENERAL;
    }
}
