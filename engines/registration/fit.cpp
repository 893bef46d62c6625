#include "engines/registration/fit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "core/vector_code.h"
#include "platform/parallel.h"

// Around several hundred points of the reference, the other picture is compared where the motion found so far
// leads. The brightness that differs there, and how steep it is, give one linear equation for the motion that
// is still missing. All are solved by least squares, over and over with less weight for points that fit
// badly, and then on the next finer level.

namespace {
// A motion has 9 entries, of which the last one is 1. A row holds a change of the others.
constexpr int entries = 8;
using Row = std::array<double, entries>;

// A camera that turns by a vector's length about its direction
Motion turned(double x, double y, double z, double focal) {
    const double angle = std::sqrt(x * x + y * y + z * z);
    const double s = angle > 0 ? std::sin(angle / 2) / angle : 0.5, q0 = std::cos(angle / 2);
    const double q1 = x * s, q2 = y * s, q3 = z * s;
    return {{1 - 2 * (q2 * q2 + q3 * q3), 2 * (q1 * q2 - q0 * q3), 2 * (q1 * q3 + q0 * q2) * focal,
             2 * (q1 * q2 + q0 * q3), 1 - 2 * (q1 * q1 + q3 * q3), 2 * (q2 * q3 - q0 * q1) * focal,
             2 * (q1 * q3 - q0 * q2) / focal, 2 * (q2 * q3 + q0 * q1) / focal, 1 - 2 * (q1 * q1 + q2 * q2)}};
}

// What a motion may do, at one level
struct Model {
    Model(const FitSettings& settings, ZelSize size, int level)
        : kind(settings.model), focal(std::ldexp(settings.focal1, -level)) {
        const Row right{0, 0, 1}, down{0, 0, 0, 0, 0, 1}, turn{0, -1, 0, 1};
        if (kind == MotionModel::translation) {
            parameters = {right, down};
        } else if (kind == MotionModel::rigid) {
            parameters = {right, down, turn};
        } else if (kind == MotionModel::rotation) {
            parameters = {{0, 0, 0, 0, 0, -focal, 0, 1 / focal}, {0, 0, focal, 0, 0, 0, -1 / focal}, turn};
            origin = {(size.width - 1) / 2.0, (size.height - 1) / 2.0};
            const double zoom = settings.focal1 / settings.focal0;
            start = moved_origin({{zoom, 0, 0, 0, zoom, 0, 0, 0, 1}}, origin, origin);
        } else {
            parameters.resize(kind == MotionModel::affine ? 6 : entries);
            for (size_t i = 0; i < parameters.size(); ++i) parameters[i][i] = 1;
        }
    }

    Motion update(const Row& d) const {
        if (kind == MotionModel::rotation)
            return moved_origin(turned(d[7] * focal, -d[6] * focal, d[3], focal), origin, origin);
        if (kind == MotionModel::rigid) return moved_origin(turned(0, 0, d[3], 1), {0, 0}, {d[2], d[5]});
        return {{1 + d[0], d[1], d[2], d[3], 1 + d[4], d[5], d[6], d[7], 1}};
    }

    MotionModel kind;
    double focal;
    std::vector<Row> parameters;   // each as a change of all entries
    // What a motion turns about: a camera about the middle. The other models turn about the corner, from
    // which a lost fit goes so far astray that it is noticed.
    zel::Point origin{0, 0};
    Motion start = no_motion;
};

// Smoothed value and slopes at a point, in units of 1/128 of a code
struct Patch {
    float value, dx, dy;
    float slopes_times(const Patch& other) const { return dx * other.dx + dy * other.dy; }
};

// The samples around a point: 5 rows of 5, and zeros that make the vectors whole
constexpr int side = 5, patch_room = 32;
using Samples = int16_t[patch_room];

constexpr struct Offsets {   // from the middle
    int x[patch_room]{}, y[patch_room]{};
    constexpr Offsets() {
        for (int i = 0; i < side * side; ++i) x[i] = i % side - 2, y[i] = i / side - 2;
    }
} offsets;
struct PatchWeights {
    Samples value, dx, dy;
};
constexpr PatchWeights patch_weights = [] {
    constexpr int value[side][side] = {{3, 18, 31, 18, 3},
                                       {18, 127, 220, 127, 18},
                                       {31, 220, 380, 220, 31},
                                       {18, 127, 220, 127, 18},
                                       {3, 18, 31, 18, 3}};
    constexpr int slope[side][side] = {{-8, -21, 0, 21, 8},
                                       {-55, -144, 0, 144, 55},
                                       {-95, -249, 0, 249, 95},
                                       {-55, -144, 0, 144, 55},
                                       {-8, -21, 0, 21, 8}};
    PatchWeights weights{};
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            weights.value[y * side + x] = value[y][x];
            weights.dx[y * side + x] = slope[y][x];
            weights.dy[y * side + x] = slope[x][y];
        }
    return weights;
}();

