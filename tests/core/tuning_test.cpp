#include "core/tuning.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/configuration.h"
#include "scenes/qvf.h"
#include "scenes/system_folder.h"

namespace {
using Bytes = std::vector<uint8_t>;

TEST(Tuning, FirstRecordWithTheNumberIsFound) {
    const Bytes container = qvf({{1, {9}}, {707, {1, 2, 3}}, {707, {4}}});
    const ko_qv_binary_data data{container.data(), uint32_t(container.size())};
    const auto record = ko_qv_parse_qvf_record(&data, 707);
    EXPECT_EQ(Bytes(record.begin(), record.end()), (Bytes{1, 2, 3}));
    EXPECT_TRUE(ko_qv_parse_qvf_record(&data, 708).empty());
}

TEST(Tuning, WhatIsNoContainerHasNoRecords) {
    const Bytes good = qvf({{707, {1, 2, 3}}});
    constexpr size_t tag = 0, size = 4, record_size = 24;
    const struct {
        const char* name;
        size_t offset;   // of the byte that is changed
        int value;
        size_t length;   // of the container
    } cases[] = {
        {"cut in its header", tag, 'Q', 23},
        {"another tag", tag, 'H', good.size()},
        {"another size", size, int(good.size() + 1), good.size()},
        {"a record of size 0", record_size, 0, good.size()},
        {"a record that leads outside", record_size, 200, good.size()},
    };
    for (const auto& c : cases) {
        const std::unique_ptr<uint8_t[]> bytes(
            new uint8_t[c.length]);   // nothing behind the container may be read
        std::copy_n(good.begin(), c.length, bytes.get());
        bytes[c.offset] = c.value;
        const ko_qv_binary_data data{bytes.get(), uint32_t(c.length)};
        EXPECT_TRUE(ko_qv_parse_qvf_record(&data, 707).empty()) << c.name;
    }
    EXPECT_TRUE(ko_qv_parse_qvf_record(nullptr, 707).empty());
}

TEST(Tuning, ChecksumsAreComparedWhenDebugging) {
    static std::string log;
    const SystemFolder folder("log_level=4\n");
    const ko_qv_env host{[](const char* line, void*) { log += line; }, nullptr, nullptr};
    ko_qv_log_init(ko_qv_read_config(&host).log);
    for (const uint8_t last : {0, 0x7F}) {   // the sum of all words has 31 bits, or 32
        Bytes container = qvf({{707, {1, 0, 0, last}}});
        for (const bool is_whole : {true, false}) {
            log = "";
            const ko_qv_binary_data data{container.data(), uint32_t(container.size())};
            EXPECT_FALSE(ko_qv_parse_qvf_record(&data, 707).empty());
            EXPECT_EQ(log.find("Checksums don't match") == log.npos, is_whole) << int(last) << log;
            container.back() ^= 2;
        }
    }
    ko_qv_log_deinit();
}
}
