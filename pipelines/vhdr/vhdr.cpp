#include "pipelines/vhdr/vhdr.h"

#include "core/configuration.h"
#include "core/dump.h"
#include "core/error.h"
#include "core/frame.h"
#include "core/log.h"
#include "core/timer.h"

static constexpr char tag[] = "KO_QV_VHDR_v2";

// Bits of the dump mask
enum : uint32_t { dump_inputs = 0x1, dump_merged = 0x4, dump_output = 0x8 };
static bool is_on(uint32_t bit) { return ko_qv_log_get_dump_mask() & bit; }

// Red, green and blue; rows are a multiple of 128 bytes long.
static void log_merged(const std::array<Plane<const uint16_t>, 3>& colours) {
    const size_t length = round_up(colours[0].width, 64), height = colours[0].height;
    std::vector<uint16_t> samples(3 * length * height);
    auto to = samples.begin();
    for (const Plane<const uint16_t>& colour : colours)
        for (int y = 0; y < colour.height; ++y, to += length) std::copy_n(colour.row(y), colour.width, to);
    log_bytes("DUMP_HDR_MERGE_OUTPUT.bin", samples.data(), 2 * samples.size());
}

// Where the body fails, the log tells why, and then what that means. The host gets `status`, or that of the
// reason.
template <class Body> static void attempt(const char* meaning, const Body& body, ko_qv_err status = 0) {
    if (const ko_qv_err reason = guarded(tag, body, "vhdr_compose"))
        throw Error(status ? status : reason, meaning);
}

void ko_qv_vhdr::compose(const ExposurePair& frames, const VideoPicture& picture) {
    const std::unique_ptr<VhdrComposition> pair = target_(frames, picture);
    attempt("GAE multires engine process failed!", [&] { pair->build_pyramids(settings.exposure_ratio); });
    HalfPixels motion;
    attempt("VME based GAE engine process failed!", [&] { motion = motion_.find(*pair, settings.motion); });
    // Whoever reads the log knows its sentences, so they stay. But "HDR merge" tells that aligning failed,
    // and "GTM" that merging or tone mapping did.
    attempt("HDR merge engine process failed!",
            [&] { pair->align(motion, merge_limits(settings.merge, settings.exposure_ratio)); });
    if (is_on(dump_merged)) log_merged(pair->merged());
    attempt("GTM engine process failed!", [&] {
        pair->merge_and_map_tones(tone_curves(settings.tones));
        pair->finish();
    });
}

static VhdrTarget target_for(int target, ko_qv_context& context, ZelSize size) {
    switch (target) {
        case KO_QV_TARGET_REFERENCE:
        case KO_QV_TARGET_REFERENCE_V2: return vhdr_cpu();
        case KO_QV_TARGET_GPU_V2: return vhdr_opencl(context, size);
    }
    ko_qv_log_plain("Target device not supported.\n");
    throw Error(KO_QV_ERR_ARGUMENT, "Failed to find operations for the specified target.");
}

ko_qv_err ko_qv_vhdr_v2_init(ko_qv_vhdr** vhdr, ko_qv_context* context, int32_t width, int32_t height,
                             const ko_qv_binary_data*, int32_t target) {
    const StepTimer timer("ko_qv_vhdr_v2_init", 1);
    if (vhdr) *vhdr = nullptr;
    return guarded(tag, [&] {
        require(vhdr, "NULL pointer passed as argument to function.");
        require(context, "QV context not set.");
        require(width > 1 && height > 1 && width % 2 == 0 && height % 2 == 0,
                "Both sides are even, and at least 2.");
        const ZelSize size{width, height};
        *vhdr = new ko_qv_vhdr(target_for(target, *context, size), size);
    });
}

ko_qv_err ko_qv_vhdr_v2_uninit(ko_qv_vhdr* vhdr) {
    return guarded(tag, [&] {
        require(vhdr, "VHDR instance not set.");
        delete vhdr;
    });
}

static void ko_qv_vhdr_check_frames(ZelSize size, const ko_frame* out, const ko_frame* in) {
    const auto fits = [&](const ko_frame& frame) { return same({frame.width, frame.height}, size); };
    const auto require_format = [](const ko_frame& frame, int format, const char* which, const char* name) {
        if (frame.format != format)
            throw Error(KO_QV_ERR_ARGUMENT,
                        ("Unsupported " + std::string(which) + " frame format (" +
                         std::to_string(frame.format) + "), only " + name + " 16bpp acceptable\n")
                            .c_str());
    };
    require(out && in, "NULL pointer passed as function argument.");
    for (int i = 0; i < 2; ++i) require_format(in[i], ko_frame_format_nv12_16, "input", "NV12");
    require_format(*out, ko_frame_format_yuv420_16, "output", "YUV420 planar");
    require(fits(in[0]) && fits(in[1]),
            "Some of the input frames is not of the dimensions specified in vHDR init time\n");
    require(fits(*out), "Output frames is not of the dimensions specified in vHDR init time\n");
}

static std::array<Plane<uint16_t>, 3> planes_of(const ko_frame& frame) {
    std::array<Plane<uint16_t>, 3> planes{};
    const View<uint8_t> view = view_of(frame);
    for (int i = 0; i < 3; ++i) {
        const auto [data, width, height, stride] = view.planes[i];
        require(reinterpret_cast<uintptr_t>(data) % 2 == 0 && stride % 2 == 0,
                "Samples of 16 bits lie at even addresses.");
        planes[i] = {reinterpret_cast<uint16_t*>(data), width / 2, height, stride};
    }
    return planes;
}
static Nv12<const uint16_t> exposure_of(const ko_frame& frame) {
    const auto [luma, chroma, none] = planes_of(frame);
    return {luma, chroma};
}

// The whole block. Where its size isn't stated, it ends with the last sample.
static void log_frame(const char* name, const ko_frame& frame) {
    const auto planes = planes_of(frame);
    const Plane<uint16_t>& last = planes[2].data ? planes[2] : planes[1];
    const int64_t samples = last.row(last.height - 1) + last.width - planes[0].data;
    log_bytes(name, frame.data, frame.size ? frame.size : 2 * samples);
}

ko_qv_err ko_qv_vhdr_v2_compose(ko_qv_vhdr* vhdr, ko_frame* out, const ko_frame* frames,
                                const ko_vhdr_config* config) {
    const StepTimer timer("vhdr_compose");
    return guarded(tag, [&] {
        require(vhdr, "VHDR instance not set.");
        ExposurePair pair;
        VideoPicture picture;
        attempt(
            "Input/output frames check failed.",
            [&] {
                ko_qv_vhdr_check_frames(vhdr->size, out, frames);
                pair = {exposure_of(frames[0]), exposure_of(frames[1])};
                const auto [luma, u, v] = planes_of(*out);
                picture = {luma, u, v};
            },
            KO_QV_ERR_GENERAL);
        attempt(
            "Failed to set vHDR config.", [&] { vhdr->settings.apply(config); }, KO_QV_ERR_GENERAL);
        if (ko_qv_log_vhdr_compose_enabled()) print_config_params_tolog(vhdr->settings);

        if (is_on(dump_inputs)) {
            log_frame("DUMP_INPUT_IMAGES_0.bin", frames[0]);
            log_frame("DUMP_INPUT_IMAGES_1.bin", frames[1]);
        }
        attempt("Failed to perform vHDR compose operation", [&] { vhdr->compose(pair, picture); });
        if (is_on(dump_output)) log_frame("DUMP_GTM_OUTPUT.bin", *out);
    });
}
