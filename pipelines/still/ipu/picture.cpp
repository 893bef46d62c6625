#include "pipelines/still/ipu/picture.h"

IpuSource::IpuSource(const ko_qv_context* context, const Frame& frame) {
    const IpuGeometry geometry(frame.luma.size());
    const int stride = geometry.stride;
    const uint8_t* const data = frame.luma.data;
    if (frame.luma.stride == stride && frame.chroma.stride == stride &&
        frame.chroma.data == frame.luma.row(frame.luma.height) &&
        reinterpret_cast<uintptr_t>(data) % 64 == 0) {
        // What follows the last pixel may not be the host's, and isn't mapped.
        mapping_ = {context, data, stride * (geometry.rows() - 1) + geometry.width};
    } else {
        copy_.emplace(context, geometry);
        copy(frame, geometry.at(copy_->data()));
    }
}
