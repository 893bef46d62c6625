#pragma once
#include "tests/support/pixel_case.h"
#include "zel/image/copy_convert/operations.h"
#include "zel/vector/operations.h"

// A vector operation, row by row.
template <class Source, class Destination = Source, class Operation>
auto rows_of(const Operation& operation) {
    return [&operation](const Source* src, int src_step, Destination* dst, int dst_step, ZelSize roi) {
        ZelStatus status = zelStsNoErr;
        for (int y = 0; y < roi.height && status >= 0; ++y)
            status = operation(zel::byte_offset(src, int64_t{y} * src_step),
                               zel::byte_offset(dst, int64_t{y} * dst_step), roi.width);
        return status;
    };
}

inline const OneSourceCase<uint8_t> copy_cases[] = {
    {"VecCopy_8u", rows_of<uint8_t>(zelVecCopy_8u), [](uint8_t a) { return a; }},
    {"Copy_8u", zelImgCopy_8u_c1, [](uint8_t a) { return a; }},
};
