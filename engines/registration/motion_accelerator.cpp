#include "engines/registration/motion_accelerator.h"

#include "core/error.h"

// Blocks of 16x16 samples, vectors in quarter samples, no adjustment of differences, the widest search
static constexpr cl_uint description[] = {0, 2, 0, 5};

static void* created(ko_qv_opencl_handler& device, AcceleratorFunctions functions) {
    cl_int code = 0;
    void* const accelerator =
        functions.create(device.context.get(), 0, sizeof description, description, &code);
    if (code || !accelerator)
        throw Error(KO_QV_ERR_GENERAL, "Failed to create VME accelerator with provided description");
    return accelerator;
}

MotionAccelerator::MotionAccelerator(ko_qv_opencl_handler& device, AcceleratorFunctions functions,
                                     ko_qv_opencl_kernel search)
    : device_(device),
      accelerator_(created(device, functions), Release{functions.release}),
      search_(std::move(search)) {}

static DeviceMemory as_image(ko_qv_opencl_handler& device, const DeviceImage<uint8_t>& plane) {
    const auto [offset, width, height, stride] = plane.plane();
    constexpr cl_image_format format{CL_R, CL_UNORM_INT8};
    cl_image_desc size{};
    size.image_type = CL_MEM_OBJECT_IMAGE2D;
    size.image_width = width;
    size.image_height = height;
    DeviceMemory image(
        device, opencl().clCreateImage(device.context.get(), CL_MEM_READ_WRITE, &format, &size, nullptr));
    const int rows_at_once = stride == width ? height : 1;   // the device takes rows without padding
    for (int y = 0; y < height; y += rows_at_once) {
        const size_t to[] = {0, size_t(y), 0}, region[] = {size_t(width), size_t(rows_at_once), 1};
        opencl().clEnqueueCopyBufferToImage(device.queue.get(), plane.memory().get(), image.get(),
                                            size_t(offset) + size_t(y) * stride, to, region, 0, nullptr,
                                            nullptr);
    }
    return image;
}

void MotionAccelerator::find_blocks(const DeviceImage<uint8_t>& plane, const DeviceImage<uint8_t>& other,
                                    const DeviceMemory& predictions, const DeviceMemory& found) {
    constexpr cl_mem no_differences = nullptr;
    search_.run_items(other.size(), reinterpret_cast<uintptr_t>(accelerator_.get()), as_image(device_, plane),
                      as_image(device_, other), predictions, found, no_differences);
}

std::unique_ptr<MotionAccelerator> motion_accelerator(ko_qv_opencl_handler& device) {
    const auto find = [&](const char* name) {
        return opencl().clGetExtensionFunctionAddressForPlatform.function(device.platform, name);
    };
    AcceleratorFunctions functions;
    functions.create = reinterpret_cast<decltype(functions.create)>(find("clCreateAcceleratorTAVIX"));
    functions.release = reinterpret_cast<decltype(functions.release)>(find("clReleaseAcceleratorTAVIX"));
    std::unique_ptr<MotionAccelerator> accelerator;
    if (functions.create && functions.release)
        guarded("KO_QV_TAVIX_VME", [&] {
            accelerator = std::make_unique<MotionAccelerator>(
                device, functions, ko_qv_opencl_kernel(device, "block_motion_estimate_tavix"));
        });
    return accelerator;
}
