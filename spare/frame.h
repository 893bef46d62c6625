// More records of pictures, and what else can be done with the host's.
#pragma once
#include <optional>

#include "core/frame.h"

// A frame in memory that the image-processing unit can reach: NV12, planar 4:2:0 (with room for 2 * height
// rows) or luma alone
ko_frame* ko_alloc_frame_ext(const ko_qv_context* context, int32_t width, int32_t height, int32_t format);
void ko_free_frame_ext(const ko_qv_context* context, ko_frame* frame);

// Other descriptions of memory that stays its owner's, as NV12, planar 4:2:0, luma or one 16-bit plane.
// Nothing if the memory is too small. A header asks for 2 * height rows for planar 4:2:0; a container of
// stride 0 chooses one.
std::optional<ko_frame> ko_frame_init_header(const ko_frame& base, int32_t width, int32_t height,
                                             int32_t format);
std::optional<ko_frame> ko_frame_alloc_container(int32_t width, int32_t height, int32_t stride, void* data,
                                                 int32_t size, int32_t format);

// Pictures of more kinds than a ko_frame's, which mem_object.h shows to OpenCL devices. All planes lie in one
// block.
enum ko_qv_host_buffer_format : int32_t {
    ko_qv_host_buffer_format_nv12,
    ko_qv_host_buffer_format_yuv420,
    ko_qv_host_buffer_format_yuv444,
    ko_qv_host_buffer_format_y8,
    ko_qv_host_buffer_format_two_channels8,
    ko_qv_host_buffer_format_rgba32,
    ko_qv_host_buffer_format_yuv422_packed,
    ko_qv_host_buffer_format_nv12_16,
    ko_qv_host_buffer_format_yuv420_16,
    ko_qv_host_buffer_format_planar16_b,
    ko_qv_host_buffer_format_raw16,
    ko_qv_host_buffer_format_planar16,
    ko_qv_host_buffer_format_two_channels16,
    ko_qv_host_buffer_format_elements32,
    ko_qv_host_buffer_format_elements64
};
struct ko_qv_host_buffer {
    void* data;
    int32_t width, height;   // in elements
    int32_t size, stride;    // in bytes
    int32_t format;
};
View<uint8_t> view_of(const ko_qv_host_buffer& buffer);

// A stride of 0 chooses one; another must hold a row. Null on failure.
ko_qv_host_buffer* ko_qv_alloc_host_buffer(int32_t width, int32_t height, int32_t stride, int32_t format);
void ko_qv_free_host_buffer(ko_qv_host_buffer* buffer);

// The same memory as the other record describes it. Nothing if that has no such format.
std::optional<ko_qv_host_buffer> ko_qv_convert_ko_frame_to_host_buffer(const ko_frame& frame);
std::optional<ko_frame> ko_qv_convert_host_buffer_to_ko_frame(const ko_qv_host_buffer& buffer);

// The host's records are checked first, and some pairs of formats refused. 0, or -1 with nothing written.
int32_t ko_convert_frame(const ko_frame* src, ko_frame* dst);   // dst may be larger
int32_t ko_qv_convert_host_buffer_no_alloc(const ko_qv_host_buffer* src, ko_qv_host_buffer* dst);

// A new picture in that format, or null
ko_frame* ko_clone_frame(const ko_frame* src, int32_t format);
ko_qv_host_buffer* ko_qv_convert_host_buffer(const ko_qv_host_buffer* src, int32_t format);

// 0, or 1 on failure. The frames aren't packed.
int32_t ko_qv_scale_ko_frame(const ko_frame* src, ko_frame* dst, int32_t interpolation);

// Fills dst with the middle of src. 0, or 1 with nothing written.
int32_t ko_qv_crop_qv_frame(const ko_qv_frame* src, ko_qv_frame* dst);
