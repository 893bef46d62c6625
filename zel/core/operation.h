// Operations that gain from vectors are built six times, for processors of seven levels (two share one). The
// level found at start-up chooses among the builds. All others are plain functions.
#pragma once
#include "zel/core/cpu.h"
#include "zel/core/types.h"

template <class Signature> struct ZelOperation;

// Called like the function that it stands for.
template <class Result, class... Arguments> struct ZelOperation<Result(Arguments...)> {
    Result (*at_level[7])(Arguments...);

    [[gnu::always_inline]] Result operator()(Arguments... arguments) const {
        return at_level[zelDispatchLevel](arguments...);
    }
};

// Declares an operation. Its source defines a function of the same name and of the type `...`, and is built
// once for each level, each time with another name for ZEL_LEVEL, the namespace that it stands in.
// clang-format off
#define ZEL_OPERATION(name, ...)                              \
    namespace zel::portable { ZelBuild<__VA_ARGS__> name; }   \
    namespace zel::sse2 { ZelBuild<__VA_ARGS__> name; }       \
    namespace zel::ssse3 { ZelBuild<__VA_ARGS__> name; }      \
    namespace zel::sse41 { ZelBuild<__VA_ARGS__> name; }      \
    namespace zel::avx { ZelBuild<__VA_ARGS__> name; }        \
    namespace zel::avx2 { ZelBuild<__VA_ARGS__> name; }       \
    inline constexpr ZelOperation<__VA_ARGS__> name{          \
        {zel::portable::name, zel::sse2::name, zel::ssse3::name, zel::ssse3::name, \
         zel::sse41::name, zel::avx::name, zel::avx2::name}}
// clang-format on
template <class Signature> using ZelBuild = Signature;

// How results between two integers are rounded. Every other value rounds like zelRoundHalfAway.
enum ZelRoundMode : int32_t { zelRoundZero, zelRoundNearestEven, zelRoundHalfAway };

enum ZelHint : int32_t { zelHintNone, zelHintFast, zelHintAccurate };

enum ZelInterpolation : int32_t {
    zelInterNearest = 1,
    zelInterLinear = 2,
    zelInterCubic = 4,
    zelInterCubicBC = 6,
    zelInterSuper = 8,   // the mean of the covered area, to make pictures smaller
    zelInterLanczos = 16,
    zelInterSmoothEdge = INT32_MIN   // added to one of the others
};

// What a filter takes for samples beyond its source. The sides named are read as they lie in memory.
enum ZelBorderType : int32_t {
    zelBorderConstant = 0,
    zelBorderReplicate = 1,
    zelBorderInMemory = 6,   // all sides
    zelBorderInMemoryTop = 0x10,
    zelBorderInMemoryBottom = 0x20,
    zelBorderInMemoryLeft = 0x40,
    zelBorderInMemoryRight = 0x80
};

// For operations on pixels of any kind. Channels beyond `written` stay as they were.
struct ZelPixel {
    int channels = 1, written = channels;
};

// Signatures that many operations share. Steps are the distances of rows in bytes.
template <class Source, class Destination = Source>
using OneSource = ZelStatus(const Source* src, int src_step, Destination* dst, int dst_step, ZelSize roi);
template <class Sample> using TwoSources = ZelStatus(const Sample* src1, int src1_step, const Sample* src2,
                                                     int src2_step, Sample* dst, int dst_step, ZelSize roi);
template <class Sample> using TwoSourcesScaled = ZelStatus(const Sample* src1, int src1_step,
                                                           const Sample* src2, int src2_step, Sample* dst,
                                                           int dst_step, ZelSize roi, int scale);
template <class Sample> using OneSourceScaled = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                          int dst_step, ZelSize roi, int scale);
template <class Sample> using WithConstant = ZelStatus(const Sample* src, int src_step, Sample value,
                                                       Sample* dst, int dst_step, ZelSize roi);
template <class Sample, class Constant = Sample>
using WithConstantScaled = ZelStatus(const Sample* src, int src_step, Constant value, Sample* dst,
                                     int dst_step, ZelSize roi, int scale);
