#include <algorithm>
#include <new>

#include "zel/core/memory.h"
#include "zel/pyramid/operations.h"

static ZelStatus refused(ZelSize size, float rate) {
    if (size.width <= 0 || size.height <= 0) return zelStsSizeErr;
    return rate > 1 && rate <= 10 ? zelStsNoErr : zelStsBadArgErr;   // a rate that is no number is bad, too
}

// The longest side that is reduced to this one
static int64_t longest(int64_t side, float rate) {
    const float product = static_cast<float>(static_cast<double>(side) * rate);
    return std::max(side + 1, static_cast<int64_t>(product));
}
static int64_t shortest(int64_t side, float rate) { return side == 1 ? 1 : longest(side - 1, rate) + 1; }

static int reduced(int side, float rate) {
    int result = std::max(1, static_cast<int>(side / rate));
    while (shortest(result, rate) > side) --result;
    while (longest(result, rate) < side) ++result;
    return result;
}
static ZelSize reduced(ZelSize size, float rate) {
    return {reduced(size.width, rate), reduced(size.height, rate)};
}

ZelStatus zelImgPyramidDownRoi(ZelSize src, ZelSize* dst, float rate) {
    if (!dst) return zelStsNullPtrErr;
    if (const ZelStatus wrong = refused(src, rate)) return wrong;
    *dst = reduced(src, rate);
    return zelStsNoErr;
}

ZelStatus zelImgPyramidUpRoi(ZelSize size, ZelSize* smallest, ZelSize* largest, float rate) {
    if (!smallest || !largest) return zelStsNullPtrErr;
    if (const ZelStatus wrong = refused(size, rate)) return wrong;
    const auto fitting = [](int64_t side) { return static_cast<int>(std::min<int64_t>(side, INT32_MAX)); };
    *smallest = {fitting(shortest(size.width, rate)), fitting(shortest(size.height, rate))};
    *largest = {fitting(longest(size.width, rate)), fitting(longest(size.height, rate))};
    return zelStsNoErr;
}

ZelStatus zelImgPyramidCreate(ZelPyramid** pyramid, int level, ZelSize size, float rate) {
    if (!pyramid) return zelStsNullPtrErr;
    if (const ZelStatus wrong = refused(size, rate)) return wrong;
    if (level <= 0) return zelStsBadArgErr;
    int last = 0;
    for (ZelSize s = size; last < level && (s.width > 1 || s.height > 1); ++last) s = reduced(s, rate);

    // One block; each part is as strictly aligned as what follows it.
    const int64_t count = int64_t{last} + 1;
    const int64_t bytes =
        sizeof(ZelPyramid) + count * (sizeof(double) + sizeof(uint8_t*) + sizeof(ZelSize) + sizeof(int));
    char* const block = bytes <= INT32_MAX ? static_cast<char*>(zelMalloc(static_cast<int>(bytes))) : nullptr;
    if (!block) return zelStsMemAllocErr;
    double* const rates = reinterpret_cast<double*>(block + sizeof(ZelPyramid));
    uint8_t** const images = reinterpret_cast<uint8_t**>(rates + count);
    ZelSize* const sizes = reinterpret_cast<ZelSize*>(images + count);
    int* const steps = reinterpret_cast<int*>(sizes + count);
    *pyramid = new (block) ZelPyramid{images, sizes, rates, steps, nullptr, last};
    for (int i = 0; i <= last; ++i) {
        images[i] = nullptr;
        steps[i] = 0;
        sizes[i] = i ? reduced(sizes[i - 1], rate) : size;
        rates[i] = i ? rates[i - 1] * (1.0 / rate) : 1;
    }
    return zelStsNoErr;
}

ZelStatus zelImgPyramidFree(ZelPyramid* pyramid) {
    if (!pyramid) return zelStsNullPtrErr;
    zelFree(pyramid);
    return zelStsNoErr;
}
