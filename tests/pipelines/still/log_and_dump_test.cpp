#include <gtest/gtest.h>

#include "core/log.h"
#include "core/tuning.h"
#include "pipelines/still/dump.h"
#include "pipelines/still/ull.h"
#include "scenes/qvf.h"
#include "scenes/room.h"
#include "scenes/system_folder.h"
#include "tests/pipelines/still/host.h"

namespace {
constexpr int width = 320, height = 240;

ko_qv_err compose_hdr(ko_qv_context* context, const Burst& burst, std::vector<uint16_t> gamma,
                      int target = KO_QV_TARGET_CPU) {
    const ko_qv_hdr_runtime_config config{gamma.empty() ? nullptr : gamma.data(), {}, uint32_t(gamma.size())};
    ko_qv_hdr* hdr;
    ko_qv_hdr_init(&hdr, context, width, height, nullptr, target);
    const ko_qv_err status = compose(hdr, burst, config);
    ko_qv_hdr_uninit(hdr);
    return status;
}
ko_qv_err hdr(ko_qv_context* context, const Burst& burst) {
    return compose_hdr(context, burst, srgb_table());
}
ko_qv_err hdr_without_gamma(ko_qv_context* context, const Burst& burst) {
    return compose_hdr(context, burst, {});
}
ko_qv_err hdr_on_device(ko_qv_context* context, const Burst& burst) {
    return compose_hdr(context, burst, {}, KO_QV_TARGET_GPU);
}
ko_qv_err hdr_with_long_gamma(ko_qv_context* context, const Burst& burst) {
    return compose_hdr(context, burst, std::vector<uint16_t>(1500, 7));
}
ko_qv_err ull(ko_qv_context* context, const Burst& burst) {
    return compose(context, KO_QV_TARGET_REFERENCE_V2, burst, at_gain(16));
}
ko_qv_err ull_unenhanced(ko_qv_context* context, const Burst& burst) {
    const auto container = qvf(ull_tuning_record, UllTuning{.enhancement_strength = 0});
    const ko_qv_binary_data tuning{container.data(), uint32_t(container.size())};
    return compose(context, KO_QV_TARGET_REFERENCE_V2, burst, at_gain(16), &tuning);
}
ko_qv_err ull_v1(ko_qv_context* context, const Burst& burst) {
    return compose(context, KO_QV_TARGET_CPU, burst, at_gain(16));
}
ko_qv_err ull_on_device(ko_qv_context* context, const Burst& burst) {
    return compose(context, KO_QV_TARGET_GPU_V2, burst, at_gain(16));
}

// Everything in the folder, by name and size, and all texts. The time in names is left out.
std::string contents(const SystemFolder& folder) {
    const std::string time = ko_qv_log_get_timestamp();
    std::string text;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
        std::string name = entry.path().filename();
        if (entry.path().extension() == ".log") text += folder.read(name.c_str());
        if (const size_t at = name.find(time); at != name.npos) name.erase(at, time.size());
        text += "\n" + name + " " + std::to_string(entry.file_size()) + "\n";
    }
    return text;
}

