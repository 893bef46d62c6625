#include "tests/support/every_level.h"
#include "tests/zel/copy_cases.h"

TEST_P(EveryLevel, CopiesAreTheSource) {
    for (const auto& c : copy_cases) expect_formula(c);
}

TEST_P(EveryLevel, FillWritesItsVectorAlone) {
    for (int len = 1; len <= 130; ++len) {
        std::vector<float> filled(len + 2, 1), expected(len + 2, 2.5f);
        expected.front() = expected.back() = 1;
        ASSERT_EQ(zelVecSet_32f(2.5f, &filled[1], len), zelStsNoErr);
        ASSERT_EQ(filled, expected);
    }
    EXPECT_EQ(zelVecSet_32f(1, nullptr, 0), zelStsNullPtrErr);
}
