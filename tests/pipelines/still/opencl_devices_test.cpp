// Devices that fail, or do less than the one at hand. What they compose is still what the processor does.
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <tuple>

#include "core/opencl/device.h"
#include "scenes/video.h"
#include "tests/support/opencl_calls.h"
#include "tests/support/same_samples.h"

namespace {
using Pipeline = std::function<ko_qv_err(const Burst&)>;

struct OpenclDevices : testing::Test {
    OpenclDevices() { ko_qv_init(&context, nullptr, nullptr, nullptr); }
    ~OpenclDevices() { ko_qv_uninit(context); }

    Pipeline hdr(int target) const {
        ko_qv_hdr* made;
        EXPECT_EQ(ko_qv_hdr_init(&made, context, 640, 480, nullptr, target), 0);
        return [hdr = std::shared_ptr<ko_qv_hdr>(made, ko_qv_hdr_uninit)](const Burst& burst) {
            const ko_qv_hdr_runtime_config config{};
            return ko_qv_hdr_compose(hdr.get(), burst.out, burst.out_postview, burst.frames.data(),
                                     burst.postviews.data(), 3, &config);
        };
    }
    Pipeline low_light(int target, ZelSize size, float gain) const {
        ko_qv_ull* made;
        EXPECT_EQ(ko_qv_ull_init(&made, context, size.width, size.height, nullptr, target), 0);
        return [gain, ull = std::shared_ptr<ko_qv_ull>(made, ko_qv_ull_uninit)](const Burst& burst) {
            ko_qv_ull_runtime_config config{};
            config.gain_factor_1 = gain, config.gain_factor_2 = 1;
            return ko_qv_ull_compose(ull.get(), burst.out, burst.out_postview, burst.frames.data(),
                                     burst.postviews.data(), 3, &config);
        };
    }

    // Of a pair of its own, shown with 8 bits
    Pipeline video(int target, ZelSize size) const {
        const auto [width, height] = size;
        ko_qv_vhdr* made;
        EXPECT_EQ(ko_qv_vhdr_v2_init(&made, context, width, height, nullptr, target), 0);
        const auto pair = std::make_shared<VideoPair>(
            room_pair(Room(width, height, 3), 4, camera_motion(width, height, 3, 1), 1));
        return [pair, vhdr = std::shared_ptr<ko_qv_vhdr>(made, ko_qv_vhdr_v2_uninit)](const Burst& burst) {
            const ko_qv_err status = ko_qv_vhdr_v2_compose(vhdr.get(), &pair->out, pair->frames, nullptr);
            show(pair->out, *burst.out);
            return status;
        };
    }

    ko_qv_context* context;
};

Burst exposures(ZelSize size) {
    const auto [width, height] = size;
    return bracket(Room(width, height, 3), camera_motion(width, height, 3, 1, 0.2),
                   camera_motion(width, height, -2, -1), sensor_noise(4), 1);
}
Burst dark_burst(ZelSize size, float gain) {
    const auto [width, height] = size;
    const StillLife scene(width, height, 1);
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i)
        render([&](double x, double y) { return scene(x, y, 100 + 50 * i); },
               {camera_motion(width, height, 1.3 * i, i, 0.1 * i), sensor_noise(gain), 7u + i},
               burst.frames[i]);
    return burst;
}
std::vector<uint8_t> composed(const Pipeline& pipeline, const Burst& burst) {
    EXPECT_EQ(pipeline(burst), 0);
    return pixels(*burst.out);
}

int calls_left;   // until one fails

