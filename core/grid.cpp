#include "core/grid.h"

#include "core/roi.h"

Grid<uint16_t> grid_of(Plane<const uint16_t> blocks) {
    Grid<uint16_t> grid(blocks.size(), 1);
    grid.samples = ko_qv_get_roi<uint16_t>(blocks, widened({0, 0, blocks.width, blocks.height}, 1));
    return grid;
}
