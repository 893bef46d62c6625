#include "pipelines/still/ipu/program.h"

#include <string>
#include <utility>

#include "core/log.h"

static constexpr char tag[] = "KO_QV_FW_INIT";

const char* ko_qv_isp_firmware_name(const ko_qv_acceleration_api& unit, IpuProgramId id) {
    static constexpr const char* names[][2] = {{"multires_v2_vrk21_47193", "multires_v2_vrk21_47192q5"},
                                               {"warping_v2_vrk21_47193", "warping_v2_vrk21_47192q5"},
                                               {"deghosting_v2_vrk21_47193", "deghosting_v2_vrk21_47192q5"},
                                               {"lumaproc_vrk21_47193", "lumaproc_vrk21_47192q5"},
                                               {"chromaproc_vrk21_47193", "chromaproc_vrk21_47192q5"},
                                               {"mfnr_vrk21_47193", "mfnr_vrk21_47192q5"},
                                               {"warping_v2_em_vrk21_47193", "warping_v2_em_vrk21_47192q5"},
                                               {"mfnr_em_vrk21_47193", "mfnr_em_vrk21_47192q5"},
                                               {"sce_em_vrk21_47193", "sce_em_vrk21_47192q5"}};
    if (unit.isp_version_major != 2 || unit.isp_version_minor != 1) return nullptr;
    const bool is_47193 =
        unit.isp_platform == 47193 || (unit.isp_platform == 58206 && unit.isp_platform_revision == 0);
    return names[static_cast<int>(id)][!is_47193];
}

void require_ipu_programs(const ko_qv_context* context) {
    if (!context || !context->acceleration)
        throw Error(KO_QV_ERR_GENERAL, "The host has no functions for the image-processing unit.");
    if (!ko_qv_isp_firmware_name(*context->acceleration, IpuProgramId::pyramids))
        throw Error(KO_QV_ERR_GENERAL, "There are no programs for this image-processing unit.");
}

static void demand(bool is_done, const char* problem, const char* program) {
    if (!is_done) throw Error(KO_QV_ERR_GENERAL, (std::string(problem) + " " + program).c_str());
}

static thread_local int refused;
int refused_releases() { return refused; }

static void note_release(bool is_done, const char* problem, uint32_t what) {
    if (is_done) return;
    LOG_ERROR(tag, "%s %u", problem, what);
    ++refused;
}

IpuMapping::IpuMapping(const ko_qv_context* context, const void* memory, uint32_t size) {
    const ko_qv_acceleration_api& unit = *context->acceleration;
    uint32_t address = 0;
    if (unit.map_memory(unit.host_handle, const_cast<void*>(memory), size, &address) || !address)
        throw Error(KO_QV_ERR_GENERAL, "Failed to map memory for the image-processing unit.");
    mapping_ = {&unit, {address, size}};
}

void IpuMapping::Unmap::operator()(const ko_qv_acceleration_api* unit) const {
    note_release(!unit->unmap_memory(unit->host_handle, address, size), "Failed to unmap", address);
}

void LoadedIpuProgram::Unload::operator()(const ko_qv_acceleration_api* unit) const {
    const int32_t result = unit->unload_firmware(unit->host_handle, firmware);
    note_release(is_lasting ? !result : result >= 0, "Failed to unload firmware", firmware);
}

IpuProgram::IpuProgram(const ko_qv_context* context, IpuProgramId id, uint32_t parameters, uint32_t tables)
    : context_(context),
      parameters_(unit_memory<uint8_t>(context, parameters)),
      tables_(tables ? unit_memory<uint8_t>(context, tables) : nullptr),
      id_(id) {}

LoadedIpuProgram IpuProgram::load() {
    const ko_qv_acceleration_api& unit = *context_->acceleration;
    void* const host = unit.host_handle;
    const char* const name = ko_qv_isp_firmware_name(unit, id_);
    if (!std::exchange(is_open_, false)) binary_ = unit.open_firmware(name, &binary_size_);
    demand(binary_, "Failed to open firmware", name);

    const bool is_lasting = id_ >= IpuProgramId::lasting_warping;
    uint32_t firmware = 0;
    demand(is_lasting ? !unit.load_extension(host, binary_, binary_size_, &firmware, 3)
                      : unit.load_firmware(host, binary_, binary_size_, &firmware) >= 0,
           "Failed to load firmware", name);
    LoadedIpuProgram loaded{name, {&unit, {firmware, is_lasting}}, {}, {}};

    const auto map = [&](const UnitMemory<uint8_t>& memory, int index) {
        const uint32_t size = memory.get_deleter().size;
        IpuMapping mapping(context_, memory.get(), size);
        demand(!unit.set_firmware_arg(host, firmware, index, mapping.address(), size),
               "Failed to set mapped firmware arguments for", name);
        return mapping;
    };
    loaded.parameters = map(parameters_, 1);
    if (tables_) loaded.tables = map(tables_, 2);
    return loaded;
}

IpuRun IpuProgram::start() {
    LoadedIpuProgram loaded = load();
    IpuHeader& header = *reinterpret_cast<IpuHeader*>(parameters_.get());
    header = {0, 0, loaded.parameters.address()};
    const auto& [unit, unload] = std::pair(loaded.program.get(), loaded.program.get_deleter());
    demand(unit->start_firmware(unit->host_handle, unload.firmware) >= 0, "Failed to start firmware",
           loaded.name);
    is_open_ = true;
    return {std::move(loaded), header};
}

void IpuProgram::run(const LoadedIpuProgram& lasting) const {
    IpuHeader& header = *reinterpret_cast<IpuHeader*>(parameters_.get());
    header = {0, 0, lasting.parameters.address()};
    const ko_qv_acceleration_api& unit = *context_->acceleration;
    const uint32_t firmware = lasting.program.get_deleter().firmware;
    const auto enable = [&](int32_t on) {
        return unit.set_extension_enable(unit.host_handle, firmware, on) >= 0;
    };
    const bool was_started = enable(0) && enable(1);
    const bool is_done = was_started && unit.wait_for_extension(unit.host_handle, firmware) >= 0;
    const bool was_stopped = was_started && enable(0);
    demand(is_done && was_stopped && header.completed == 1, "Failed to run firmware", lasting.name);
}

IpuRun::IpuRun(LoadedIpuProgram program, const IpuHeader& header)
    : program_(std::move(program)),
      header_(header),
      running_(program_.program.get(), {program_.program.get_deleter().firmware}) {}

void IpuRun::Wait::operator()(const ko_qv_acceleration_api* unit) const {
    unit->wait_for_firmware(unit->host_handle, firmware);
}

void IpuRun::wait() {
    const uint32_t firmware = running_.get_deleter().firmware;
    const ko_qv_acceleration_api* const unit = running_.release();
    demand(unit->wait_for_firmware(unit->host_handle, firmware) >= 0, "Failed while waiting on firmware",
           program_.name);
    demand(header_.completed, "Firmware stalled:", program_.name);
}