template <auto name> struct Failing;
template <class Result, class... Arguments, OpenclCall<Result(Arguments...)> OpenclFunctions::*name>
struct Failing<name> : ReplacedCall<Result(Arguments...)> {
    static inline Result (*real)(Arguments...);
    static Result call(Arguments... arguments) {
        if constexpr (std::is_same_v<Result(Arguments...), decltype(clSetKernelArg)>)
            if (std::get<1>(std::tuple(arguments...)))
                return real(arguments...);   // The first fails for all.
        if (calls_left-- != 0) return real(arguments...);
        const auto last = std::get<sizeof...(Arguments) - 1>(std::tuple(arguments...));
        if constexpr (std::is_same_v<decltype(last), cl_int* const>) *last = CL_OUT_OF_RESOURCES;
        if constexpr (std::is_same_v<Result, cl_int>) return CL_OUT_OF_RESOURCES;
        return {};
    }
    Failing() : ReplacedCall<Result(Arguments...)>(name, call) { real = this->original; }
};
struct FailingCalls {
#define FAILING(name) const Failing<&OpenclFunctions::name> name;
    OPENCL_FUNCTIONS(FAILING)
#undef FAILING
};

// Each call of a picture fails in turn, and the next one, of the same size or of another, is right.
// `stand_in` is the frame that the output shows after a failure, if any.
void let_every_call_fail(const Pipeline& pipeline, const Burst& before, const Burst& burst,
                         std::optional<int> stand_in, const std::vector<uint8_t>& expected) {
    const FailingCalls calls;
    for (int call = 0, failures = 0;; ++call) {
        calls_left = -1;
        ASSERT_EQ(pipeline(before), 0) << "after call " << call;
        calls_left = call;
        const ko_qv_err status = pipeline(burst);
        if (calls_left >= 0) {
            EXPECT_GT(failures, 20);
            break;
        }
        if (!status)   // Some calls aren't needed any more, such as those that release memory.
            EXPECT_TRUE(same_samples(*burst.out, expected)) << "call " << call;
        else if (++failures; stand_in)
            EXPECT_TRUE(same_samples(*burst.out, burst.frames[*stand_in])) << "call " << call;
        ASSERT_EQ(pipeline(burst), 0) << "after call " << call;
        ASSERT_TRUE(same_samples(*burst.out, expected)) << "after call " << call;
    }
}
constexpr ZelSize small{160, 120};

TEST_F(OpenclDevices, AFailedCallCostsOneHdrPicture) {
    const Burst burst = exposures(small);
    let_every_call_fail(hdr(KO_QV_TARGET_GPU), burst, burst, 1, composed(hdr(KO_QV_TARGET_CPU), burst));
}
TEST_F(OpenclDevices, AFailedCallCostsOneHdrPictureOfAnotherSize) {
    const Burst before = exposures(small), burst = exposures({202, 141});
    let_every_call_fail(hdr(KO_QV_TARGET_GPU), before, burst, 1, composed(hdr(KO_QV_TARGET_CPU), burst));
}
TEST_F(OpenclDevices, AFailedCallCostsOnePictureInLowLight) {
    const Burst burst = dark_burst(small, 32);
    let_every_call_fail(low_light(KO_QV_TARGET_GPU_V2, small, 32), burst, burst, 0,
                        composed(low_light(KO_QV_TARGET_REFERENCE_V2, small, 32), burst));
}
TEST_F(OpenclDevices, AFailedCallCostsOnePairOfAVideo) {
    const Burst shown(small.width, small.height, 0);
    let_every_call_fail(video(KO_QV_TARGET_GPU_V2, small), shown, shown, {},
                        composed(video(KO_QV_TARGET_REFERENCE_V2, small), shown));
}

// A device with memory of its own may bring the host's up to date when a buffer goes.
std::map<cl_mem, std::pair<uint8_t*, std::vector<uint8_t>>> own_memory;

