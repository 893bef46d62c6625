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

// The weight of a block with enough detail to tell
static float full_vote(ZelSize blocks) { return 1.0f / ((blocks.width - 2) * (blocks.height - 2)); }

Votes weigh_votes(Plane<const uint8_t> exposure, Plane<const uint8_t> detail, const MotionMemory& memory,
                  const MotionTuning& tuning) {
    const ZelSize blocks = exposure.size();
    const float vote = full_vote(blocks);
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

// Blocks that are nearer agree with a motion.
float range_around(int motion) { return 0.3f * std::abs(motion) + 6; }

// Counts motions of up to 250 pixels in one direction.
struct Histogram1D {
    static constexpr int rest = 504, size = 2 * rest + 1;   // `rest` is the entry of a camera at rest.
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
        const float range = range_around(best - rest);
        const int whole = static_cast<int>(std::lrint(range));
        float weight = 0;
        for (int i = std::max(reach, best - whole); i <= std::min(size - 1 - reach, best + whole); ++i)
            weight += votes[i];
        return {best - rest, range, weight};
    }
};

// How far a camera at rest seems to move, and how far a hand shakes one between two exposures: in half pixels
constexpr int farthest_at_rest = 6, hand = 64;
constexpr int near = 6;   // So near to each other, votes are for the same motion.

// Counts motions in both directions, as far as a hand shakes a camera.
class Histogram2D {
    static constexpr int rest = hand + near + reach, size = 2 * rest + 1;
    using Entries = std::vector<float>;   // rows of equal motion down

    static int entry(int x, int y) { return (rest + y) * size + rest + x; }
    // Entries beyond the farthest motion stay 0.
    Entries smoothed(int farthest) const {
        Entries across(votes_.size()), smooth(votes_.size());
        for (int y = -farthest - reach; y <= farthest + reach; ++y)
            for (int x = -farthest; x <= farthest; ++x)
                across[entry(x, y)] = filtered([&](int k) { return votes_[entry(k, y)]; }, x);
        for (int y = -farthest; y <= farthest; ++y)
            for (int x = -farthest; x <= farthest; ++x)
                smooth[entry(x, y)] = filtered([&](int k) { return across[entry(x, k)]; }, y);
        return smooth;
    }

    Entries votes_ = Entries(size * size);

  public:
    void add(BlockVector motion, float weight) {
        if (std::max(std::abs(motion.x), std::abs(motion.y)) <= rest)
            votes_[entry(motion.x, motion.y)] += weight;
    }

    struct Peak {
        HalfPixels motion;
        float weight;
    };
    // Of the motions up to `farthest`
    Peak peak(int farthest) const {
        const Entries smooth = smoothed(farthest + near);
        HalfPixels best{0, 0};
        float most = 0;
        for (int x = -farthest; x <= farthest; ++x)
            for (int y = -farthest; y <= farthest; ++y)
                if (const float here = smooth[entry(x, y)]; here > most) most = here, best = {x, y};
        // With a larger entry beside it, this is only the foot of a peak that lies beyond `farthest`.
        for (int y = best.y - reach; y <= best.y + reach; ++y)
            for (int x = best.x - reach; x <= best.x + reach; ++x)
                if (smooth[entry(x, y)] > most) return {{0, 0}, 0};
        float weight = 0;
        for (int y = best.y - near; y < best.y + near; ++y)
            for (int x = best.x - near; x < best.x + near; ++x) weight += smooth[entry(x, y)];
        return {best, weight};
    }
};
}

// What the blocks weigh together that moved nearly so
static float weight_near(HalfPixels motion, const std::vector<BlockVector>& vectors, const Votes& votes) {
    const ZelSize blocks = votes.weights->size();
    float sum = 0;
    for_inner_blocks(blocks, [&](int x, int y) {
        const auto [dx, dy] = vectors[y * blocks.width + x];
        if (std::max(std::abs(dx - motion.x), std::abs(dy - motion.y)) <= near)
            sum += votes.weights->row(y)[x];
    });
    return sum;
}

Vote count_votes(const std::vector<BlockVector>& vectors, const Votes& votes, const MotionTuning& tuning,
                 bool last_was_clear) {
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
        both.add({dx, dy}, weight);
    });

    const Histogram1D::Peak x = across.peak(), y = down.peak();
    const Histogram2D::Peak still = both.peak(farthest_at_rest);
    if (still.weight > tuning.zeros_thr_w) return {true, still.motion, x.range, y.range};

    const float moving = std::min(x.weight, y.weight);
    const auto outweighs = [&](float others) { return moving >= tuning.flat_thr_ratio * others; };
    const Vote most{true, {x.motion, y.motion}, x.range, y.range}, none{false, {0, 0}, x.range, y.range};
    const float motion_min_area = tuning.motion_min_area(last_was_clear);
    if (moving > motion_min_area && outweighs(still.weight + votes.undecided)) return most;

    // In a room with plain walls few blocks can tell, and they are enough if they agree. What a host asks for
    // beyond the defaults, it gets here, too. Where only a person moves, some of what is behind stays at rest.
    constexpr float few = 1 / 32.0f;
    if (resting > few * all) return none;
    const float stricter = std::max(tuning.flat_thr_ratio - MotionTuning().flat_thr_ratio, 0.0f);
    if (stricter * (still.weight + votes.undecided) > moving) return none;
    const float more = std::max(motion_min_area - MotionTuning().motion_min_area(last_was_clear), 0.0f);
    const float more_than_one = 1.5f * full_vote(blocks);   // In small pictures, one block weighs much.
    const bool few_agree = moving > std::max(few, more_than_one) + more && outweighs(all - moving);
    if (few_agree && std::max(std::abs(x.motion), std::abs(y.motion)) <= hand) return most;

    // Most blocks moved farther than a hand shakes a camera. If some others agree on a smaller motion, such
    // as those of a window or a picture on the wall, that is the camera's: somebody large walks by. If there
    // are only a few stray ones, the camera pans.
    const Histogram2D::Peak shaken = both.peak(hand);
    const float textured = 1 - votes.undecided;
    const float least = std::max({few * textured, few / 8, more_than_one});
    if (shaken.weight > least + more && shaken.weight > all / 20)
        return {true, shaken.motion, range_around(shaken.motion.x), range_around(shaken.motion.y)};
    if (!few_agree) return none;
    // Blocks on parallel lines, such as ropes before the sky, look the same all along them. They seem to have
    // moved far, too, but each to another place.
    return weight_near(most.motion, vectors, votes) > all / 6 ? most : none;
}
