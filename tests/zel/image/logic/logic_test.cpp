#include "tests/zel/image/logic/logic_cases.h"

#include "tests/support/every_level.h"

TEST_P(EveryLevel, ImageLogicFollowsTheFormula) {
    for (const auto& c : constants_8u) expect_formula(c);
    for (const auto& c : constants_16u) expect_formula(c);
    for (const auto& c : pairs_8u) expect_formula(c);
    for (const auto& c : pairs_16u) expect_formula(c);
}

TEST_P(EveryLevel, LeftShiftsLoseWhatLeavesTheSample) {
    for (uint32_t shift : {0u, 1u, 4u, 15u, 16u, 32u, UINT32_MAX})
        expect_formula_for_every_value(
            OneSourceCase<uint16_t>{"LShiftC_16u", with_constant(zelImgLShiftC_16u_c1, shift),
                                    [&](int a) { return shift > 15 ? 0 : a << shift; }});
}

// Every pair of samples, with each type of compositing
TEST_P(EveryLevel, ImagesCoverEachOtherAsTheirAlphasSay) {
    const auto times = [](int x, int alpha) { return x * alpha / 255; };
    const auto expected = [&](int type, int a, int alpha_a, int b, int alpha_b) {
        if (type < zelAlphaOverPremul) a = times(a, alpha_a), b = times(b, alpha_b);
        switch (type % 6) {
            case zelAlphaOver: return a + times(b, 255 - alpha_a);
            case zelAlphaIn: return times(a, alpha_b);
            case zelAlphaOut: return times(a, 255 - alpha_b);
            case zelAlphaAtop: return times(a, alpha_b) + times(b, 255 - alpha_a);
            case zelAlphaXor: return times(a, 255 - alpha_b) + times(b, 255 - alpha_a);
            default: return a + b;
        }
    };
    std::vector<uint8_t> a(1 << 16), b(1 << 16), found(1 << 16);
    for (int i = 0; i < 1 << 16; ++i) a[i] = i & 255, b[i] = i >> 8;
    const uint8_t alphas[][2] = {{0, 0},    {255, 255}, {0, 255},   {255, 0},   {128, 200}, {1, 254},
                                 {191, 64}, {100, 3},   {127, 128}, {254, 254}, {77, 255},  {33, 1}};
    for (const auto& [alpha_a, alpha_b] : alphas)
        for (int type = zelAlphaOver; type <= zelAlphaPlusPremul; ++type) {
            ASSERT_EQ(composite(alpha_a, alpha_b, ZelAlphaType(type))(a.data(), 0, b.data(), 0, found.data(),
                                                                      0, {1 << 16, 1}),
                      zelStsNoErr);
            for (int i = 0; i < 1 << 16; ++i)
                ASSERT_EQ(found[i], std::min(255, expected(type, a[i], alpha_a, b[i], alpha_b)))
                    << "type " << type << " of " << +a[i] << " and " << +b[i] << ", alphas " << +alpha_a
                    << " and " << +alpha_b;
        }
}

// Pixels of 1 to 16 bytes, the last channel of which may have to stay as it was
TEST_P(EveryLevel, LogicKnowsAllKindsOfPixels) {
    Noise random;
    for (int size : {1, 2, 4})
        for (const ZelPixel pixel : {ZelPixel{1}, ZelPixel{3}, ZelPixel{4}, ZelPixel{4, 3}}) {
            const int pixel_bytes = size * pixel.channels, pixels = 101, count = pixels * pixel_bytes;
            std::vector<uint8_t> a(count), b(count), before(count);
            for (auto* bytes : {&a, &b, &before})
                for (uint8_t& byte : *bytes) byte = random.sample<uint8_t>();
            for (const ZelLogic logic : {zelLogicAnd, zelLogicOr, zelLogicXor}) {
                std::vector<uint8_t> constant(before), both(before);
                ASSERT_EQ(zelImgLogicC(logic, size, pixel, a.data(), count, b.data(), constant.data(), count,
                                       {pixels, 1}),
                          zelStsNoErr);
                ASSERT_EQ(zelImgLogic(logic, size, pixel, a.data(), count, b.data(), count, both.data(),
                                      count, {pixels, 1}),
                          zelStsNoErr);
                const auto combined = [&](int x, int y) {
                    return logic == zelLogicAnd ? x & y : logic == zelLogicOr ? x | y : x ^ y;
                };
                for (int i = 0; i < count; ++i) {
                    const bool written = i % pixel_bytes < size * pixel.written;
                    ASSERT_EQ(constant[i], written ? combined(a[i], b[i % pixel_bytes]) : before[i]) << i;
                    ASSERT_EQ(both[i], written ? combined(a[i], b[i]) : before[i]) << i;
                }
            }
        }
}

TEST_P(EveryLevel, ImageLogicRefusesInOrder) {
    uint8_t p[8] = {7};
    uint16_t q[4] = {7};
    const auto and_c = [&](uint8_t* src, int step, ZelSize roi) {
        return zelImgAndC_8u_c1(src, 8, 0, p, step, roi);
    };
    EXPECT_EQ(and_c(nullptr, 0, {1, 1}), zelStsNullPtrErr);
    EXPECT_EQ(and_c(p, 0, {0, 1}), zelStsStepErr);
    EXPECT_EQ(and_c(p, 1, {1, 0}), zelStsSizeErr);
    EXPECT_EQ(zelImgAnd_8u_c1(p, 8, p, -8, p, 8, {0, 1}), zelStsStepErr);
    EXPECT_EQ(zelImgLShiftC_16u_c1(q, 0, 16, q, 8, {0, 1}), zelStsStepErr);
    EXPECT_EQ(zelImgLShiftC_16u_c1(nullptr, 0, 16, q, 8, {1, 1}), zelStsNullPtrErr);
    EXPECT_EQ(zelImgMaxEvery_8u_c1_i(p, 0, p, 8, {0, 1}), zelStsSizeErr);
    EXPECT_EQ(zelImgMinEvery_8u_c1_i(p, 8, p, 0, {1, 1}), zelStsStepErr);
    const auto comp = [&](const uint8_t* b, ZelSize roi, int type) {
        return zelImgAlphaCompC_8u_c1(p, 0, 0, b, 0, 0, p, 0, roi, ZelAlphaType(type));
    };
    EXPECT_EQ(comp(nullptr, {0, 1}, zelAlphaIn), zelStsNullPtrErr);
    EXPECT_EQ(comp(p, {1, 0}, 12), zelStsSizeErr);
    EXPECT_EQ(comp(p, {1, 1}, 12), zelStsAlphaTypeErr);
    EXPECT_EQ(comp(p, {1, 1}, -1), zelStsAlphaTypeErr);
    EXPECT_EQ(p[0], 7);
    EXPECT_EQ(q[0], 7);
}
