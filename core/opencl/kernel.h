#pragma once
#include "core/error.h"
#include "core/opencl/memory.h"

// How long the runs of a kernel took. Logs the first 1,000 as they end, and a summary when it goes.
struct KernelTimes {
    std::string kernel;
    double first = 0, sum = 0;   // in milliseconds
    int count = 0;

    void add(double milliseconds);
    ~KernelTimes();
};

// A kernel of the program "engines/registration/warp.cl", which the build puts into the library with its
// headers:
//     ko_qv_opencl_kernel luma(device, "engines/registration/warp", "warp_luma");
//     luma.run(size, from, motion, to);
// A DeviceImage is one argument here, and PLANE_ARGUMENTS in the kernel, a DeviceNv12 NV12_ARGUMENTS. Numbers
// that belong together are best a record in a .clh header, which both compile: of all other arguments, only
// their number and their sizes are checked.
//
// Runs are queued; ko_qv_opencl_handler::finish or a look at the memory waits for them.
class ko_qv_opencl_kernel {
  public:
    ko_qv_opencl_kernel(ko_qv_opencl_handler& device, const char* program, const char* kernel,
                        const std::string& options = "");
    ko_qv_opencl_kernel(ko_qv_opencl_handler& device, const char* built_in);   // part of the device
    // `name` is for errors and times.
    ko_qv_opencl_kernel(ko_qv_opencl_handler& device, cl_program program, const char* kernel,
                        const std::string& name);

    // A work item for each `samples_at_once` samples of a row, or blocks of 2x2 samples. The last ones of a
    // row may have none.
    template <class... Arguments> void run(ZelSize samples, const Arguments&... arguments) {
        set_all(arguments...);
        enqueue_samples(samples);
    }
    // Groups of work items that share local memory, so many across and down. Some devices have smaller
    // groups: kernels do all of a group's work with get_local_size(0) items.
    template <class... Arguments>
    void run_groups(ZelSize groups, int group_size, const Arguments&... arguments) {
        set_all(arguments...);
        enqueue(groups, std::min<int>(group_size, largest_group_));
    }
    // Single work items, which the device groups as it likes
    template <class... Arguments> void run_items(ZelSize items, const Arguments&... arguments) {
        set_all(arguments...);
        enqueue(items, 0);
    }

  private:
    template <class... Arguments> void set_all(const Arguments&... arguments) {
        cl_uint index = 0;
        (set(index, arguments), ...);
        if (index != argument_count_)
            throw Error(KO_QV_ERR_INTERNAL, (name_ + " has other arguments.").c_str());
    }
    template <class Value> void set(cl_uint& index, const Value& value) {
        static_assert(std::is_trivially_copyable_v<Value> && !std::is_same_v<Value, bool> &&
                      (!std::is_pointer_v<Value> || std::is_same_v<Value, cl_mem>));
        check(opencl().clSetKernelArg.function(kernel_.get(), index++, sizeof value, &value));
    }
    void set(cl_uint& index, const DeviceMemory& memory) { set(index, memory.get()); }
    template <class Sample> void set(cl_uint& index, const DeviceImage<Sample>& image) {
        set(index, image.memory());
        set(index, image.plane());
    }
    template <class Sample> void set(cl_uint& index, const DeviceNv12<Sample>& frame) {
        set(index, frame.luma);
        set(index, frame.chroma);
    }
    void check(cl_int code) const { check_opencl(name_.c_str(), code); }
    void enqueue_samples(ZelSize samples);
    void enqueue(ZelSize groups, int group_size);

    ko_qv_opencl_handler* device_;
    std::string name_;
    OpenclOwner<cl_kernel, &OpenclFunctions::clReleaseKernel> kernel_;
    cl_uint argument_count_;
    size_t largest_group_;
    std::shared_ptr<KernelTimes> times_;   // where the device profiles
};