Patch measure(const Samples& samples) {
    int value = 0, dx = 0, dy = 0;
    for (int i = 0; i < patch_room; ++i) value += samples[i] * patch_weights.value[i];
    for (int i = 0; i < patch_room; ++i) dx += samples[i] * patch_weights.dx[i];
    for (int i = 0; i < patch_room; ++i) dy += samples[i] * patch_weights.dy[i];
    return {float(value >> 4), float(dx >> 4), float(dy >> 4)};
}

Patch measure(Plane<const uint8_t> picture, int x, int y) {
    Samples samples{};
    for (int j = 0; j < side; ++j) std::copy_n(picture.row(y + j - 2) + x - 2, side, samples + j * side);
    return measure(samples);
}

// The same where a motion leads; none beside the picture.
std::optional<Patch> measure_moved(Plane<const uint8_t> moving, const Motion& motion, int x, int y) {
    double columns[patch_room], rows[patch_room];
    for (int i = 0; i < patch_room; ++i) {
        const zel::Point p = zel::RowTransform(motion.c, y + offsets.y[i])(x + offsets.x[i]);
        columns[i] = p.x, rows[i] = p.y;
    }
    const double right = moving.width - 2, bottom = moving.height - 2;
    int inside = 1;
    for (int i = 0; i < patch_room; ++i)
        inside &= (columns[i] >= 0) & (columns[i] <= right) & (rows[i] >= 0) & (rows[i] <= bottom);
    if (!inside) return {};

    int places[patch_room];
    float fx[patch_room], fy[patch_room];
    for (int i = 0; i < patch_room; ++i) {
        const int column = static_cast<int>(columns[i]), row = static_cast<int>(rows[i]);
        fx[i] = static_cast<float>(columns[i] - column), fy[i] = static_cast<float>(rows[i] - row);
        places[i] = row * moving.stride + column;
    }
    uint16_t above[patch_room]{}, below[patch_room]{};   // two neighbours each
    for (int i = 0; i < side * side; ++i) {
        const uint8_t *const at = moving.data + places[i], *const next = at + moving.stride;
        above[i] = at[0] | at[1] << 8;
        below[i] = next[0] | next[1] << 8;
    }
    Samples samples;
    for (int i = 0; i < patch_room; ++i) {
        const float first = (above[i] & 255) * (1 - fy[i]) + (below[i] & 255) * fy[i],
                    second = (above[i] >> 8) * (1 - fy[i]) + (below[i] >> 8) * fy[i];
        samples[i] = static_cast<int>(first * (1 - fx[i]) + second * fx[i]);
    }
    return measure(samples);
}

// What one point says of the motion that is still missing: the sum of slopes * parameters equals the
// difference.
struct Equation {
    bool is_seen;   // by both pictures
    Row slopes;
    double difference;
    double alike, steep;   // product of the two pictures' slopes, and the mean of their squares
};

