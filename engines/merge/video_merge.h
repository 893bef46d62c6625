#pragma once
#include "core/view.h"
#include "engines/merge/video_merge.clh"

// The size of a map of ghosts, for a picture of so many blocks
inline ZelSize ghost_map_size(ZelSize blocks) {
    return {blocks.width, (blocks.height + ghost_rows - 1) / ghost_rows};
}
