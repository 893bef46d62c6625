// Walks through the rows of an operation's images. A row function takes pointers, the number of samples and
// its constants by value: what it reads through a reference, a store may change, and the loop stays scalar.
// In sources that are built for every level only.
#pragma once
#include "zel/core/level.h"
#include "zel/core/types.h"

namespace zel::ZEL_LEVEL {

// An image as an operation was given it: at any address, with any distance between rows, also 0 or below.
template <class Sample> struct Rows {
    Sample* data;
    int64_t step;   // in bytes

    Sample* row(int64_t y) const { return byte_offset(data, y * step); }
};

template <class T> struct Same { using Type = T; };
template <class T> using Given =
    typename Same<T>::Type;   // keeps compilers from deducing T: the row function tells it

inline ZelStatus check(bool pointers, ZelSize roi) {
    if (!pointers) return zelStsNullPtrErr;
    return roi.width < 1 || roi.height < 1 ? zelStsSizeErr : zelStsNoErr;
}

// For operations that take rows from top to bottom only.
inline ZelStatus check(bool pointers, ZelSize roi, int src_step, int dst_step) {
    if (const ZelStatus wrong = check(pointers, roi)) return wrong;
    return src_step < 1 || dst_step < 1 ? zelStsStepErr : zelStsNoErr;
}

// For operations that refuse rows that overlap or hold a part of a sample.
template <class Sample, class... Steps>
ZelStatus check_whole_rows(bool pointers, ZelSize roi, Steps... steps) {
    constexpr int64_t size = sizeof(Sample);
    if (const ZelStatus wrong = check(pointers, roi)) return wrong;
    if ((... || (steps < size * roi.width))) return zelStsStepErr;
    return (... || (steps % size != 0)) ? zelStsNotEvenStepErr : zelStsNoErr;
}

template <class D, class... Constants> ZelStatus for_each_row(void (*row)(D*, int64_t, Constants...),
                                                              Rows<D> dst, ZelSize roi,
                                                              Given<Constants>... constants) {
    if (const ZelStatus wrong = check(dst.data, roi)) return wrong;
    for (int64_t y = 0; y < roi.height; ++y) row(dst.row(y), roi.width, constants...);
    return zelStsNoErr;
}

template <class S, class D, class... Constants>
ZelStatus for_each_row(void (*row)(const S*, D*, int64_t, Constants...), Rows<const S> src, Rows<D> dst,
                       ZelSize roi, Given<Constants>... constants) {
    if (const ZelStatus wrong = check(src.data && dst.data, roi)) return wrong;
    for (int64_t y = 0; y < roi.height; ++y) row(src.row(y), dst.row(y), roi.width, constants...);
    return zelStsNoErr;
}

template <class A, class B, class D, class... Constants>
ZelStatus for_each_row(void (*row)(const A*, const B*, D*, int64_t, Constants...), Rows<const A> a,
                       Rows<const B> b, Rows<D> dst, ZelSize roi, Given<Constants>... constants) {
    if (const ZelStatus wrong = check(a.data && b.data && dst.data, roi)) return wrong;
    for (int64_t y = 0; y < roi.height; ++y) row(a.row(y), b.row(y), dst.row(y), roi.width, constants...);
    return zelStsNoErr;
}
}
