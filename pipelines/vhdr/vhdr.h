// Video HDR: for each pair of a video, the long exposure shows the room, and the short one what is white in
// it. In the log, GAE is the global alignment estimation, which finds how the camera moved by a search for
// blocks (VME), and GTM global tone mapping.
#pragma once
#include "pipelines/vhdr/vhdr_settings.h"
#include "pipelines/vhdr/vhdr_target.h"

struct ko_qv_vhdr {
    ko_qv_vhdr(VhdrTarget target, ZelSize size) : size(size), target_(std::move(target)), motion_(size) {}

    // Throws where a step fails; the picture is useless then, and the next pair composes.
    void compose(const ExposurePair& frames, const VideoPicture& picture);

    const ZelSize size;
    VhdrSettings settings;

  private:
    const VhdrTarget target_;
    MotionSearch motion_;
};