VECTOR_CODE Equation find_equation(Plane<const uint8_t> reference, Plane<const uint8_t> moving,
                                   const Motion& motion, int x, int y, zel::Point origin) {
    const std::optional<Patch> there = measure_moved(moving, motion, x, y);
    if (!there) return {};
    const Patch here = measure(reference, x, y);
    const double dx = (here.dx + there->dx) * 0.5, dy = (here.dy + there->dy) * 0.5,
                 error = there->value - here.value;
    const double X = x - origin.x, Y = y - origin.y;
    return {true,
            {dx * X, dx * Y, dx, dy * X, dy * Y, dy, -dx * X * X - dy * X * Y + X * error,
             -dx * X * Y - dy * Y * Y + Y * error},
            -error,
            here.slopes_times(*there),
            (here.slopes_times(here) + there->slopes_times(*there)) / 2};
}

// Keeps the vector's memory: when every iteration asked for its own, all threads waited for it.
void find_equations(Plane<const uint8_t> reference, Plane<const uint8_t> moving, const Motion& motion,
                    const std::vector<zel::Point>& points, zel::Point origin,
                    std::vector<Equation>& equations) {
    equations.resize(points.size());
    constexpr int share = 32;
    parallel_for_bands(static_cast<int>(points.size()), share, [&](int begin, int end) {
        for (int i = begin; i < end; ++i)
            equations[i] = find_equation(reference, moving, motion, static_cast<int>(points[i].x),
                                         static_cast<int>(points[i].y), origin);
    });
    std::erase_if(equations, [](const Equation& equation) { return !equation.is_seen; });
}

// The products that weighted least squares need, for all entries. They are symmetric.
using Products = double[entries][entries + 1];
VECTOR_CODE void add_up(const std::vector<Equation>& equations, const std::vector<double>& weights,
                        Products& sums) {
    constexpr int part = 4;   // of the rows: their sums stay in registers
    for (int first = 0; first < entries; first += part) {
        double squares[part][entries] = {};
        for (size_t i = 0; i < equations.size(); ++i) {
            const Row& slopes = equations[i].slopes;
#pragma GCC unroll 4
            for (int row = 0; row < part; ++row) {
                const double weighted = slopes[first + row] * weights[i];
#pragma GCC unroll 8
                for (int column = 0; column < entries; ++column)
                    squares[row][column] += weighted * slopes[column];
            }
        }
        for (int row = 0; row < part; ++row) std::copy_n(squares[row], entries, sums[first + row]);
    }
    // In a loop of their own: among the squares, they keep compilers from making vector code for AVX-512.
    double differences[entries] = {};
    for (size_t i = 0; i < equations.size(); ++i)
#pragma GCC unroll 8
        for (int row = 0; row < entries; ++row)
            differences[row] += equations[i].slopes[row] * weights[i] * equations[i].difference;
    for (int row = 0; row < entries; ++row) sums[row][entries] = differences[row];
}

// Nothing if the points don't settle all parameters.
std::optional<Row> solve(const std::vector<Equation>& equations, const std::vector<double>& weights,
                         const std::vector<Row>& parameters) {
    Products sums;
    add_up(equations, weights, sums);
    const int count = static_cast<int>(parameters.size());
    Products rows = {}, m = {};   // the same for the parameters: first for the rows alone, then for both
    for (int a = 0; a < count; ++a) {
        for (int row = 0; row < entries; ++row)
            for (int column = 0; column <= entries; ++column)
                rows[a][column] += parameters[a][row] * sums[row][column];
        for (int b = 0; b < count; ++b)
            for (int column = 0; column < entries; ++column)
                m[a][b] += parameters[b][column] * rows[a][column];
        m[a][count] = rows[a][entries];
    }
    Row scale;   // parameters of very different size become comparable
    for (int i = 0; i < count; ++i) scale[i] = m[i][i] > 0 ? 1 / std::sqrt(m[i][i]) : 0;
    for (int row = 0; row < count; ++row) {
        for (int column = 0; column < count; ++column) m[row][column] *= scale[row] * scale[column];
        m[row][count] *= scale[row];
    }
    for (int i = 0; i < count; ++i) {   // symmetric and positive: no pivots needed
        if (!(m[i][i] > 1e-12)) return {};
        for (int row = 0; row < count; ++row) {
            if (row == i) continue;
            const double factor = m[row][i] / m[i][i];
            for (int column = i; column <= count; ++column) m[row][column] -= factor * m[i][column];
        }
    }
    Row solution{};
    for (int i = 0; i < count; ++i)
        for (int k = 0; k < entries; ++k) solution[k] += m[i][count] / m[i][i] * scale[i] * parameters[i][k];
    return solution;
}