TEST_F(OpenclDevices, NothingIsWrittenToAPictureThatADeviceHolds) {
    const ZelSize size{160, 120};
    const Burst burst = dark_burst(size, 32);
    const std::vector<uint8_t> expected = composed(low_light(KO_QV_TARGET_REFERENCE_V2, size, 32), burst);
    const Pipeline gpu = low_light(KO_QV_TARGET_GPU_V2, size, 32);
    static decltype(::clCreateBuffer)* create;
    static decltype(::clEnqueueUnmapMemObject)* unmap;
    static decltype(::clReleaseMemObject)* release;
    const ReplacedCall creates(
        &OpenclFunctions::clCreateBuffer,
        +[](cl_context context, cl_mem_flags flags, size_t bytes, void* host, cl_int* code) {
            const cl_mem memory = create(context, flags, bytes, host, code);
            if (flags == (CL_MEM_READ_WRITE | CL_MEM_USE_HOST_PTR))
                own_memory[memory] = {static_cast<uint8_t*>(host), std::vector<uint8_t>(bytes)};
            return memory;
        });
    const ReplacedCall unmaps(
        &OpenclFunctions::clEnqueueUnmapMemObject,
        +[](cl_command_queue queue, cl_mem memory, void* mapped, cl_uint count, const cl_event* events,
            cl_event* event) {
            if (const auto found = own_memory.find(memory); found != own_memory.end())
                std::copy_n(found->second.first, found->second.second.size(), found->second.second.data());
            return unmap(queue, memory, mapped, count, events, event);
        });
    const ReplacedCall releases(
        &OpenclFunctions::clReleaseMemObject, +[](cl_mem memory) {
            if (const auto node = own_memory.extract(memory))
                std::copy(node.mapped().second.begin(), node.mapped().second.end(), node.mapped().first);
            return release(memory);
        });
    create = creates.original, unmap = unmaps.original, release = releases.original;
    EXPECT_EQ(gpu(burst), 0);
    EXPECT_TRUE(same_samples(*burst.out, expected));
}

TEST_F(OpenclDevices, SmallGroupsGiveTheSameBytes) {
    const ZelSize size{202, 142};
    const Burst burst = exposures(size), shown(size.width, size.height, 0);
    const std::vector<uint8_t> still = composed(hdr(KO_QV_TARGET_CPU), burst),
                               moving = composed(video(KO_QV_TARGET_REFERENCE_V2, size), shown);
    const SmallGroups limit;
    for (const int samples_at_once : {64, 1}) {
        opencl_device(*context)->samples_at_once = samples_at_once;
        EXPECT_EQ(hdr(KO_QV_TARGET_GPU)(burst), 0);
        EXPECT_TRUE(same_samples(*burst.out, still)) << samples_at_once;
        EXPECT_EQ(video(KO_QV_TARGET_GPU_V2, size)(shown), 0);
        EXPECT_TRUE(same_samples(*shown.out, moving)) << samples_at_once;
    }
}

// Quotients may be 2.5 units of the last place off.
TEST_F(OpenclDevices, RoughDivisionsGiveTheSameBytes) {
    static decltype(::clCreateProgramWithSource)* create;
    static std::set<std::string> rough;
    const ReplacedCall creates(
        &OpenclFunctions::clCreateProgramWithSource,
        +[](cl_context context, cl_uint count, const char** texts, const size_t* sizes, cl_int* code) {
            std::string text = texts[1];
            for (const std::string quotient : {"1 / b", "1 / divisor.high"})
                if (const size_t at = text.find(quotient); at != std::string::npos) {
                    text.replace(at, quotient.size(), "as_float(as_int(" + quotient + ") + 2)");
                    rough.insert(quotient);
                }
            texts[1] = text.c_str();
            return create(context, count, texts, sizes, code);
        });
    create = creates.original;
    const ZelSize size{641, 483};
    for (const int samples_at_once : {64, 1}) {
        opencl_device(*context)->samples_at_once = samples_at_once;
        const Burst bright = exposures(size);
        const std::vector<uint8_t> expected = composed(hdr(KO_QV_TARGET_CPU), bright);
        EXPECT_EQ(hdr(KO_QV_TARGET_GPU)(bright), 0);
        EXPECT_TRUE(same_samples(*bright.out, expected)) << samples_at_once;
        for (const float gain : {4, 32}) {
            const Burst dark = dark_burst(size, gain);
            const std::vector<uint8_t> expected =
                composed(low_light(KO_QV_TARGET_REFERENCE_V2, size, gain), dark);
            EXPECT_EQ(low_light(KO_QV_TARGET_GPU_V2, size, gain)(dark), 0);
            EXPECT_TRUE(same_samples(*dark.out, expected)) << samples_at_once << ", gain " << gain;
        }
    }
    EXPECT_EQ(rough.size(), 2u) << "The kernels divide in other words.";
}
}
