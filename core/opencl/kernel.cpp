#include "core/opencl/kernel.h"

#include "core/log.h"
#include "core/opencl/program.h"

static constexpr char tag[] = "KO_QV_OPENCL_UTILS";

ko_qv_opencl_kernel::ko_qv_opencl_kernel(ko_qv_opencl_handler& device, const char* program,
                                         const char* kernel, const std::string& options)
    : ko_qv_opencl_kernel(device, opencl_program(device, program, options), kernel,
                          std::string(program) + ": " + kernel) {}

// A kernel keeps its program.
ko_qv_opencl_kernel::ko_qv_opencl_kernel(ko_qv_opencl_handler& device, const char* built_in)
    : ko_qv_opencl_kernel(device,
                          OpenclProgram(opencl().clCreateProgramWithBuiltInKernels(device.context.get(), 1,
                                                                                   &device.device, built_in))
                              .get(),
                          built_in, built_in) {}

ko_qv_opencl_kernel::ko_qv_opencl_kernel(ko_qv_opencl_handler& device, cl_program program, const char* kernel,
                                         const std::string& name)
    : device_(&device), name_(name) {
    cl_int code;
    kernel_.reset(opencl().clCreateKernel.function(program, kernel, &code));
    check(code);
    opencl().clGetKernelInfo(kernel_.get(), CL_KERNEL_NUM_ARGS, sizeof argument_count_, &argument_count_,
                             nullptr);
    opencl().clGetKernelWorkGroupInfo(kernel_.get(), device.device, CL_KERNEL_WORK_GROUP_SIZE,
                                      sizeof largest_group_, &largest_group_, nullptr);
    if (device.profiling) times_.reset(new KernelTimes{name_});
}

void ko_qv_opencl_kernel::enqueue_samples(ZelSize samples) {
    // On a GPU, neighbours in a row run together. A processor has one item for so many samples.
    const int at_once = device_->samples_at_once,
              group_size = at_once == 1 ? std::min<int>(64, largest_group_) : 1;
    enqueue({(samples.width - 1) / (at_once * group_size) + 1, samples.height}, group_size);
}

void ko_qv_opencl_kernel::enqueue(ZelSize groups, int group_size) {
    const size_t group[] = {static_cast<size_t>(std::max(group_size, 1)), 1},
                 items[] = {group[0] * groups.width, static_cast<size_t>(groups.height)};
    cl_event event;
    check(opencl().clEnqueueNDRangeKernel.function(device_->queue.get(), kernel_.get(), 2, nullptr, items,
                                                   group_size ? group : nullptr, 0, nullptr,
                                                   times_ ? &event : nullptr));
    if (!times_) return;
    const std::lock_guard lock(device_->profiled);
    device_->runs.push_back({{}, times_});
    device_->runs.back().event.reset(event);
}

void KernelTimes::add(double milliseconds) {
    if (++count == 1) first = milliseconds;
    sum += milliseconds;
    if (count <= 1000)
        LOG_INFO(tag, "Kernel iteration %d execution time: %f [ms] (%s)", count, milliseconds,
                 kernel.c_str());
}

KernelTimes::~KernelTimes() {
    const auto log = [this](const char* name, double milliseconds) {
        LOG_INFO(tag, "Kernel %s time: %f [ms] (%s)", name, milliseconds, kernel.c_str());
    };
    log("first running", first);
    if (count > 1) log("average running", (sum - first) / (count - 1));
    log("total execution", sum);
}
