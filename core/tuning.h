// The host's tuning data: numbered records in a QVF container.
#pragma once
#include <cstdint>
#include <span>

#include "include/ko_qv.h"

enum : uint16_t { ull_tuning_record = 707, hdr_tuning_record = 708 };

// The data of the first record with this number, inside the host's container; empty if there is none.
std::span<const uint8_t> ko_qv_parse_qvf_record(const ko_qv_binary_data* container, uint16_t record);

// Numbers in a record have 16 bits, or 8.
inline int word_at(std::span<const uint8_t> record, int offset) {
    return record[offset] | record[offset + 1] << 8;
}
