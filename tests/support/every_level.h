// Tests of zel operations run once at each processor level that the machine has:
//     TEST_P(EveryLevel, CopiesAreTheSource) { for (const auto& c : copy_cases) expect_formula(c); }
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "tests/support/guarded_memory.h"
#include "tests/support/noise.h"
#include "tests/support/pixel_case.h"

class EveryLevel : public testing::TestWithParam<ZelCpuLevel> {
  protected:
    void SetUp() override {
        zelInit();
        if (GetParam() > zelDispatchLevel) GTEST_SKIP() << "not on this processor";
        zelDispatchLevel = GetParam();
    }
    void TearDown() override { zelInit(); }
};

// Code that returns with values left in the upper halves of the wide registers slows all SSE code after it.
bool upper_halves_are_clean();

// Places an operation's planes in every way that has gone wrong somewhere: rows of 1 to 130 samples with and
// without gaps, every address within a vector, against an unreadable page at both ends, in place. Each pixel
// must follow the formula, and no other byte may change.
template <class Case> class Layouts {
  public:
    explicit Layouts(const Case& c)
        : case_(c), source_{memory<S>(), memory<S>()}, destination_(memory<D>()) {}

    void check_all() {
        for (int width = 1; width <= widest; ++width) {
            prepare({width, rows});
            for (int distance = 0; distance < vector_bytes; ++distance) {
                const int gap = distance % 3;
                check(source_[0].plane_at_end<S>(size_, stride<S>(gap), distance),
                      source_[1].plane_at_end<S>(size_, stride<S>(0), vector_bytes - distance),
                      destination_.plane_at_end<D>(size_, stride<D>(gap), distance * 7 % vector_bytes));
                if (testing::Test::HasFatalFailure()) return;
            }
            const auto first = source_[0].plane_at_begin<S>(size_, stride<S>(1));
            const auto second = source_[1].plane_at_begin<S>(size_, stride<S>(0));
            check(first, second, destination_.plane_at_begin<D>(size_, stride<D>(0)));
            if constexpr (std::is_same_v<S, D>) {
                const auto place = destination_.plane_at_end<D>(size_, stride<D>(1), 0);
                check(place, second, place);
                check(first, place, place);
            }
            if (testing::Test::HasFatalFailure()) return;
        }
    }

  private:
    using S = typename Case::S;
    using D = typename Case::D;
    static constexpr int widest = 130, rows = 2, vector_bytes = 32;

    template <class T> static GuardedMemory memory() {
        return GuardedMemory((widest + 2) * rows * sizeof(T) + vector_bytes);
    }
    template <class T> int stride(int gap) const { return (size_.width + gap) * int{sizeof(T)}; }

    void prepare(ZelSize size) {
        size_ = size;
        const int count = size.width * size.height;
        for (auto& samples : samples_) {
            samples.resize(count);
            for (S& sample : samples) sample = random_.sample<S>();
        }
        expected_.resize(count);
        for (int i = 0; i < count; ++i) {
            if constexpr (Case::sources == 1)
                expected_[i] = case_.expect({samples_[0][i]});
            else
                expected_[i] = case_.expect({samples_[0][i], samples_[1][i]});
        }
    }

    template <class T> void write(const std::vector<T>& samples, Plane<T> plane) const {
        for (int y = 0; y < rows; ++y)
            memcpy(plane.row(y), &samples[y * size_.width], size_.width * sizeof(T));
    }

    void check(Plane<S> first, Plane<S> second, Plane<D> dst) {
        std::fill(destination_.begin(), destination_.end(), uint8_t{0xA5});
        write(samples_[0], first);
        if constexpr (Case::sources == 2) write(samples_[1], second);
        untouched_.assign(destination_.begin(), destination_.end());

        ZelStatus status;
        if constexpr (Case::sources == 1)
            status = case_.run({first}, dst);
        else
            status = case_.run({first, second}, dst);
        ASSERT_EQ(status, zelStsNoErr) << case_.name;
        ASSERT_TRUE(upper_halves_are_clean()) << case_.name;

        for (int y = 0; y < rows; ++y) {
            D* const row = dst.row(y);
            const D* const wanted = &expected_[y * size_.width];
            const size_t bytes = size_.width * sizeof(D);
            if (memcmp(row, wanted, bytes) != 0)
                for (int x = 0; x < size_.width; ++x) {
                    D found;
                    memcpy(&found, row + x, sizeof found);
                    ASSERT_EQ(memcmp(&found, &wanted[x], sizeof found), 0)
                        << case_.name << " gives " << +found << " instead of " << +wanted[x] << " at " << x
                        << ", " << y << " of a plane " << size_.width << " wide at address "
                        << static_cast<const void*>(dst.data);
                }
            memcpy(row, &untouched_[byte_in_destination(row)], bytes);
        }
        ASSERT_TRUE(std::equal(untouched_.begin(), untouched_.end(), destination_.begin()))
            << case_.name << " writes beside a plane " << size_.width << " wide";
    }
    size_t byte_in_destination(const D* sample) const {
        return reinterpret_cast<const uint8_t*>(sample) - destination_.begin();
    }

    const Case& case_;
    GuardedMemory source_[2], destination_;
    Noise random_;
    ZelSize size_{};
    std::vector<S> samples_[2];
    std::vector<D> expected_;
    std::vector<uint8_t> untouched_;
};

template <class Case> void expect_formula(const Case& c) { Layouts(c).check_all(); }

// Every value that a source of 8 or 16 bits can have
template <class Case> void expect_formula_for_every_value(const Case& c) {
    using S = typename Case::S;
    constexpr int count = 1 << 8 * sizeof(S);
    std::vector<S> values(count);
    std::vector<typename Case::D> found(count);
    for (int i = 0; i < count; ++i) values[i] = static_cast<S>(i);
    ASSERT_EQ(c.run({{values.data(), count, 1, int{count * sizeof(S)}}},
                    {found.data(), count, 1, int{count * sizeof(found[0])}}),
              zelStsNoErr);
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(found[i], c.expect({values[i]})) << c.name << " of " << +values[i];
}
