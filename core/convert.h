// Pictures of one layout from those of another.
#pragma once
#include "core/frame.h"
#include "core/image.h"
#include "core/view.h"

void copy(Plane<const uint8_t> src, Plane<uint8_t> dst);
void copy(const View<const uint8_t>& src, const View<uint8_t>& dst);   // of one layout and size

// Samples of one kind, where one picture may have twice as many in a row, a column or both. Four become their
// mean, rounded down.
void copy(const Channel<const uint8_t>& src, const Channel<uint8_t>& dst);

// The source as it can be read while `dst` is written: planes that share memory with that are copied to
// `aside`. If each sample is read only once, a plane that lies exactly on its counterpart needs no copy.
enum class Reading { once, again };
View<const uint8_t> readable(const View<const uint8_t>& src, const View<uint8_t>& dst, Reading reading,
                             std::array<Image<uint8_t>, 3>& aside);

// For samples of one byte and pictures of one size, also in place. Grey pictures get colour 0, not 128.
// Packed 4:2:2 gives away the colour of its even rows, and is made of NV12 alone.
void convert(const View<const uint8_t>& src, const View<uint8_t>& dst);

// Where colour is shared, a part starts on an even column and row.
View<uint8_t> part(const View<uint8_t>& picture, ZelRect part);
View<uint8_t> centre(const View<uint8_t>& picture, ZelSize size);

// The frame as it is, or made of packed 4:2:2 in `converted`. Refuses other formats.
Nv12<const uint8_t> nv12_view(const ko_frame& frame, Nv12Image& converted);

// The host's records are checked first, and some pairs of formats refused. 0, or -1 with nothing written.
int32_t ko_qv_convert_qv_frame(const ko_qv_frame* src, ko_qv_frame* dst);
