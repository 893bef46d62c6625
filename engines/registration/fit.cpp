#include "engines/registration/fit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "platform/parallel.h"

namespace {
constexpr int parameters = 8;   // of a perspective motion, whose last entry is 1
using Row = std::array<double, parameters>;

// Smoothed value and slopes at a point, in units of 1/128 of a code
struct Patch {
    float value, dx, dy;
};

// `samples` has 5 rows of 5.
Patch measure(const uint8_t* samples, int64_t stride) {
    static constexpr int value[5][5] = {{3, 18, 31, 18, 3},
                                        {18, 127, 220, 127, 18},
                                        {31, 220, 380, 220, 31},
                                        {18, 127, 220, 127, 18},
                                        {3, 18, 31, 18, 3}};
    static constexpr int slope[5][2] = {
        {8, 21}, {55, 144}, {95, 249}, {55, 144}, {8, 21}};   // outer and inner column
    int sum = 0, dx = 0, dy = 0;
    for (int y = 0; y < 5; ++y)
        for (int x = 0; x < 5; ++x) {
            const int sample = samples[y * stride + x];
            const auto weight = [](int along, int across) {
                return along == 2 ? 0 : (along < 2 ? -1 : 1) * slope[across][along == 1 || along == 3];
            };
            sum += sample * value[y][x];
            dx += sample * weight(x, y);
            dy += sample * weight(y, x);
        }
    return {float(sum >> 4), float(dx >> 4), float(dy >> 4)};
}

// The same where a motion leads; none beside the picture.
std::optional<Patch> measure_moved(Plane<const uint8_t> moving, const Motion& motion, int x, int y) {
    uint8_t patch[25];
    for (int i = 0; i < 25; ++i) {
        const zel::Point p = motion(x + i % 5 - 2, y + i / 5 - 2);
        if (!(p.x >= 0 && p.x <= moving.width - 2 && p.y >= 0 && p.y <= moving.height - 2)) return {};
        const int column = static_cast<int>(p.x), row = static_cast<int>(p.y);
        const float fx = static_cast<float>(p.x - column), fy = static_cast<float>(p.y - row);
        const uint8_t *const top = moving.row(row) + column, *const bottom = moving.row(row + 1) + column;
        patch[i] = static_cast<uint8_t>((top[0] * (1 - fy) + bottom[0] * fy) * (1 - fx) +
                                        (top[1] * (1 - fy) + bottom[1] * fy) * fx);
    }
    return measure(patch, 5);
}

// What one point says of the motion that is still missing: the sum of slopes * parameters equals the
// difference.
struct Equation {
    Row slopes;
    double difference;
};

std::vector<zel::Point> clipped(std::vector<zel::Point> polygon, const zel::Bounds& bounds) {
    const struct {
        double zel::Point::*axis;
        double limit, sign;
    } sides[] = {{&zel::Point::x, bounds.left, 1},
                 {&zel::Point::x, bounds.right, -1},
                 {&zel::Point::y, bounds.top, 1},
                 {&zel::Point::y, bounds.bottom, -1}};
    for (const auto& side : sides) {
        std::vector<zel::Point> kept;
        const auto inside = [&](zel::Point p) { return (p.*side.axis - side.limit) * side.sign; };
        for (size_t i = 0; i < polygon.size(); ++i) {
            const zel::Point a = polygon[i], b = polygon[(i + 1) % polygon.size()];
            const double da = inside(a), db = inside(b);
            if (da >= 0) kept.push_back(a);
            if ((da > 0 && db < 0) || (da < 0 && db > 0))
                kept.push_back({a.x + (b.x - a.x) * da / (da - db), a.y + (b.y - a.y) * da / (da - db)});
        }
        polygon = std::move(kept);
    }
    return polygon;
}

// A grid over what both pictures show
std::vector<zel::Point> sample_points(Plane<const uint8_t> reference, const Motion& motion,
                                      const FitSettings& settings) {
    const ZelRect frame{0, 0, reference.width, reference.height};
    const zel::Quad seen = zel::mapped(motion.adjugate(), frame);
    const std::vector<zel::Point> overlap = clipped({seen.vertex, seen.vertex + 4}, zel::bounds_of(frame));
    double area = 0, left = reference.width, right = 0, top = reference.height, bottom = 0;
    for (size_t i = 0; i < overlap.size(); ++i) {
        const zel::Point a = overlap[i], b = overlap[(i + 1) % overlap.size()];
        area += (a.x * b.y - b.x * a.y) / 2;
        left = std::min(left, a.x), right = std::max(right, a.x);
        top = std::min(top, a.y), bottom = std::max(bottom, a.y);
    }
    const int step = std::max(1, static_cast<int>(std::sqrt(std::abs(area) / settings.points)));
    std::vector<zel::Point> points;
    for (int y = std::max(int(top), 2) + 1; y < std::min(int(bottom), reference.height - 2) - 1; y += step)
        for (int x = std::max(int(left), 2) + 1; x < std::min(int(right), reference.width - 2) - 1; x += step)
            if (reference.row(y)[x] >= settings.darkest && reference.row(y)[x] <= settings.brightest)
                points.push_back({double(x), double(y)});
    return points;
}

std::vector<Equation> equations_of(Plane<const uint8_t> reference, Plane<const uint8_t> moving,
                                   const Motion& motion, const std::vector<zel::Point>& points) {
    std::vector<std::optional<Equation>> all(points.size());
    constexpr int share = 32;
    parallel_for(static_cast<int>((points.size() + share - 1) / share), [&](int part) {
        for (size_t i = part * share; i < std::min(points.size(), size_t(part + 1) * share); ++i) {
            const int x = static_cast<int>(points[i].x), y = static_cast<int>(points[i].y);
            const std::optional<Patch> there = measure_moved(moving, motion, x, y);
            if (!there) continue;
            const Patch here = measure(reference.row(y - 2) + x - 2, reference.stride);
            const double dx = (here.dx + there->dx) * 0.5, dy = (here.dy + there->dy) * 0.5,
                         error = there->value - here.value;
            const double X = x, Y = y;
            all[i] = {{dx * X, dx * Y, dx, dy * X, dy * Y, dy, -dx * X * X - dy * X * Y + X * error,
                       -dx * X * Y - dy * Y * Y + Y * error},
                      -error};
        }
    });
    std::vector<Equation> valid;
    for (const auto& equation : all)
        if (equation) valid.push_back(*equation);
    return valid;
}

// Weighted least squares; nothing if the points don't settle all parameters.
std::optional<Row> solve(const std::vector<Equation>& equations, const std::vector<double>& weights) {
    double m[parameters][parameters + 1] = {};
    for (size_t i = 0; i < equations.size(); ++i)
        for (int row = 0; row < parameters; ++row) {
            const double weighted = equations[i].slopes[row] * weights[i];
            for (int column = 0; column < parameters; ++column)
                m[row][column] += weighted * equations[i].slopes[column];
            m[row][parameters] += weighted * equations[i].difference;
        }
    Row scale;   // parameters of very different size become comparable
    for (int i = 0; i < parameters; ++i) scale[i] = m[i][i] > 0 ? 1 / std::sqrt(m[i][i]) : 0;
    for (int row = 0; row < parameters; ++row) {
        for (int column = 0; column < parameters; ++column) m[row][column] *= scale[row] * scale[column];
        m[row][parameters] *= scale[row];
    }
    for (int i = 0; i < parameters; ++i) {   // symmetric and positive: no pivots needed
        if (!(m[i][i] > 1e-12)) return {};
        for (int row = 0; row < parameters; ++row) {
            if (row == i) continue;
            const double factor = m[row][i] / m[i][i];
            for (int column = i; column <= parameters; ++column) m[row][column] -= factor * m[i][column];
        }
    }
    Row solution;
    for (int i = 0; i < parameters; ++i) solution[i] = m[i][parameters] / m[i][i] * scale[i];
    return solution;
}

double median(std::vector<double>& values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// Solves again and again, each time with less weight for the points that fit badly.
Row solve_robustly(const std::vector<Equation>& equations, int passes) {
    Row solution{};
    std::vector<double> errors(equations.size()), weights(equations.size(), 1.0);
    double cost = HUGE_VAL;
    for (int pass = 0; pass < passes; ++pass) {
        if (pass) {
            std::vector<double> deviations = errors;
            const double centre = median(deviations);
            for (double& deviation : deviations) deviation = std::abs(deviation - centre);
            const double sigma = 1.4826 * median(deviations);
            if (!(sigma > 0)) break;
            for (size_t i = 0; i < errors.size(); ++i) {
                const double u = errors[i] / (4.6851 * sigma);
                weights[i] = std::abs(u) < 1 ? (u * u - 1) * (u * u - 1) : 0;
            }
        }
        const std::optional<Row> next = solve(equations, weights);
        if (!next) break;
        double weighted = 0, all_weights = 0, change = 0, size = 0;
        for (size_t i = 0; i < equations.size(); ++i) {
            errors[i] = equations[i].difference;
            for (int k = 0; k < parameters; ++k) errors[i] -= equations[i].slopes[k] * (*next)[k];
            weighted += weights[i] * errors[i] * errors[i];
            all_weights += weights[i];
        }
        if (weighted / all_weights > cost && pass > 1) break;   // it was better before
        cost = weighted / all_weights;
        for (int k = 0; k < parameters; ++k) {
            change += ((*next)[k] - solution[k]) * ((*next)[k] - solution[k]);
            size += (*next)[k] * (*next)[k];
        }
        solution = *next;
        if (change <= 1e-6 * size || cost <= 1e-9) break;
    }
    return solution;
}

bool is_possible(const Motion& motion, ZelSize frame) {
    return zel::is_convex(zel::mapped(motion, {0, 0, frame.width, frame.height}));
}
}

std::optional<Motion> ko_qv_fit_model(const Pyramid& reference, const Pyramid& moving,
                                      const FitSettings& settings) {
    Motion motion = no_motion;
    for (int level = reference.levels() - 1; level >= 0; --level) {
        const Plane<const uint8_t> here = reference.level(level), there = moving.level(level);
        for (int i = 0; i < (level ? settings.coarse : settings.finest); ++i) {
            const std::vector<Equation> equations =
                equations_of(here, there, motion, sample_points(here, motion, settings));
            if (equations.size() <= parameters) return {};
            const Row d = solve_robustly(equations, settings.reweightings);
            const Motion update{{1 + d[0], d[1], d[2], d[3], 1 + d[4], d[5], d[6], d[7], 1}};
            Motion next = update * motion;
            for (double& value : next.c) value /= next.c[8];
            if (!is_possible(next, here.size())) {
                if (!level) return {};
                motion = no_motion;   // a finer level may do better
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
    }
    return motion;
}
