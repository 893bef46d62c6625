// A temporary folder that the library takes for the system's and for that of logs and dumps.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

class SystemFolder {
  public:
    explicit SystemFolder(const std::string& configuration = "") {
        std::error_code missing;
        std::string name = std::filesystem::temp_directory_path(missing) / "ko_qv_XXXXXX";
        if (missing || !mkdtemp(name.data()))
            throw std::runtime_error("No temporary folder can be made: TMPDIR may name another place.");
        path_ = name;
        setenv("KO_QV_SYSTEM_DIR", name.c_str(), 1);
        setenv("KO_QV_DUMP_DIR", name.c_str(), 1);
        if (!configuration.empty()) std::ofstream(path_ / "qv.cfg") << configuration;
    }
    ~SystemFolder() {
        unsetenv("KO_QV_SYSTEM_DIR");
        unsetenv("KO_QV_DUMP_DIR");
        std::filesystem::remove_all(path_);
    }
    SystemFolder(const SystemFolder&) = delete;

    const std::filesystem::path& path() const { return path_; }
    std::string read(const char* file) const {
        std::ifstream stream(path_ / file);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

  private:
    std::filesystem::path path_;
};
