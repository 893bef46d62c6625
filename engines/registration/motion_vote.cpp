#include "engines/registration/motion_vote.h"

#include <array>
#include <cmath>

#include "platform/parallel.h"

// The variance of the 3x3 samples around one, times 81
static int variance(Plane<const uint8_t> plane, int x, int y) {
    int sum = 0, squares = 0;
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) {
            const int sample = plane.nearest_row(y + dy)[std::clamp(x + dx, 0, plane.width - 1)];
            sum += sample, squares += sample * sample;
        }
    return 9 * squares - sum * sum;
}

Votes weigh(Plane<const uint8_t> exposure, Plane<const uint8_t> detail, const MotionMemory& memory,
            const MotionTuning& tuning) {
    const ZelSize blocks = exposure.size();
    const float vote = 1.0f / ((blocks.width - 2) * (blocks.height - 2));
    Image<int> variances(detail.size());
    parallel_for(detail.height, [&](int y) {
        for (int x = 0; x < detail.width; ++x) variances->row(y)[x] = variance(detail, x, y);
    });

    Votes votes{Image<float>(blocks)};
    for_inner_blocks(blocks, [&](int x, int y) {
        float& weight = votes.weights->row(y)[x] = 0;
        const int luma = exposure.row(y)[x];
        if (luma < tuning.bright_thr_low || luma > tuning.bright_thr_high) {
            votes.undecided += vote;
            return;
        }
        int most = 0;
        for (int row = 4 * y - 1; row <= 4 * y + 4; ++row)
            for (int column = 4 * x - 1; column <= 4 * x + 4; ++column)
                most = std::max(most, variances->nearest_row(row)[std::min(column, detail.width - 1)]);
        const float detailed = std::clamp((most / 81.0f - 4) / 8, 0.0f, 1.0f);
        votes.undecided += (1 - detailed) * vote;
        weight = vote * std::min(detailed, memory.trust(x, y));
    });
    return votes;
}

namespace {
constexpr int reach = 4;   // of the filter
// Votes for one motion spread over several entries, so neighbours count as well.
template <class At> float filtered(const At& at, int i) {
    constexpr float taps[] = {0.03125f, 0.125f, 0.125f, 0.125f, 0.1875f, 0.125f, 0.125f, 0.125f, 0.03125f};
    float sum = 0;
    for (int k = 0; k <= 2 * reach; ++k) sum += taps[k] * at(i - reach + k);
    return sum;
}

// Counts motions of up to 250 pixels in one direction.
struct Histogram1D {
    static constexpr int rest = 504, size = 2 * rest + 1;
    std::array<float, size> votes{};

    struct Peak {
        int motion;
        float range, weight;
    };
    Peak peak() const {
        int best = rest;
        float most = 0;
        for (int i = reach; i < size - reach; ++i) {
            const float sum = filtered([&](int k) { return votes[k]; }, i);
            if (sum > most) most = sum, best = i;
        }
        const float range = 0.3f * std::abs(best - rest) + 6;
        const int whole = static_cast<int>(std::lrint(range));
        float weight = 0;
        for (int i = std::max(reach, best - whole); i <= std::min(size - 1 - reach, best + whole); ++i)
            weight += votes[i];
        return {best - rest, range, weight};
    }
};

// Counts small motions in both directions.
struct Histogram2D {
    static constexpr int rest = 16, size = 2 * rest + 1;
    std::array<std::array<float, size>, size> votes{};   // rows of equal motion down

    struct Peak {
        HalfPixels motion;
        float weight;
    };
    Peak peak() const {
        auto across = votes, smooth = votes;
        for (int y = 0; y < size; ++y)
            for (int x = reach; x < size - reach; ++x)
                across[y][x] = filtered([&](int k) { return votes[y][k]; }, x);
        for (int y = reach; y < size - reach; ++y)
            for (int x = reach; x < size - reach; ++x)
                smooth[y][x] = filtered([&](int k) { return across[k][x]; }, y);

        constexpr int farthest = 6;   // that a camera at rest seems to move
        int best_x = rest, best_y = rest;
        float most = 0;
        for (int x = rest - farthest; x <= rest + farthest; ++x)
            for (int y = rest - farthest; y <= rest + farthest; ++y)
                if (smooth[y][x] > most) most = smooth[y][x], best_x = x, best_y = y;
        // Next to something larger it is the foot of another peak, beyond those that were looked at.
        for (int y = best_y - reach; y <= best_y + reach; ++y)
            for (int x = best_x - reach; x <= best_x + reach; ++x)
                if (smooth[y][x] > most) return {{0, 0}, 0};
        float weight = 0;
        for (int y = std::max(reach, best_y - farthest); y < std::min(size - reach, best_y + farthest); ++y)
            for (int x = std::max(reach, best_x - farthest); x < std::min(size - reach, best_x + farthest);
                 ++x)
                weight += smooth[y][x];
        return {{best_x - rest, best_y - rest}, weight};
    }
};
}

Vote count(const std::vector<BlockVector>& vectors, const Votes& votes, const MotionTuning& tuning,
           float motion_min_area) {
    const ZelSize blocks = votes.weights->size();
    Histogram1D across, down;
    Histogram2D both;
    float all = 0, resting = 0;   // the latter within a pixel
    for_inner_blocks(blocks, [&](int x, int y) {
        const auto [dx, dy] = vectors[y * blocks.width + x];
        const float weight = votes.weights->row(y)[x];
        all += weight;
        const int farther = std::max(std::abs(dx), std::abs(dy));
        if (farther <= 2) resting += weight;
        if (farther <= Histogram1D::rest) {
            across.votes[Histogram1D::rest + dx] += weight;
            down.votes[Histogram1D::rest + dy] += weight;
        }
        if (farther <= Histogram2D::rest)
            both.votes[Histogram2D::rest + dy][Histogram2D::rest + dx] += weight;
    });

    const Histogram1D::Peak x = across.peak(), y = down.peak();
    const Histogram2D::Peak still = both.peak();
    const float moving = std::min(x.weight, y.weight);
    Vote vote{true, still.motion, x.range, y.range};
    if (still.weight > tuning.zeros_thr_w) return vote;

    const auto outweighs = [&](float others) { return moving >= tuning.flat_thr_ratio * others; };
    // In a room with plain walls few blocks can tell, and they are enough if they agree. Where only a person
    // moves, some of what is behind stays at rest.
    constexpr float few = 1 / 32.0f;
    const bool few_agree = moving > few && outweighs(all - moving) && resting <= few * all;
    vote.is_clear = few_agree || (moving > motion_min_area && outweighs(still.weight + votes.undecided));
    vote.motion = vote.is_clear ? HalfPixels{x.motion, y.motion} : HalfPixels{0, 0};
    return vote;
}
