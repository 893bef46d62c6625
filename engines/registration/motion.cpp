#include "engines/registration/motion.h"

#include "core/numbers.h"

Motion moved_origin(const Motion& motion, zel::Point from, zel::Point to) {
    const Motion back{{1, 0, -from.x, 0, 1, -from.y, 0, 0, 1}}, forth{{1, 0, to.x, 0, 1, to.y, 0, 0, 1}};
    return forth * motion * back;
}

Motion at_scale(const Motion& motion, double x, double y) {
    const Motion back{{1 / x, 0, 0, 0, 1 / y, 0, 0, 0, 1}}, forth{{x, 0, 0, 0, y, 0, 0, 0, 1}};
    return forth * motion * back;
}

Envelope::Envelope(ZelSize frame) : x(frame.width * 0.039f), y(frame.height * 0.039f) {}

bool exceeds(const Envelope& margin, ZelSize picture, const Motion& motion) {
    const float w = picture.width, h = picture.height;
    const auto keeps = [&](float x, float y, float least_y, float most_y) {
        const zel::Point p = motion(margin.x + x, margin.y + y);
        // Comparisons with what is no number fail.
        return p.x >= x && p.x <= x + 2 * margin.x && p.y >= least_y && p.y <= most_y;
    };
    const float bottom = h - 3 + 2 * margin.y;
    return !(keeps(0, 0, 0, 2 * margin.y) && keeps(w, 0, 0, 2 * margin.y) && keeps(0, h, h, bottom) &&
             keeps(w, h, h, bottom));
}

PaddedFrame ko_qv_warp_envelope_size(ZelSize frame) {
    const Envelope envelope(frame);
    const ZelPoint margin{round_up(static_cast<int>(envelope.x), 64),
                          round_up(static_cast<int>(envelope.y), 32)};
    return {{round_up(frame.width, 128) + 2 * margin.x, round_up(frame.height, 64) + 2 * margin.y}, margin};
}
