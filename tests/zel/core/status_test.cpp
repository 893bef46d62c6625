#include "zel/core/status.h"

#include <gtest/gtest.h>

TEST(Status, EveryCodeHasAText) {
    const struct {
        int code;
        const char* text;
    } cases[] = {
        {0, "zelStsNoErr: No errors."},
        {-8, "zelStsNullPtrErr: Null pointer error."},
        {20, "zelStsNonTavixCpu: The target CPU is not Genuine Tavix."},
        {-9700, "Error at loading of %s library"},
        {-165, "zelStsUnknownStatusCodeErr: Unknown status code."},
        {12345, "zelStsUnknownStatusCodeErr: Unknown status code."},
    };
    for (const auto& c : cases) EXPECT_STREQ(zelGetStatusString(ZelStatus(c.code)), c.text);
}
