#include <string.h>

#include "zel/core/memory.h"
#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/filter/operations.h"

namespace zel::ZEL_LEVEL {

// How a sum becomes a mean, in single precision unless it says so
struct HalfAwayInDouble {
    f32 share;   // 1 / area

    template <class Sum> int operator()(Sum sum) const { return HalfAway()(static_cast<f64>(sum) * share); }
};
struct HalfAwayFromZero {
    f32 share;

    template <class Sum> int operator()(Sum sum) const {
        const f32 mean = static_cast<f32>(sum) * share;
        return static_cast<int>(mean + __builtin_copysignf(0.5f, mean));
    }
    Vec<s32> operator()(Vec<s32> sum) const {
        const Vec<f32> mean = to_float(sum) * share, half(0.5f);
        return truncated(mean + select(mean < 0, 0 - half, half));
    }
};
struct HalfToEven {
    f32 share;

    template <class Sum> int operator()(Sum sum) const {
        return NearestEven()(static_cast<f32>(sum) * share);
    }
    Vec<s32> operator()(Vec<s32> sum) const { return rounded(to_float(sum) * share); }
};

// What the filter reads, in the coordinates of all windows together
template <class Sample> struct Readable {
    Rows<const Sample> rows;
    s64 left, top, width, height;
    const Sample* constant;   // a row of the border's value; null: the nearest sample counts

    const Sample* row(s64 y) const {
        if (constant && (y < top || y >= top + height)) return constant;
        return rows.row(smaller(larger(y - top, s64{0}), height - 1));
    }
};

template <class Column, class Sample>
static void move_down(Column* sums, const Sample* entering, const Sample* leaving, s64 count) {
    for (s64 i = 0; i < count; ++i) sums[i] += entering[i] - leaving[i];
}

template <class Sample, class Next> static void store_next(u8* dst, const Next& next) {
    const auto half = [&] {
        const Vec<s32> first = next();
        return narrow<s16>(first, next());
    };
    const Vec<s16> first = half();
    store_narrowed(dst, first, half());
}
template <class Sample, class Next> static void store_next(Sample* dst, const Next& next) {
    const Vec<s32> first = next();
    store_narrowed(dst, first, next());
}

// sums[0] is 0, and the window of dst[x] has the columns from sums[x + 1] on.
template <class Total, class Column, class Sample, class Mean>
static void means(const Column* sums, Sample* dst, s64 width, s64 mask_width, Mean mean) {
    Total total = 0;
    for (s64 i = 0; i < mask_width; ++i) total += sums[i];
    s64 x = 0;
    if constexpr (has_vectors && sizeof(Total) == 4) {
        Vec<s32> before(total);
        for (; x + Vec<Sample>::size <= width; x += Vec<Sample>::size) {
            const Column* column = sums + x;
            store_next<Sample>(dst + x, [&] {
                const Vec<s32> gained = running_sum(load(column + mask_width) - load(column));
                const Vec<s32> now = before + gained;
                before = before + last_everywhere(gained);
                column += Vec<s32>::size;
                return mean(now);
            });
        }
        total = before.bits[0];
    }
    for (; x < width; ++x) {
        total += sums[x + mask_width] - sums[x];
        dst[x] = static_cast<Sample>(mean(total));
    }
}

template <class Column, class Total, class Sample, class Mean>
static void filter(const Readable<Sample>& src, Column* sums, Rows<Sample> dst, ZelSize roi, ZelSize mask,
                   Mean mean) {
    const s64 columns = s64{roi.width} + mask.width - 1;
    Column *const first = sums + 1, *const inner = first + src.left, *const last = inner + src.width;
    memset(sums, 0, (columns + 1) * sizeof(Column));
    for (s64 y = 0; y < mask.height; ++y) {
        const Sample* const row = src.row(y);
        for (s64 i = 0; i < src.width; ++i) inner[i] += row[i];
    }
    for (s64 y = 0; y < roi.height; ++y) {
        if (y) move_down(inner, src.row(y + mask.height - 1), src.row(y - 1), src.width);
        const Column outside = src.constant ? Column{*src.constant} * mask.height : 0;
        for (Column* sum = first; sum < inner; ++sum) *sum = src.constant ? outside : *inner;
        for (Column* sum = last; sum < first + columns; ++sum) *sum = src.constant ? outside : last[-1];
        means<Total>(sums, dst.row(y), roi.width, mask.width, mean);
    }
}

template <class Sample> [[gnu::noinline]] static ZelStatus box(const Sample* src, int src_step, Sample* dst,
                                                               int dst_step, ZelSize roi, ZelSize mask,
                                                               uint32_t border, const Sample* border_value,
                                                               uint8_t* buffer) {
    if (!src || !dst || !buffer) return zelStsNullPtrErr;
    if (src_step < 1 || dst_step < 1) return zelStsStepErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    if (mask.width < 1 || mask.height < 1) return zelStsMaskSizeErr;
    border &= 0xFF;
    if (!border && !border_value) return zelStsNullPtrErr;
    const u32 type = border & 0xF, all_sides = 0xF0, sides = type == zelBorderInMemory ? all_sides : border;
    if ((sides & all_sides) != all_sides && type != zelBorderConstant && type != zelBorderReplicate)
        return zelStsBorderErr;

    // Only those samples around the region that are in memory can be read.
    const s64 left = (mask.width - 1) / 2, above = (mask.height - 1) / 2;
    const auto readable = [&](u32 side, s64 samples) { return sides & side ? samples : 0; };
    const s64 on_left = readable(zelBorderInMemoryLeft, left), on_top = readable(zelBorderInMemoryTop, above);
    Readable<Sample> from{{byte_offset(src, -on_top * src_step) - on_left, src_step},
                          left - on_left,
                          above - on_top,
                          on_left + roi.width + readable(zelBorderInMemoryRight, mask.width - 1 - left),
                          on_top + roi.height + readable(zelBorderInMemoryBottom, mask.height - 1 - above),
                          nullptr};

    // The buffer holds the column sums, the constant row and, in place, a copy of the source.
    const s64 largest = sizeof(Sample) == 1 ? 255 : 65535, area = s64{mask.width} * mask.height;
    const bool long_columns = mask.height * largest > INT32_MAX, long_sums = area > INT32_MAX / largest;
    void* const sums = zelAlignPtr(buffer, 8);
    Sample* memory =
        byte_offset(static_cast<Sample*>(sums), (long_columns ? 8 : 4) * (s64{roi.width} + mask.width));
    if (type == zelBorderConstant) {
        for (s64 i = 0; i < from.width; ++i) memory[i] = border_value ? *border_value : 0;
        from.constant = memory;
        memory += from.width;
    }
    const bool in_place = src == dst;
    if (in_place) {
        const Rows<Sample> copy{memory, from.width * s64{sizeof(Sample)}};
        for (s64 y = 0; y < from.height; ++y) memcpy(copy.row(y), from.rows.row(y), copy.step);
        from.rows = {copy.data, copy.step};
    }

    const auto run = [&](auto mean) {
        const Rows<Sample> to{dst, dst_step};
        if (long_columns)
            filter<s64, s64>(from, static_cast<s64*>(sums), to, roi, mask, mean);
        else if (long_sums)
            filter<s32, s64>(from, static_cast<s32*>(sums), to, roi, mask, mean);
        else
            filter<s32, s32>(from, static_cast<s32*>(sums), to, roi, mask, mean);
    };
    const f32 share = 1 / static_cast<f32>(area);
    if constexpr (level == zelCpuLevelPortable)
        run(HalfAwayInDouble{share});
    else if (sizeof(Sample) == 1 && level >= zelCpuLevelSse41 && !in_place)
        run(HalfToEven{share});
    else
        run(HalfAwayFromZero{share});
    return zelStsNoErr;
}

ZelStatus zelImgFilterBoxBorder_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step,
                                      ZelSize roi, ZelSize mask, uint32_t border, const uint8_t* border_value,
                                      uint8_t* buffer) {
    const UsualRounding guard;
    return box(src, src_step, dst, dst_step, roi, mask, border, border_value, buffer);
}
ZelStatus zelImgFilterBoxBorder_16u_c1(const uint16_t* src, int src_step, uint16_t* dst, int dst_step,
                                       ZelSize roi, ZelSize mask, uint32_t border,
                                       const uint16_t* border_value, uint8_t* buffer) {
    const UsualRounding guard;
    return box(src, src_step, dst, dst_step, roi, mask, border, border_value, buffer);
}
ZelStatus zelImgFilterBoxBorder_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step,
                                       ZelSize roi, ZelSize mask, uint32_t border,
                                       const int16_t* border_value, uint8_t* buffer) {
    const UsualRounding guard;
    return box(src, src_step, dst, dst_step, roi, mask, border, border_value, buffer);
}
}