// Processors can't predict how values compare, so nothing branches on it: twice as fast as std::nth_element.
double median(std::vector<double> values) {
    std::vector<double> larger(values.size());
    size_t count = values.size(), wanted = count / 2;
    for (;;) {
        double pivot = values[count / 2];
        constexpr size_t few = 15;   // tell where among many the wanted one lies
        if (count > 4 * few) {
            std::array<double, few> sample;
            for (size_t i = 0; i < few; ++i) sample[i] = values[i * count / few];
            std::sort(sample.begin(), sample.end());
            pivot = sample[wanted * few / count];
        }
        size_t below = 0, above = 0;
        for (size_t i = 0; i < count; ++i) {
            const double value = values[i];
            values[below] = value, larger[above] = value;
            below += value < pivot;
            above += value > pivot;
        }
        if (wanted < below) {
            count = below;
        } else if (wanted < count - above) {
            return pivot;
        } else {
            wanted -= count - above;
            count = above;
            std::swap(values, larger);
        }
    }
}

// How far each equation is from being solved
VECTOR_CODE void find_errors(const std::vector<Equation>& equations, const Row& solution,
                             std::vector<double>& errors) {
    for (size_t i = 0; i < equations.size(); ++i) {
        double error = equations[i].difference;
#pragma GCC unroll 8
        for (int k = 0; k < entries; ++k) error -= equations[i].slopes[k] * solution[k];
        errors[i] = error;
    }
}

// Solves again and again, each time with less weight for the points that fit badly.
Row solve_robustly(const std::vector<Equation>& equations, const std::vector<Row>& parameters,
                   const FitSettings& settings) {
    Row solution{};
    std::vector<double> errors(equations.size()), weights(equations.size(), 1.0);
    double cost = HUGE_VAL;
    for (int pass = 0; pass < settings.irls_passes; ++pass) {
        if (pass) {
            const double centre = median(errors);
            std::vector<double> deviations = errors;
            for (double& deviation : deviations) deviation = std::abs(deviation - centre);
            const double sigma = 1.4826 * median(std::move(deviations));
            if (!(sigma > 0)) break;
            weights = errors;
            settings.weight(weights, sigma);
        }
        const std::optional<Row> next = solve(equations, weights, parameters);
        if (!next) break;
        find_errors(equations, *next, errors);
        double weighted = 0, all_weights = 0, change = 0, size = 0;
        for (size_t i = 0; i < equations.size(); ++i) {
            weighted += weights[i] * errors[i] * errors[i];
            all_weights += weights[i];
        }
        if (weighted / all_weights > cost && pass > 1) break;   // it was better before
        cost = weighted / all_weights;
        for (int k = 0; k < entries; ++k) {
            change += ((*next)[k] - solution[k]) * ((*next)[k] - solution[k]);
            size += (*next)[k] * (*next)[k];
        }
        solution = *next;
        if (change <= 1e-6 * size || cost <= 1e-9) break;
    }
    return solution;
}

// Whether the pictures show the same. At least 0.8 of their slopes agree where they do, less in heavy noise.
// Where fits were lost, up to 0.45 did.
bool show_the_same(const std::vector<Equation>& equations) {
    double alike = 0, steep = 0;
    for (const Equation& e : equations) alike += e.alike, steep += e.steep;
    return alike >= 0.5 * steep;
}

// Whether a camera can move so: in either picture, the other one has four corners.
bool is_possible(const Motion& motion, ZelSize frame) {
    const ZelRect whole{0, 0, frame.width, frame.height};
    return zel::is_convex(zel::mapped(motion, whole)) &&
           zel::is_convex(zel::mapped(motion.adjugate(), whole));
}

