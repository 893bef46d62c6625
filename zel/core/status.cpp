#include "zel/core/status.h"

static constexpr struct {
    ZelStatus status;
    const char* text;
} zelStatusTable[] = {
// clang-format off
#define ZEL_STATUS(code, name, text) {name, #name ": " text},
#define ZEL_STATUS_BARE(code, name, text) {name, text},
#include "zel/core/status_list.h"
    // clang-format on
};

const char* zelGetStatusString(ZelStatus status) {
    for (const auto& row : zelStatusTable)
        if (row.status == status) return row.text;
    return zelGetStatusString(zelStsUnknownStatusCodeErr);
}
