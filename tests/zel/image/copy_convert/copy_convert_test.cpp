#include <cmath>

#include "tests/support/every_level.h"
#include "tests/zel/image/copy_convert/copy_convert_cases.h"
#include "zel/core/mxcsr.h"

TEST_P(EveryLevel, CopiesAndConversionsFollowTheFormula) {
    const auto check = [](const auto&... tables) {
        const auto check_table = [](const auto& cases) {
            for (const auto& c : cases) expect_formula(c);
        };
        (check_table(tables), ...);
    };
    check(copies_8u, copies_16u, copies_32s, copies_32f, from_8u_to_16u, from_8u_to_16s, from_8s_to_16s,
          from_16u_to_8u, from_16s_to_8u, from_16u_to_32s, from_16s_to_32s, from_16u_to_32f, from_16s_to_32f,
          from_32s_to_16s, from_32s_to_16u, from_32f_to_16s, from_32s_to_64f, from_64f_to_32s,
          from_32f_to_32s);
    const auto check_every_value = [](const auto&... tables) {
        const auto check_table = [](const auto& cases) {
            for (const auto& c : cases) expect_formula_for_every_value(c);
        };
        (check_table(tables), ...);
    };
    check_every_value(from_8u_to_16u, from_8u_to_16s, from_8s_to_16s, from_16u_to_8u, from_16s_to_8u,
                      from_16u_to_32s, from_16s_to_32s, from_16u_to_32f, from_16s_to_32f);
}

TEST_P(EveryLevel, ScaledConversionsRoundAsAskedWhateverTheCallerHasSet) {
    const double values[] = {0,          0.5,        1.5,           2.5,      -0.5,      -1.5,
                             0.49999997, 32766.5,    32767.5,       -32768.5, 65535.5,   1e9,
                             -1e9,       2147483647, -2147483648.0, INFINITY, -INFINITY, NAN};
    const uint32_t before = zelSetMxcsrMasked(zelMxcsrTowardZero, zelMxcsrRounding), callers = zelGetMxcsr();
    for (double value : values)
        for (int scale = -40; scale <= 40; ++scale)
            for (int mode : {0, 1, 2}) {
                const float source = static_cast<float>(value);
                const int whole = saturate<int>(std::isnan(value) ? 0 : value);
                const std::vector<float> floats(17, source);   // vectors, and one more
                std::vector<int16_t> from_floats(17);
                int16_t signed_16;
                uint16_t unsigned_16;
                zelImgConvert_32f16s_c1_sfs(floats.data(), 4, from_floats.data(), 2, {17, 1},
                                            ZelRoundMode(mode), scale);
                zelImgConvert_32s16s_c1_sfs(&whole, 4, &signed_16, 2, {1, 1}, ZelRoundMode(mode), scale);
                zelImgConvert_32s16u_c1_sfs(&whole, 4, &unsigned_16, 2, {1, 1}, ZelRoundMode(mode), scale);
                ASSERT_EQ(zelGetMxcsr() & zelMxcsrRounding, callers & zelMxcsrRounding);
                zelSetMxcsr(before);
                const auto rounded = [&](double exact) {
                    exact = std::ldexp(exact, -scale);
                    return mode == 0   ? std::trunc(exact)
                           : mode == 1 ? std::nearbyint(exact)
                                       : std::round(exact);
                };
                EXPECT_EQ(from_floats, std::vector<int16_t>(
                                           17, std::isnan(value) ? 0 : saturate<int16_t>(rounded(source))))
                    << value << " scale " << scale << " mode " << mode;
                EXPECT_EQ(signed_16, saturate<int16_t>(rounded(whole)))
                    << whole << " scale " << scale << " mode " << mode;
                EXPECT_EQ(unsigned_16, saturate<uint16_t>(rounded(whole)))
                    << whole << " scale " << scale << " mode " << mode;
                zelSetMxcsr(callers);
            }
    zelSetMxcsr(before);
}

// A 3x2 picture inside one of 7x6, in memory of exactly that size.
template <class Sample>
static void expect_borders(CopyWithBorder<Sample> replicate, ConstBorder<Sample> surround) {
    const Sample picture[6] = {1, 2, 3, 4, 5, 6};
    const auto at = [&](int x, int y) { return picture[std::clamp(y, 0, 1) * 3 + std::clamp(x, 0, 2)]; };
    constexpr int bytes = sizeof(Sample);
    std::vector<Sample> replicated(42), constant(42), in_place(42);
    ASSERT_EQ(replicate(picture, 3 * bytes, {3, 2}, replicated.data(), 7 * bytes, {7, 6}, 3, 2), 0);
    ASSERT_EQ(surround(picture, 3 * bytes, {3, 2}, constant.data(), 7 * bytes, {7, 6}, 3, 2, 9), 0);
    Sample* const inside = &in_place[3 * 7 + 2];
    for (int i = 0; i < 6; ++i) inside[i / 3 * 7 + i % 3] = picture[i];
    ASSERT_EQ(replicate(inside, -1, {3, 2}, inside, 7 * bytes, {7, 6}, 3, 2), 0);
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 7; ++x) {
            const bool in_picture = x >= 2 && x < 5 && y >= 3 && y < 5;
            EXPECT_EQ(replicated[y * 7 + x], at(x - 2, y - 3));
            EXPECT_EQ(in_place[y * 7 + x], at(x - 2, y - 3));
            EXPECT_EQ(constant[y * 7 + x], in_picture ? at(x - 2, y - 3) : 9);
        }
    EXPECT_EQ(replicate(picture, 0, {3, 2}, replicated.data(), 14, {4, 6}, 3, 2), zelStsStepErr);
    EXPECT_EQ(replicate(picture, 6, {3, 2}, replicated.data(), 14, {4, 6}, 3, 2), zelStsSizeErr);
    EXPECT_EQ(surround(picture, 6, {3, 2}, constant.data(), 14, {7, 6}, 3, INT32_MAX, 0), zelStsSizeErr);
}

