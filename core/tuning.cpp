#include "core/tuning.h"

namespace {
constexpr char tag[] = "QVF_parser";
constexpr size_t header_size = 24, record_header_size = 8;

constexpr uint32_t four_characters(const char (&text)[5]) {
    return text[0] | text[1] << 8 | text[2] << 16 | uint32_t(text[3]) << 24;
}
constexpr uint32_t qvff = four_characters("QVFF"), fojb = four_characters("FOJB");

// Little-endian, as the machines that run this
uint32_t word(std::span<const uint8_t> bytes, size_t offset) {
    uint32_t value;
    memcpy(&value, &bytes[offset], sizeof value);
    return value;
}

bool validate_binary_data(const ko_qv_binary_data* container) {
    if (!container || !container->data) {
        LOG_ERROR(tag, "Binary data is null pointer.");
        return false;
    }
    if (container->size < header_size) {
        LOG_ERROR(tag, "Invalid binary data. It is shorter than its header (%u).", container->size);
        return false;
    }
    const std::span bytes(static_cast<const uint8_t*>(container->data), container->size);
    const uint32_t kind = word(bytes, 0), size = word(bytes, 4), stated_sum = word(bytes, 20);
    if (kind != qvff && kind != fojb) {
        LOG_ERROR(tag, "Invalid binary data. Required tag is %u (FOJB) or %u (QVFF), actual is %u.", fojb,
                  qvff, kind);
        LOG_INFO(tag, "Tags: QVFF (%u) FOJB (%u) HALB (%u) DRVB (%u)", qvff, fojb, four_characters("HALB"),
                 four_characters("DRVB"));
        return false;
    }
    if (size != container->size) {
        LOG_ERROR(tag, "Invalid binary data. Advertised size in header (%u) differs from actual size (%u).",
                  size, container->size);
        return false;
    }
    if (ko_qv_log_get_level() >= LogLevel::debug) {
        uint32_t sum = 0;
        for (size_t offset = 0; offset + 4 <= size; offset += 4) sum += word(bytes, offset);
        if (sum >> 1 != stated_sum)
            LOG_WARNING(tag, "Checksums don't match (calculated %u, header %u).", sum >> 1, stated_sum);
    }
    return true;
}

std::span<const uint8_t> find_record(std::span<const uint8_t> bytes, uint16_t wanted) {
    for (size_t offset = header_size; bytes.size() - offset >= record_header_size;) {
        const uint32_t size = word(bytes, offset), kind = word(bytes, offset + 4);
        const uint16_t id = kind >> 16;
        LOG_TRACE(tag, "Record %u: size %u, format id %u.", id, size, kind & 0xFF);
        if (size < record_header_size || size > bytes.size() - offset) {
            LOG_ERROR(tag, "Record (%u) does not fit into the QVF data.", id);
            return {};
        }
        if (id == wanted) return bytes.subspan(offset + record_header_size, size - record_header_size);
        offset += size;
    }
    return {};
}
}

std::span<const uint8_t> ko_qv_parse_qvf_record(const ko_qv_binary_data* container, uint16_t record) {
    if (!validate_binary_data(container)) return {};
    const auto data = find_record({static_cast<const uint8_t*>(container->data), container->size}, record);
    if (data.empty()) LOG_ERROR(tag, "Record (%u) not found in QVF data.", record);
    return data;
}