// Of a plain wall, pictures show nothing but their noise, which hides every motion and needs none undone.
// Fine stripes that moved may differ as little. But a motion explains that, and hardly any noise. Where they
// moved by half their period, none does, but their slopes are opposed.
bool differ_by_noise(const std::vector<Equation>& equations, const std::vector<Row>& parameters) {
    const std::vector<double> weights(equations.size(), 1.0);
    std::vector<double> errors(equations.size());
    find_errors(equations, solve(equations, weights, parameters).value_or(Row{}), errors);
    double squares = 0, unexplained = 0, steep = 0, alike = 0;
    for (size_t i = 0; i < equations.size(); ++i) {
        squares += equations[i].difference * equations[i].difference;
        unexplained += errors[i] * errors[i];
        steep += equations[i].steep;
        alike += equations[i].alike;
    }
    return !equations.empty() && squares <= 2 * steep && unexplained >= 0.8 * squares &&
           alike >= -0.1 * steep;
}

std::optional<Motion> follow_levels(const Pyramid& reference, const Pyramid& moving,
                                    const FitSettings& settings, SampleRange range) {
    const int smallest = moving.levels() - 1;
    std::vector<zel::Point> list;
    if (settings.list_points)
        list = settings.list_points(moving.level(smallest), settings.points_wanted, range);

    Motion motion;
    std::optional<Motion> found;
    std::vector<Equation> equations;
    for (int level = reference.levels() - 1; level >= 0; --level) {
        const Plane<const uint8_t> here = reference.level(level), there = moving.level(level);
        const Model model(settings, here.size(), level);
        if (level == reference.levels() - 1) motion = model.start;
        std::vector<zel::Point> points;
        if (settings.list_points)
            for (const zel::Point p : list)
                points.push_back({std::ldexp(p.x, smallest - level), std::ldexp(p.y, smallest - level)});
        else
            points = grid_points(here, motion, settings.points_wanted, range);
        for (int i = 0; i < (level ? settings.iterations_coarse : settings.iterations_finest); ++i) {
            find_equations(here, there, motion, points, model.origin, equations);
            if (equations.size() <= model.parameters.size()) return {};
            const Motion update = model.update(solve_robustly(equations, model.parameters, settings));
            Motion next = update * motion;
            for (double& value : next.c) value /= next.c[8];
            if (!is_possible(next, here.size())) {
                if (!level) return {};
                motion = model.start;   // a finer level may do better
                break;
            }
            motion = next;
            double change = 0;
            for (const zel::Point p : zel::mapped(no_motion, {0, 0, here.width + 1, here.height + 1}).vertex)
                change = std::max(change, std::hypot(update(p.x, p.y).x - p.x, update(p.x, p.y).y - p.y));
            if (!(change > 0.01)) break;
        }
        if (level) {
            motion.c[2] *= 2, motion.c[5] *= 2;
            motion.c[6] /= 2, motion.c[7] /= 2;
        }
        // In heavy noise the finest level only adds errors: then that of half the size has the last word.
        if (level < 2 && show_the_same(equations)) found = motion;
    }
    return found;
}
}

std::optional<Motion> ko_qv_fit_model(const Pyramid& reference, const Pyramid& moving,
                                      const FitSettings& settings) {
    const Plane<const uint8_t> here = reference.level(0), there = moving.level(0);
    if (settings.points_wanted < 400 || settings.points_wanted > 1200 ||
        moving.levels() < reference.levels() || !same(here.size(), there.size()))
        return {};
    const SampleRange range{settings.range_low, settings.range_high};
    if (const std::optional<Motion> found = follow_levels(reference, moving, settings, range)) return found;

    const Model model(settings, here.size(), 0);
    std::vector<Equation> equations;
    find_equations(here, there, model.start, grid_points(here, model.start, settings.points_wanted, range),
                   model.origin, equations);
    if (!differ_by_noise(equations, model.parameters)) return {};
    return model.start;
}

double difference_left(const Pyramid& reference, const Pyramid& moving, const Motion& motion) {
    const Plane<const uint8_t> here = reference.level(0);
    std::vector<Equation> equations;
    find_equations(here, moving.level(0), motion, grid_points(here, no_motion, 800, {0, 255}), {0, 0},
                   equations);
    double squares = 0;
    for (const Equation& e : equations) squares += e.difference * e.difference;
    return squares / equations.size();
}
