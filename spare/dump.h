// More writers of pictures
#pragma once
#include "core/dump.h"

// Rows of the planes, one after the other, without what lies between them. 0, or -1 on failure.
int ko_write_to_file(const View<const uint8_t>& picture, const std::string& path);

// For debugging, with all 16 bits of red, green and blue: as ko_qv_log_ppm_frame, which writes 8
void ko_qv_log_ppm16_frame(const char* name, const std::array<Plane<const uint16_t>, 3>& rgb);