TEST(LogAndDump, TellWhatTheConfigurationAsksFor) {
    const struct {
        const char* configuration;
        ko_qv_err (*compose)(ko_qv_context*, const Burst&);
        std::vector<const char*> expected, missing{};
    } cases[] = {
        {"",
         ull,
         {"[I][KO_QV_WFB::]   .base_frame = 0\n", "[I][KO_QV_WFB::]   .temporal_nr_strength = 0.150000\n",
          "[I][KO_QV_SFNR_LUMA::]   .radius = 4\n", "[I][KO_QV_SFNR_LUMA::]   .use_aux_dirs = 1\n",
          "[I][KO_QV_SFNR_CHROMA::]   .ds_ratio = 2\n", "[I][KO_QV_SFNR_CHROMA::]   .edge_enhancement = 0.1",
          "[I][KO_QV_SCE::]   .roi_ratio = 4\n", "[E][QVF_parser::] Binary data is null pointer.\n"},
         {" data (0x"}},
        {"", ull_unenhanced, {"enhancement_strength = 0\n", "[I][KO_QV_SCE::]   .roi_ratio = 4\n"}},
        {"log_level=5\n",
         ull,
         {" for 3 input frames.\n", "[T][KO_QV_ULL::] Input pv frame 2 data (0x",
          "[T][KO_QV_ULL::] Output frame data (0x", ", width (320), height (240), format (0)\n"}},
        {"log_level=5\n",
         hdr,
         {"[T][KO_QV_HDR::] HDR handle (0x", "Input frame 0 data (0x", "Output pv frame data (0x"}},
        {"print_func_name=on\n", hdr, {"[I][KO_QV_HDR_CPU:ko_qv_hdr_compose:] HDR done!\n"}, {"operator"}},
        {"dump=1\n",
         hdr,
         {"_pyramid_01_320x360_P400.yuv 115200\n", "_pyramid_02_", "_pyramid_03_",
          "_pyramid_04_320x360_P400.yuv 115200\n"}},
        {"dump=110\n", hdr, {"_input_aligned_03_320x240.ppm 230415\n", "histogram[2] = {\n"}, {"deghost"}},
        {"dump=20\n", hdr, {"_deghost_01_", "_deghost_02_"}, {"_deghost_03_", "aligned"}},
        {"dump=202\n", hdr, {"_input_pv_03_", "_output_qv_320x240.ppm 230415\n"}, {"_Postview_"}},
        {"dump=400\n", hdr, {"_Postview_"}, {"_input_", "_output_"}},
        {"dump=1000\n",
         hdr_on_device,
         {"_chromaproc_in_01_320x240.ppm 230415\n", "_chromaproc_in_03_", "_chromaproc_out_"},
         {"deghost", "lumaproc"}},
        {"dump=800\n", hdr_on_device, {"_lumapyr_01_", "_lumapyr_03_", "_lumaproc_"}, {"chromaproc"}},
        {"dump=2000\n", hdr_with_long_gamma, {"gamma_.log 16875\n"}},
        {"dump=2000\n", hdr_without_gamma, {"HDR done!"}, {"gamma_"}},
        {"dump=20\n", ull_on_device, {"_SFNR_Y_OUT_320x240_P420.yuv 115200\n"}, {"INPUT", "WFB_OUT", "_UV_"}},
        {"dump=40\n",
         ull_on_device,
         {"_SFNR_UV_OUT_"},
         {"INPUT", "WFB_OUT", "_Y_OUT", "SCE_OUT", "warp_params"}},
        {"dump=800\n", hdr, {"_lumaproc_320x240.pgm 76815\n"}, {"lumaproc_in", "lumaproc_out", "ppm"}},
        {"dump=c8\n",
         ull_on_device,
         {"_INPUT_WARPED_", "_SFNR_UV_OUT_", "_SCE_OUT_"},
         {"WFB_OUT", "SFNR_Y_OUT", "motion"}},
        {"dump=10\n", ull_on_device, {"_WFB_OUT_"}, {"INPUT", "_UV_", "SCE_OUT"}},
        {"dump=1\n", ull, {"_INPUT_320x240_P420_03.yuv", "_WFB_OUT_", "_SCE_OUT_"}, {"_PV_"}},
        {"timestamp=on\n",
         hdr,
         {" InitInOut (01): 00000000 consumed ", " Multires+alignment (02)", " Warping (03)"}},
        {"timestamp=on\n", ull, {" Multires (00)", " AlignEst (01)", " Warping (02)", " SCE (05)"}},
    };
    const Burst burst = bracket(Room(width, height, 3), identity, identity, 0, 1);
    for (const auto& c : cases) {
        const SystemFolder folder("log_dest=0\n" + std::string(c.configuration));
        ko_qv_context* context;
        ko_qv_init(&context, nullptr, nullptr, nullptr);
        EXPECT_EQ(c.compose(context, burst), 0);
        ko_qv_uninit(context);
        const std::string found = contents(folder);
        for (const char* text : c.expected)
            EXPECT_NE(found.find(text), found.npos) << c.configuration << text << "\nin\n" << found;
        for (const char* text : c.missing)
            EXPECT_EQ(found.find(text), found.npos) << c.configuration << text << "\nin\n" << found;
    }
}

TEST(LogAndDump, FilesGoToTheFolderThatTheConfigurationNames) {
    const Burst burst = bracket(Room(width, height, 3), identity, identity, 0, 1);
    const SystemFolder dumps;
    const std::string there = "dirname=" + dumps.path().string() + "\n";
    const struct {
        const char* name;
        std::string configuration;
        int files;
    } cases[] = {{"without a log", there, 0},
                 {"a missing folder", "log_dest=0\ndirname=/nowhere/at/all\n", 0},
                 {"a folder", "log_dest=0\n" + there, 4}};
    for (const auto& [name, configuration, files] : cases) {
        const SystemFolder folder("dump=2908\n" + configuration);
        ko_qv_context* context;
        ko_qv_init(&context, nullptr, nullptr, nullptr);
        EXPECT_EQ(hdr(context, burst), 0) << name;
        ko_qv_uninit(context);
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dumps.path()), {}), files) << name;
    }
}

