#pragma once
#include <array>

#include "engines/enhance/sce_settings.h"

// The settings of the enhancement (SCE) in the whole numbers that the camera's image-processing unit takes
struct SceNumbers {
    explicit SceNumbers(const ko_qv_sce_settings& settings);
    SceNumbers() = default;   // to be filled from tables

    // How much of a sample's difference from the mean around it stays, in 4096ths: for each level that the
    // samples deviate g0 + (g1 - g0) * mean, but at least thr0 and at most thr1
    struct Edges {
        int32_t g0, g1, thr0, thr1;
    } local, global, chroma;
    int32_t highlights_thr;
    int32_t de_thr_high, de_max_gain, de_slope;   // in 2048ths
    int32_t chroma_sat, chroma_rest;              // in 1024ths
    std::array<uint16_t, 256> tone, tone_gain;    // new levels, and the gain of detail there in 1024ths
    std::array<uint16_t, 256> reciprocal;         // 8192 / i, and from 128 on 32 times as much
};
