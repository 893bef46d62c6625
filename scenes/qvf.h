// Tuning containers as a host hands them over.
#pragma once
#include <cstdint>
#include <cstring>
#include <vector>

struct QvfRecord {
    uint16_t id;
    std::vector<uint8_t> data;
};

inline std::vector<uint8_t> qvf(const std::vector<QvfRecord>& records) {
    std::vector<uint8_t> bytes(24);
    const auto put = [&](size_t offset, uint32_t word) { memcpy(&bytes[offset], &word, 4); };
    for (const QvfRecord& record : records) {
        const size_t start = bytes.size();
        bytes.resize(start + 8);
        put(start, 8 + uint32_t(record.data.size()));
        put(start + 4, uint32_t(record.id) << 16);
        bytes.insert(bytes.end(), record.data.begin(), record.data.end());
    }
    memcpy(bytes.data(), "QVFF", 4);
    put(4, uint32_t(bytes.size()));
    uint32_t sum = 0, word;
    for (size_t offset = 0; offset + 4 <= bytes.size(); offset += 4)
        sum += (memcpy(&word, &bytes[offset], 4), word);
    // Readers compare the checksum with half the sum of all words, itself included. The two are equal only if
    // the other words add up to less than 2^31. The one at 8, which readers ignore, makes sure of that.
    constexpr uint32_t highest_bit = 1u << 31;
    put(8, sum & highest_bit);
    put(20, sum & ~highest_bit);
    return bytes;
}

// A container with this tuning alone
template <class Tuning> std::vector<uint8_t> qvf(uint16_t record, const Tuning& tuning) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&tuning);
    return qvf({{record, {bytes, bytes + sizeof tuning}}});
}
