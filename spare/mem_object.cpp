#include "spare/mem_object.h"

#include "core/dump.h"
#include "core/error.h"
#include "platform/system.h"

ko_qv_mem_object::ko_qv_mem_object(int32_t width, int32_t height, int32_t stride, int32_t format)
    : own_(ko_qv_alloc_host_buffer(width, height, stride, format), ko_qv_free_host_buffer) {
    if (!own_) throw std::bad_alloc();
    host_ = *own_;
}

bool ko_qv_mem_object::is_zero_copy() const {
    return reinterpret_cast<uintptr_t>(host_.data) % page_size() == 0 && host_.size % cache_line_size() == 0;
}

static cl_image_format image_format(int32_t format) {
    switch (format) {
        case ko_qv_host_buffer_format_y8: return {CL_R, CL_UNORM_INT8};
        case ko_qv_host_buffer_format_two_channels8: return {CL_RG, CL_UNORM_INT8};
        case ko_qv_host_buffer_format_rgba32: return {CL_RGBA, CL_UNORM_INT8};
        case ko_qv_host_buffer_format_raw16: return {CL_R, CL_UNORM_INT16};
        case ko_qv_host_buffer_format_two_channels16: return {CL_RG, CL_UNORM_INT16};
        default: throw Error(KO_QV_ERR_GENERAL, "Frame in the incompatible format!");
    }
}

void ko_qv_mem_object::map(ko_qv_opencl_handler& device, cl_mem_object_type type) {
    const View<uint8_t> view = view_of(host_);
    unmap();
    if (type == CL_MEM_OBJECT_BUFFER) {
        size_t bytes = host_.size;
        if (!bytes)   // not stated
            for (const Plane<uint8_t>& plane : view.planes)
                if (plane.height) bytes = plane.row(plane.height - 1) + plane.width - view.planes[0].data;
        cl_ = DeviceMemory(device, host_.data, bytes);
    } else {
        cl_image_desc description{};
        description.image_type = type;
        description.image_width = host_.width;
        description.image_height = host_.height;
        description.image_row_pitch = host_.stride;
        const cl_image_format format = image_format(host_.format);
        cl_ = DeviceMemory(
            device, opencl().clCreateImage(device.context.get(), CL_MEM_READ_WRITE | CL_MEM_COPY_HOST_PTR,
                                           &format, &description, host_.data));
    }
    device_ = &device;
    type_ = type;
}

void ko_qv_mem_object::download() const {
    if (type_ == CL_MEM_OBJECT_BUFFER) {
        cl_.map<const uint8_t>();
    } else if (type_) {
        const size_t origin[3] = {}, region[] = {size_t(host_.width), size_t(host_.height), 1};
        opencl().clEnqueueReadImage(device_->queue.get(), cl_.get(), cl_bool{CL_TRUE}, origin, region,
                                    size_t(host_.stride), size_t{0}, host_.data, 0, nullptr, nullptr);
    }
}

void ko_qv_log_mem_object_host(const char* name, const std::vector<const ko_qv_mem_object*>& objects) {
    guarded("KO_QV_LOGGER", [&] {
        std::vector<View<const uint8_t>> pictures;
        for (const ko_qv_mem_object* object : objects) pictures.push_back(view_of(object->host()));
        ko_qv_log_ko_frame(name, pictures);
    });
}

ko_qv_eng_arg_cl::ko_qv_eng_arg_cl(ko_qv_mem_object& picture, ko_qv_opencl_handler& device,
                                   cl_mem_object_type type)
    : picture_(picture), device_(device) {
    if (picture.type() == type) return;
    picture.download();
    own_.emplace(picture.host()).map(device, type);
}

void ko_qv_eng_arg_cl::update_picture() {
    if (!own_) return;
    own_->download();
    if (picture_.type()) picture_.map(device_, picture_.type());
}
