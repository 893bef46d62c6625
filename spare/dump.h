// More writers of pictures
#pragma once
#include "core/dump.h"
#include "core/frame.h"
#include "engines/registration/warp_descr.h"

// Rows of the planes, one after the other, without what lies between them. 0, or -1 on failure.
int ko_write_to_file(const View<const uint8_t>& picture, const std::string& path);

// Planes of 16-bit samples as they are, other frames as planar 4:2:0. The samples of a plane16 stand between
// "BHBY2 ", its width and height (16 bits each), "EHBP", and "EP". 0, or 1 on failure.
int ko_qv_write_qv_frame_to_file(const ko_qv_frame& frame, const std::string& path);

// Motions as the pipelines dump them, each followed by the grid that the image-processing unit warps by
void ko_qv_log_warp_params(std::span<const Motion> motions, std::span<const ko_qv_warp_descr> grids);

// For debugging, with all 16 bits of red, green and blue: as ko_qv_log_ppm_frame, which writes 8
void ko_qv_log_ppm16_frame(const char* name, const std::array<Plane<const uint16_t>, 3>& rgb);
