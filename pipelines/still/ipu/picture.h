// Pictures as the image-processing unit works on them: NV12 in one block, with rows of the width rounded up
// to 64 bytes.
#pragma once
#include <optional>

#include "core/convert.h"
#include "pipelines/still/ipu/program.h"

struct IpuGeometry {
    uint32_t width, height, stride;

    IpuGeometry() = default;
    explicit IpuGeometry(ZelSize size)
        : width(size.width), height(size.height), stride(round_up(int64_t{size.width}, 64)) {
        require(size.width > 0 && size.height > 0 && int64_t{stride} * size.height <= INT32_MAX / 3 * 2,
                "The image-processing unit has no pictures of this size.");
    }
    uint32_t rows() const { return height + height / 2; }   // of luma and colours
    Nv12<uint8_t> at(void* block) const {
        return nv12_view({block, 0, int(width), int(height), ko_frame_format_nv12, int(stride), 0});
    }
};

// Memory that host and unit share
class IpuMemory {
  public:
    IpuMemory(const ko_qv_context* context, const IpuGeometry& picture)
        : block_(unit_memory<uint8_t>(context, picture.stride * picture.rows())),
          mapping_(context, block_.get(), block_.get_deleter().size) {}
    uint8_t* data() const { return block_.get(); }
    uint32_t address() const { return mapping_.address(); }

  private:
    UnitMemory<uint8_t> block_;
    IpuMapping mapping_;
};

// A frame that the unit only reads: where it lies if it has the right form, else a copy
class IpuSource {
  public:
    IpuSource(const ko_qv_context* context, const Frame& frame);
    uint32_t address() const { return copy_ ? copy_->address() : mapping_.address(); }

  private:
    std::optional<IpuMemory> copy_;
    IpuMapping mapping_;
};
