// A line of a table: a zel operation and the formula that each of its pixels follows. The tests run it in
// every memory layout (every_level.h), the benchmarks on full-HD planes (bench/support/every_level.h).
#pragma once
#include <functional>

#include "core/view.h"
#include "zel/core/operation.h"

template <class Source, class Destination = Source> struct OneSourceCase {
    const char* name;
    std::function<OneSource<Source, Destination>> operation;
    std::function<Destination(Source)> formula;

    static constexpr int sources = 1;
    using S = Source;
    using D = Destination;
    ZelStatus run(const Plane<const S> (&src)[1], Plane<D> dst) const {
        return operation(src[0].data, src[0].stride, dst.data, dst.stride, dst.size());
    }
    D expect(const S (&samples)[1]) const { return formula(samples[0]); }
};

template <class Sample> struct TwoSourcesCase {
    const char* name;
    std::function<TwoSources<Sample>> operation;
    std::function<Sample(Sample, Sample)> formula;

    static constexpr int sources = 2;
    using S = Sample;
    using D = Sample;
    ZelStatus run(const Plane<const S> (&src)[2], Plane<D> dst) const {
        return operation(src[0].data, src[0].stride, src[1].data, src[1].stride, dst.data, dst.stride,
                         dst.size());
    }
    D expect(const S (&samples)[2]) const { return formula(samples[0], samples[1]); }
};

// An operation whose last arguments are given.
template <class Operation, class... Last> auto with(const Operation& operation, Last... last) {
    return [&operation, last...](auto... arguments) { return operation(arguments..., last...); };
}

// An operation with a constant between its source and its destination.
template <class Operation, class Constant, class... Last>
auto with_constant(const Operation& operation, Constant value, Last... last) {
    return [&operation, value, last...](auto src, int src_step, auto dst, int dst_step, ZelSize roi) {
        return operation(src, src_step, value, dst, dst_step, roi, last...);
    };
}

// A vector operation, as if it were one on images.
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