TEST_P(EveryLevel, BordersSurroundThePicture) {
    expect_borders<uint8_t>(zelImgCopyReplicateBorder_8u_c1, zelImgCopyConstBorder_8u_c1);
    expect_borders<uint16_t>(zelImgCopyReplicateBorder_16u_c1, zelImgCopyConstBorder_16u_c1);
    expect_borders<int16_t>(zelImgCopyReplicateBorder_16s_c1, zelImgCopyConstBorder_16s_c1);
}

TEST_P(EveryLevel, PlanesAndPackedPicturesHoldTheSamePixels) {
    for (int width = 2; width < 140; ++width) {
        const ZelSize size{width, 5};
        const int even = width / 2 * 2;
        const Image<uint8_t> luma = noise<uint8_t>(size, 1), chroma = noise<uint8_t>(size, 2);
        std::vector<uint8_t> packed(2 * even * 4), luma_again(even * 4), chroma_again(even * 2);
        ASSERT_EQ(zelImgYuv420ToYuv422_8u_p2c2(luma->data, luma->stride, chroma->data, chroma->stride,
                                               packed.data(), 2 * even, size),
                  0);
        ASSERT_EQ(zelImgYuv422ToYuv420_8u_c2p2(packed.data(), 2 * even, luma_again.data(), even,
                                               chroma_again.data(), even, size),
                  0);
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < even; ++x) {
                ASSERT_EQ(packed[(y * even + x) * 2], luma->row(y)[x]);
                ASSERT_EQ(packed[(y * even + x) * 2 + 1], chroma->row(y / 2)[x]);
                ASSERT_EQ(luma_again[y * even + x], luma->row(y)[x]);
                ASSERT_EQ(chroma_again[y / 2 * even + x], chroma->row(y / 2)[x]);
            }
        const uint8_t* const planes[] = {luma->row(0), luma->row(1), chroma->row(0)};
        std::vector<uint8_t> pixels(3 * width);
        ASSERT_EQ(zelImgCopy_8u_p3c3(planes, 1, pixels.data(), 1, {width, 1}), 0);
        for (int i = 0; i < 3 * width; ++i) ASSERT_EQ(pixels[i], planes[i % 3][i / 3]);
        const Image<uint16_t> wide = noise<uint16_t>({3 * width, 1});
        ASSERT_EQ(zelImgConvert_16u8u_c3(wide->data, 1, pixels.data(), 1, {width, 1}), 0);
        for (int i = 0; i < 3 * width; ++i) ASSERT_EQ(pixels[i], std::min<int>(wide->data[i], 255));
        const uint16_t* const wide_planes[] = {wide->data, wide->data + width, wide->data + 2 * width};
        std::vector<uint16_t> wide_pixels(3 * width);
        ASSERT_EQ(zelImgCopy_16u_p3c3(wide_planes, 1, wide_pixels.data(), 1, {width, 1}), 0);
        for (int i = 0; i < 3 * width; ++i) ASSERT_EQ(wide_pixels[i], wide_planes[i % 3][i / 3]);
    }
}

TEST_P(EveryLevel, FillsWriteTheirRegionAlone) {
    const auto check_image = []<class Sample>(const ZelOperation<Fill<Sample>>& fill, Sample value) {
        for (int width = 1; width < 140; ++width) {
            std::vector<Sample> filled(2 * (width + 1), 1), expected(filled);
            for (int i = 0; i < width; ++i) expected[i] = expected[width + 1 + i] = value;
            ASSERT_EQ(fill(value, filled.data(), (width + 1) * sizeof(Sample), {width, 2}), 0);
            ASSERT_EQ(filled, expected);
        }
    };
    check_image(zelImgSet_8u_c1, uint8_t{200});
    check_image(zelImgSet_16u_c1, uint16_t{60000});
    check_image(zelImgSet_16s_c1, int16_t{-777});
    check_image(zelImgSet_32f_c1, 2.5f);
    const auto check_vector = []<class Sample>(const ZelOperation<FillVector<Sample>>& fill, Sample value) {
        for (int width = 1; width < 140; ++width) {
            std::vector<Sample> filled(width + 1, 1), expected(width, value);
            expected.push_back(1);
            ASSERT_EQ(fill(value, filled.data(), width), 0);
            ASSERT_EQ(filled, expected);
        }
    };
    check_vector(zelVecSet_8u, uint8_t{200});
    check_vector(zelVecSet_32f, 2.5f);
    check_vector(zelVecSet_64f, 0.1);
    EXPECT_EQ(zelVecSet_32f(1, nullptr, 0), zelStsNullPtrErr);
    uint8_t byte;
    EXPECT_EQ(zelImgSet_8u_c1(1, &byte, 1, {0, 1}), zelStsSizeErr);
}
