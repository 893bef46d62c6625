// Runs programs of the camera's image-processing unit (IPU), through the functions that the host has for it.
// What the host refuses is an Error.
#pragma once
#include "core/context.h"
#include "core/error.h"
#include "core/memory.h"

enum class IpuProgramId {
    pyramids,
    warping,
    deghosting,
    luma,
    chroma,
    blend,             // no pipeline runs this one
    lasting_warping,   // from here on they stay loaded
    lasting_blend,
    lasting_enhancement
};
// Null where the unit has no such programs
const char* ko_qv_isp_firmware_name(const ko_qv_acceleration_api& unit, IpuProgramId id);
// Throws where the host has no unit, or one without programs.
void require_ipu_programs(const ko_qv_context* context);

// Memory that the unit sees, too, as long as this lives
class IpuMapping {
  public:
    IpuMapping() = default;
    IpuMapping(const ko_qv_context* context, const void* memory, uint32_t size);
    uint32_t address() const { return mapping_.get_deleter().address; }   // the unit's, never 0

  private:
    struct Unmap {
        uint32_t address, size;
        void operator()(const ko_qv_acceleration_api* unit) const;
    };
    std::unique_ptr<const ko_qv_acceleration_api, Unmap> mapping_;
};

// How often a host failed to take back a mapping or a program from this thread. The work goes on without.
int refused_releases();
// Calls release(), and throws where that happened.
template <class Release> void release_whole(const Release& release) {
    const int before = refused_releases();
    release();
    if (refused_releases() != before)
        throw Error(KO_QV_ERR_GENERAL, "The host didn't take back all that the image-processing unit used.");
}

// A program that the host has loaded, and the memory that it reads; let go in reverse order
struct LoadedIpuProgram {
    struct Unload {
        uint32_t firmware;
        bool is_lasting;
        void operator()(const ko_qv_acceleration_api* unit) const;
    };
    const char* name;
    std::unique_ptr<const ko_qv_acceleration_api, Unload> program;
    IpuMapping parameters, tables;
};

// What the parameters of every program begin with
struct IpuHeader {
    uint32_t reserved;
    uint32_t completed;   // becomes 1 when the program has done its work
    uint32_t own_address;
};

// A program at work. The destructor waits for it.
class IpuRun {
  public:
    IpuRun(LoadedIpuProgram program, const IpuHeader& header);
    void wait();   // for the result

  private:
    struct Wait {
        uint32_t firmware;
        void operator()(const ko_qv_acceleration_api* unit) const;
    };
    LoadedIpuProgram program_;
    const IpuHeader& header_;
    std::unique_ptr<const ko_qv_acceleration_api, Wait> running_;
};

class IpuProgram {
  public:
    IpuRun start();

  protected:
    IpuProgram(const ko_qv_context* context, IpuProgramId id, uint32_t parameters, uint32_t tables);
    LoadedIpuProgram load();
    void run(const LoadedIpuProgram& lasting) const;

    const ko_qv_context* const context_;
    const UnitMemory<uint8_t> parameters_, tables_;   // the latter may be null

  private:
    const IpuProgramId id_;
    void* binary_;   // the host's
    uint32_t binary_size_;
    bool is_open_ = false;   // A program is opened once, but anew after a run that didn't start.
};

// A program with its types: `Parameters` is one of parameters.h, and names its tables.
template <class Parameters> class IpuStage : public IpuProgram {
  public:
    using Tables = typename Parameters::Tables;
    explicit IpuStage(const ko_qv_context* context, IpuProgramId id = Parameters::program)
        : IpuProgram(context, id, sizeof(Parameters), std::is_empty_v<Tables> ? 0 : sizeof(Tables)) {}

    Parameters& parameters() const { return *reinterpret_cast<Parameters*>(parameters_.get()); }
    Tables& tables() const { return *reinterpret_cast<Tables*>(tables_.get()); }
};

// A program that stays loaded, to run as often as needed
template <class Parameters> class LastingIpuStage : public IpuStage<Parameters> {
  public:
    using IpuStage<Parameters>::IpuStage;
    void run() const { IpuProgram::run(loaded_); }

  private:
    const LoadedIpuProgram loaded_ = IpuProgram::load();
};
