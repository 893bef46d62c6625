// From linear light (0 to 1023) to 8-bit codes, and back.
#pragma once
#include <array>
#include <cstdint>
#include <span>

struct GammaCurves {
    std::array<uint8_t, 1024> codes;
    std::array<uint16_t, 256> linear;

    GammaCurves();   // BT.709
    // The host's codes; the last linear value of each code is its inverse. Needs 1024 entries.
    explicit GammaCurves(std::span<const uint16_t> table);
};
