#include "zel/filter/line_order.h"

#include "zel/core/cpu.h"

namespace zel {

// How products are added, eight at a time and then the rest, in postfix notation: a digit is a product, s the
// sum of the products before, + adds the last two values, and a to h add the product 0 to 7 to the last
// value, rounding once.
struct Order {
    const char* steps[8];   // by the number of products
    const char* alone[8];   // of kernels that have no more taps; null where they are as above
};
static constexpr Order avx_row{{"s0+", "s0+1+", "s0+12++", "s0+3+12++", "s4+0+3+12++", "12+03++s+4+5+",
                                "12+03++s+4+56++", "12+03++s+4+7+56++"},
                               {}},
    avx_column{{"s0+", "s01++", "s01+2++", "s01+23+++", "s0+1+234+++", "s01+23+++45++", "s01+23+++6+45++",
                "s01+23+++7+6+45++"},
               {}},
    avx2_row{{"sa", "sab", "sabc", "1csad+", "seadbc", "sfab4dc+", "sfd6e+0bc+", "0b3c+sfe6h++"},
             {nullptr, nullptr, "1ca", nullptr, nullptr, "4adbcf"}},
    avx2_column{{"sa", "sba", "scba", "sca3b+", "sedcba", "4casfdb+", "sda6c+5eb+", "sgc7d+4a5b++"},
                {nullptr, nullptr, "1ac", "1a3c+"}};

static float evaluated(const char* steps, const Tap<float>* taps, const int16_t* at, float sum) {
    const auto sample = [&](int i) { return static_cast<float>(*byte_offset(at, taps[i].offset)); };
    float values[8];
    int last = -1;
    for (; *steps; ++steps) {
        if (*steps == 's') {
            values[++last] = sum;
        } else if (*steps == '+') {
            --last;
            values[last] += values[last + 1];
        } else if (*steps >= 'a') {
            const int i = *steps - 'a';
            values[last] = std::fma(taps[i].value, sample(i), values[last]);
        } else {
            const int i = *steps - '0';
            values[++last] = taps[i].value * sample(i);
        }
    }
    return values[0];
}

// Three products, then four at a time, then two and one. Each group is added up by itself first.
static float sum_of_groups(const Window<float>& line, const int16_t* at) {
    static constexpr const char* groups[] = {"s0+", "s01++", "s01+2++", "s01+2+3++"};   // by their size
    float sum = 0;
    for (int64_t i = 0, size; i < line.count; i += size) {
        const int64_t left = line.count - i;
        size = i == 0 ? std::min<int64_t>(left, 3) : left >= 4 ? 4 : left >= 2 ? 2 : 1;
        sum = evaluated(groups[size - 1], line.begin() + i, at, sum);
    }
    return sum;
}

float sum_in_order(const Window<float>& line, Direction direction, const int16_t* at) {
    const bool is_row = direction == Direction::row;
    if (zelDispatchLevel == zelCpuLevelPortable) return static_cast<float>(line.sum<double>(at));
    if (zelDispatchLevel < zelCpuLevelAvx) return is_row ? line.sum<float>(at) : sum_of_groups(line, at);
    const Order& order = zelDispatchLevel == zelCpuLevelAvx ? (is_row ? avx_row : avx_column)
                                                            : (is_row ? avx2_row : avx2_column);
    float sum = 0;
    for (int64_t i = 0; i < line.count; i += 8) {
        const int64_t last = std::min<int64_t>(8, line.count - i) - 1;
        const char* const alone = line.count < 8 ? order.alone[last] : nullptr;
        sum = evaluated(alone ? alone : order.steps[last], line.begin() + i, at, sum);
    }
    return sum;
}
}