// Pyramids of such a narrow picture can't be dumped.
TEST(LogAndDump, ADumpThatFailsDoesNotCostThePicture) {
    const Burst burst = bracket(Room(80, 300, 3), identity, identity, 0, 1);
    const SystemFolder folder("log_dest=0\ndump=1\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    EXPECT_EQ(hdr(context, burst), 0);
    ko_qv_uninit(context);
}

TEST(LogAndDump, ErrorsNameTheFunctionThatTheHostCalled) {
    const SystemFolder folder("log_dest=0\nprint_func_name=on\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    const Homography left = camera_motion(width, height, -100, 0),
                     right = camera_motion(width, height, 100, 0);
    EXPECT_EQ(hdr(context, bracket(Room(width, height, 3), left, right, 0, 1)), KO_QV_ERR_GENERAL);
    ko_qv_uninit(context);
    const std::string log = folder.read("qv.log");
    EXPECT_NE(log.find("[E][KO_QV_HDR_CPU:ko_qv_hdr_compose:]"), log.npos) << log;
}

// The third frame moved too far.
Burst shaken_burst() { return noisy_burst({width, height}, {0, 4, 60}, 16); }

TEST(LogAndDump, TellHowFramesOfABurstMoved) {
    const Burst burst = shaken_burst();
    for (const auto compose : {ull, ull_v1, ull_on_device}) {
        const SystemFolder folder("log_dest=0\ndump=4\n");
        ko_qv_context* context;
        ko_qv_init(&context, nullptr, nullptr, nullptr);
        EXPECT_EQ(compose(context, burst), 0);
        ko_qv_uninit(context);
        const std::string found = contents(folder);
        for (const char* text :
             {"Warping skipped for 3. frame.\n", "motion_params[0] = {", "motion_params[1] = {"})
            EXPECT_NE(found.find(text), found.npos) << text << "\nin\n" << found;
        EXPECT_EQ(found.find("Warping skipped for 2."), found.npos) << found;
    }
}

// The files of the latest picture, by name without the time in it
std::map<std::string, std::string> dumps(const SystemFolder& folder) {
    const std::string time = ko_qv_log_get_timestamp();
    std::map<std::string, std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
        const std::string name = entry.path().filename();
        if (const size_t at = name.find(time); at != name.npos)
            files[std::string(name).erase(at, time.size())] = folder.read(name.c_str());
    }
    return files;
}

TEST(LogAndDump, DevicesShowTheirStepsAsTheProcessorDoes) {
    const Burst exposures = bracket(Room(width, height, 3), camera_motion(width, height, 3, 1),
                                    camera_motion(width, height, -2, 1), 0, 1),
                burst = shaken_burst();
    const struct {
        const char* configuration;
        const Burst& frames;
        ko_qv_err (*on_processor)(ko_qv_context*, const Burst&);
        ko_qv_err (*on_device)(ko_qv_context*, const Burst&);
        size_t files;
    } cases[] = {{"log_dest=0\ndump=b30\n", exposures, hdr_without_gamma, hdr_on_device, 8},
                 {"log_dest=0\ndump=3ff\n", burst, ull, ull_on_device, 15}};
    for (const auto& c : cases) {
        const auto dumped = [&](const auto& compose) {
            const SystemFolder folder(c.configuration);
            ko_qv_context* context;
            ko_qv_init(&context, nullptr, nullptr, nullptr);
            EXPECT_EQ(compose(context, c.frames), 0);
            ko_qv_uninit(context);
            return dumps(folder);
        };
        const auto expected = dumped(c.on_processor);
        auto found = dumped(c.on_device);
        EXPECT_EQ(expected.size(), c.files) << c.configuration;
        for (const auto& [name, bytes] : expected) EXPECT_TRUE(found[name] == bytes) << name;
    }
}

TEST(LogAndDump, StepsOnDevicesLastUntilTheirKernelsAreDone) {
    const SystemFolder folder("log_dest=0\ntimestamp=on\nocl_kernel_profile=on\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    EXPECT_EQ(ull_on_device(context, shaken_burst()), 0);
    ko_qv_uninit(context);
    const std::string log = folder.read("qv.log");
    size_t at = 0;
    for (const char* text : {"(engines/registration/warp: ", " ImageRegistration (01)",
                             "(engines/merge/blend: ", " WFB (02)", "(engines/enhance/denoise_luma: ",
                             " SFNR-Y (03)", "(engines/enhance/denoise_chroma: ", " SFNR-UV (04)"}) {
        at = log.find(text, at);
        ASSERT_NE(at, log.npos) << text << "\nin\n" << log;
    }
}

TEST(LogAndDump, GammaTablesAreReadableAsText) {
    const SystemFolder folder("log_dest=0\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    ko_qv_log_gamma(std::vector<uint16_t>(17, 65535));
    std::string expected = "# gamma = {\n#   ";
    for (int i = 0; i < 16; ++i) expected += "   65535,";
    expected += "\n# };\n\n";
    for (int i = 0; i < 17; ++i) expected += "65535\n";
    EXPECT_EQ(folder.read(("gamma_" + ko_qv_log_get_timestamp() + ".log").c_str()), expected);
    ko_qv_uninit(context);
}
}
