#include "core/log.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "core/configuration.h"
#include "core/error.h"
#include "scenes/system_folder.h"

namespace {
std::string debug_lines, error_lines, info_lines;
const ko_qv_env host = {[](const char* line, void*) { (debug_lines += line) += '\n'; },
                        [](const char* line, void*) { (error_lines += line) += '\n'; },
                        [](const char* line, void*) { (info_lines += line) += '\n'; }};

struct Log : testing::Test {
    void SetUp() override { debug_lines = error_lines = info_lines = ""; }
    void TearDown() override {
        ko_qv_log_deinit();
        clear_switches();
    }
};

TEST_F(Log, LinesCarryWhatTheConfigurationAsksFor) {
    const struct {
        const char *configuration, *text;
    } cases[] = {
        {"log_dest=0\n", "[E][TAG::] 5 frames\n"},
        {"log_dest=0\nprint_level=off\nprint_module_name=off\n", "5 frames\n"},
        {"log_dest=0\nprint_level=\nprint_module_name\nfilename=\n", "[TAG::] 5 frames\n"},
        {"log_dest=0\r\nprint_func_name=on\r\n", "[E][TAG:TestBody:] 5 frames\n"},
        {"log_dest=0\nlog_level=0\n", ""},
    };
    for (const auto& c : cases) {
        const SystemFolder folder(c.configuration);
        ASSERT_TRUE(ko_qv_log_init(ko_qv_read_config(nullptr).log));
        [] { LOG_ERROR("TAG", "%d frames", 5); }();
        LOG_DEBUG("TAG", "beyond the level");
        ko_qv_log_deinit();
        EXPECT_EQ(folder.read("qv.log"), c.text) << c.configuration;
    }
}

TEST_F(Log, FunctionsAreNamedAsTheirCompilersWriteThem) {
    const SystemFolder folder("print_level=off\nprint_module_name=off\nprint_func_name=on\nprint_line=on\n");
    ASSERT_TRUE(ko_qv_log_init(ko_qv_read_config(&host).log));
    for (const char* const function : {"ko_qv_err {anonymous}::made(const Burst&)::<lambda()>",
                                       "ko_qv_err (anonymous namespace)::made(const Burst &)::(lambda)"})
        ko_qv_log(LogLevel::error, "TAG", function, 12, "done");
    EXPECT_EQ(error_lines, "[:made:12] done\n[:made:12] done\n");
}

TEST_F(Log, ErrorsAndSettingsTellTheirLine) {
    const SystemFolder folder("print_level=off\nprint_module_name=off\nprint_line=on\n");
    ASSERT_TRUE(ko_qv_log_init(ko_qv_read_config(&host).log));
    constexpr int line = __LINE__;
    guarded("TAG", [] { require(false, "refused"); });
    log_settings("TAG", {{"radius", 2}});
    EXPECT_EQ(error_lines, "[::" + std::to_string(line + 1) + "] refused\n");
    EXPECT_EQ(info_lines, "[::" + std::to_string(line + 2) + "]   .radius = 2\n");
}

TEST_F(Log, FilesGoWhereTheConfigurationSays) {
    const SystemFolder folder;
    const std::string long_name(200, 'x');
    std::ofstream(folder.path() / "qv.cfg")
        << "log_dest=0\nfilename=" << (folder.path() / long_name).string() << "\r\n";
    ASSERT_TRUE(ko_qv_log_init(ko_qv_read_config(nullptr).log));
    LOG_ERROR("TAG", "here");
    LOG_ERROR("TAG", "with an end of its own\n");
    LOG_ERROR("TAG", "and there");
    EXPECT_EQ(folder.read(long_name.c_str()),
              "[E][TAG::] here\n[E][TAG::] with an end of its own\n[E][TAG::] and there\n");
}

TEST_F(Log, ConfigurationsThatMayNeverEndAreNotRead) {
    const SystemFolder pipe, endless("log_level=5\n" + std::string(70000, '\n'));
    EXPECT_EQ(ko_qv_read_config(nullptr).log.level, LogLevel::info);
    setenv("KO_QV_SYSTEM_DIR", pipe.path().c_str(), 1);
    ASSERT_EQ(mkfifo((pipe.path() / "qv.cfg").c_str(), 0600), 0);
    EXPECT_EQ(ko_qv_read_config(nullptr).log.level, LogLevel::info);
}

TEST_F(Log, HostReceivesLinesByLevel) {
    const SystemFolder folder("log_level=5\nprint_level=off\nprint_module_name=off\n");
    ASSERT_TRUE(ko_qv_log_init(ko_qv_read_config(&host).log));
    LOG_ERROR("", "error");
    LOG_WARNING("", "warning");
    LOG_TRACE("", "trace");
    ko_qv_log_plain("plain");
    EXPECT_EQ(error_lines, "error\n");
    EXPECT_EQ(info_lines, "warning\nplain\n");
    EXPECT_EQ(debug_lines, "trace\n");
    LOG_ERROR("", "%s", std::string(5000, 'x').c_str());
    EXPECT_EQ(error_lines.size(), std::string("error\n").size() + 999 + 1);
}

TEST_F(Log, LinesOfMissingFunctionsGoToTheNext) {
    const SystemFolder folder;
    const ko_qv_env one_function = {host.debug_cb, nullptr, nullptr};
    ASSERT_TRUE(ko_qv_log_init(ko_qv_read_config(&one_function).log));
    LOG_ERROR("TAG", "error");
    LOG_INFO("TAG", "info");
    EXPECT_EQ(debug_lines, "[E][TAG::] error\n[I][TAG::] info\n");
}

TEST_F(Log, SecondLoggerIsRefused) {
    const SystemFolder folder;
    ASSERT_TRUE(ko_qv_log_init(ko_qv_read_config(&host).log));
    EXPECT_FALSE(ko_qv_log_init(ko_qv_read_config(&host).log));
    EXPECT_EQ(error_lines, "[E][KO_QV_LOGGER::] KO_QV_LOGGER: Logger already initialized\n");
}

TEST_F(Log, SwitchesFollowTheKeysThatAreThere) {
    {
        const SystemFolder folder(
            "dump=0x4000\ntimestamp=on\n=skipped\ntimestamp = off\nnonsense\nlog_level=x\n");
        EXPECT_EQ(ko_qv_read_config(nullptr).log.level, LogLevel::info);
    }
    EXPECT_EQ(ko_qv_log_get_dump_mask(), 0x4000u);
    EXPECT_TRUE(ko_qv_log_timestamp_enabled());
    const SystemFolder folder("timestamp==ON\n");   // only "on" is on
    ko_qv_read_config(nullptr);
    EXPECT_EQ(ko_qv_log_get_dump_mask(), 0x4000u);
    EXPECT_FALSE(ko_qv_log_timestamp_enabled());
}
}
