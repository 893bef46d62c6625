// The host's tuning data: numbered records in a QVF container.
#pragma once
#include <cstdint>
#include <cstring>
#include <span>

#include "core/log.h"

enum : uint16_t { ull_tuning_record = 707, hdr_tuning_record = 708 };

// The data of the first record with this number, inside the host's container; empty if there is none.
std::span<const uint8_t> ko_qv_parse_qvf_record(const ko_qv_binary_data* container, uint16_t record);

// Fills a struct that lists the fields as they are stored: little-endian, back to back. Without a record, or
// with one that is too short, it keeps its defaults.
template <class Tuning>
void read_tuning(const ko_qv_binary_data* container, uint16_t record, Tuning& tuning) {
    const std::span<const uint8_t> data = ko_qv_parse_qvf_record(container, record);
    if (data.size() >= sizeof tuning)
        memcpy(&tuning, data.data(), sizeof tuning);
    else if (!data.empty())
        LOG_ERROR("QVF_parser", "Record (%u) is cut off, defaults are used.", record);
}
