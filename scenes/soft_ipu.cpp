#include "scenes/soft_ipu.h"

#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <set>
#include <stdexcept>
#include <thread>

#include "core/blocks.h"
#include "engines/merge/deghost.h"
#include "engines/registration/pyramid.h"
#include "pipelines/still/ipu/parameters.h"
#include "platform/memory.h"
#include "platform/parallel.h"
#include "spare/sce_ipu.h"
#include "spare/warp_ref.h"
#include "zel/core/cpu.h"

bool is_much_white(Frame picture) {
    const ZelSize size = size_in_blocks(picture);
    const int step = 1 + size.height / 128;   // A hundred rows tell enough.
    int white = 0, all = 0;
    for (int row = 0; row < size.height; row += step)
        for (int first = 0; first < size.width; first += samples_at_once) {
            uint8_t rgb[3][4][samples_at_once];
            load_rgb(const_nv12(picture), whole_numbers, first, row, rgb);
            const int blocks = min(samples_at_once, size.width - first);
            all += 4 * blocks;
            for (int pixel = 0; pixel < 4; ++pixel)
                for (int i = 0; i < blocks; ++i)
                    white += min(min(rgb[0][pixel][i], rgb[1][pixel][i]), rgb[2][pixel][i]) >= cut_off;
        }
    return white > all / 50;
}

namespace {
// The host's memory, at the unit's addresses
class Memory {
  public:
    uint32_t map(void* block, uint32_t size) {
        const std::scoped_lock lock(mutex_);
        constexpr uint32_t page = 4096;
        uint64_t address = page;   // the lowest with enough room
        for (const auto& [begin, range] : ranges_) {
            if (begin >= address + size) break;
            address = round_up(uint64_t{begin} + range.size, page);
        }
        if (!size || address + size > UINT32_MAX) return 0;
        ranges_[address] = {static_cast<uint8_t*>(block), size};
        return address;
    }
    bool unmap(uint32_t address, uint32_t size) {
        const std::scoped_lock lock(mutex_);
        const auto found = ranges_.find(address);
        if (found == ranges_.end() || found->second.size != size) return false;
        ranges_.erase(found);
        return true;
    }
    int count() const { return ranges_.size(); }

    uint8_t* at(uint32_t address, uint64_t size) const {
        const std::scoped_lock lock(mutex_);
        const auto after = ranges_.upper_bound(address);
        if (after == ranges_.begin()) throw std::out_of_range("unmapped");
        const auto& [begin, range] = *std::prev(after);
        if (address - begin + size > range.size) throw std::out_of_range("unmapped");
        return range.block + (address - begin);
    }
    Nv12<uint8_t> picture(uint32_t address, const IpuGeometry& g) const {
        return g.at(at(address, uint64_t{g.stride} * (g.rows() - 1) + g.width));
    }
    // Programs may use this memory. These work without it.
    void offer(uint32_t address, uint64_t size) const {
        uint8_t* const block = at(address, size);
        if (spoils) std::memset(block, 0xA5, size);
    }
    // Those that a program uses at once lie beside each other.
    void offer_apart(const std::array<uint32_t, 4>& addresses, uint64_t size) const {
        for (const uint32_t a : addresses) {
            offer(a, size);
            for (const uint32_t b : addresses)
                if (a < b && b < a + size) throw std::out_of_range("overlapping");
        }
    }
    std::atomic<bool> spoils = false;
    mutable std::set<uint32_t> warped;   // pictures of a burst, until they are blended

  private:
    struct Range {
        uint8_t* block;
        uint32_t size;
    };
    std::map<uint32_t, Range> ranges_;
    mutable std::mutex mutex_;
};

void make_pyramids(const Memory& memory, const PyramidParameters& p,
                   const PyramidParameters::Tables& tables) {
    parallel_for(p.count, [&](int i) {
        std::array<uint8_t, 256> tones;
        tables.tones[i].read(tones);
        const int stride = p.picture.stride, rows = p.picture.rows();
        const Plane<uint8_t> pyramid{memory.at(p.pyramids[i], uint64_t(stride) * rows), stride, rows, stride};
        ko_qv_build_multires_pyramid(memory.picture(p.pictures[i], p.picture).luma, p.levels, pyramid,
                                     &tones);
    });
}

void warp(const Memory& memory, const WarpingParameters& p, const WarpingParameters::Tables&) {
    memory.offer(p.padded_picture, uint64_t{p.padded.stride} * p.padded.rows());
    for (uint32_t i = 0; i < p.count; ++i) {
        const Nv12<uint8_t> picture = memory.picture(p.pictures[i], p.picture);
        const ko_qv_warp_descr grid(nullptr, picture.luma.size());
        const uint32_t size = grid.x_coords.get_deleter().size;
        std::memcpy(grid.x_coords.get(), memory.at(p.x_coords[i], size), size);
        std::memcpy(grid.y_coords.get(), memory.at(p.y_coords[i], size), size);
        warp_blocks(picture, grid, 2, picture);
    }
}

void warp_burst(const Memory& memory, const WarpingParameters& p, const WarpingParameters::Tables& tables) {
    warp(memory, p, tables);
    memory.warped = {p.pictures, p.pictures + p.count};
}

void remove_ghosts(const Memory& memory, const DeghostingParameters& p,
                   const DeghostingParameters::Tables& tables) {
    parallel_for(p.count, [&](int i) {
        // Gains were divided by the area of their windows, and rounded down.
        const auto gain = [](uint32_t divided, int area, int scale) -> uint8_t {
            return (divided * area + scale - 1) / scale;
        };
        const auto thresholds = [i](const DeghostingParameters::Range& range) {
            return DeghostSettings::Thresholds{uint8_t(range.low[i]), uint8_t(range.high[i])};
        };
        DeghostParams params{};
        DeghostSettings& s = params.settings;
        s.luma_erosion_gain = gain(p.luma_erosion[i], 9, 512);
        s.chroma_erosion_gain = gain(p.chroma_erosion[i], 9, 512);
        s.luma_dilation_gain = gain(p.luma_dilation[i], 81, 4096);
        s.chroma_dilation_gain = gain(p.chroma_dilation[i], 81, 4096);
        params.tables.use_exclusion_mask = p.use_exclusion_mask[i];
        params.tables.luma_ramp = thresholds(p.luma).weights();
        params.tables.chroma_ramp = thresholds(p.chroma).weights();
        params.motion = no_motion;
        params.tables.white_start = 255;
        const Nv12<const uint8_t> reference = memory.picture(p.reference[i], p.picture);
        allow_beside_white(params.tables, is_much_white(reference));
        for (int c = 0; c < 3; ++c) {
            auto& match = params.tables.match[c];
            tables.match[i][c].read(match);
            const auto [low, high] = thresholds(p.comparable[c]);
            params.tables.mapped_range[c] = ghost_range(match, low, high);
        }
        const Nv12<uint8_t> result = memory.picture(p.results[i], p.picture);
        copy(memory.picture(p.pictures[i], p.picture), result);
        ko_qv_deghost_host(reference, params, Arithmetic::whole_numbers, result);
    });
}

void fuse_luma(const Memory& memory, const LumaParameters& p, const LumaParameters::Tables& tables) {
    ExposureWeights weights;
    tables.dark.read(weights.dark);
    tables.middle.read(weights.middle);
    weights.sharpen_levels = p.sharpen_levels;
    weights.sharpness = p.sharpness;
    Exposures exposures;
    const uint64_t room = uint64_t{p.picture.stride} * (3 * p.picture.height / 4);
    for (int i = 0; i < 3; ++i) exposures[i] = memory.picture(p.pictures[i], p.picture).luma;
    const std::array places{p.pyramids[0], p.pyramids[1], p.pyramids[2], p.result_pyramid};
    memory.offer_apart(places, room);
    const LumaPyramids pyramids = ko_qv_luma_processing_host(exposures, weights, Arithmetic::whole_numbers,
                                                             memory.picture(p.result, p.picture).luma);
    const int stride = p.picture.stride, rows = 3 * p.picture.height / 4;
    for (int i = 0; i < 4; ++i) {
        const Plane<uint8_t> shown{memory.at(places[i], room), stride, rows, stride};
        std::memset(shown.data, 0, room);
        for (const ZelRect& level : luma_pyramid_layout(exposures[0].size()).levels)
            if (level.x + level.width <= stride && level.y + level.height <= rows)
                copy(pyramids[i]->part(level), shown.part(level));
    }
}

void blend_chroma(const Memory& memory, const ChromaParameters& p, const ChromaParameters::Tables& tables) {
    ChromaBlendSettings settings;
    for (int i = 0; i < 2; ++i)
        settings.stages[i] = {p.ramp_start[i], p.ramp_end[i], p.weight_low[i], p.weight_high[i]};
    GammaCurves gamma;
    tables.linear.read(gamma.linear);
    tables.codes.read(gamma.codes);
    const auto exposure = [&](int i) -> Frame { return memory.picture(p.pictures[i], p.picture); };
    ko_qv_chroma_blend_host(std::array{exposure(0), exposure(1), exposure(2)}, settings, gamma,
                            Arithmetic::whole_numbers, memory.picture(p.result, p.picture));
}

void blend_frames(const Memory& memory, const BlendParameters& p, const BlendParameters::Tables& tables) {
    std::array<int, 256> noise, weights;
    tables.luma_noise.read(noise);
    tables.weights[0].read(weights);
    // The settings, from values of the tables that tell them well
    int difference = 1;
    for (int i = 1; i < 256; ++i)
        if (std::abs(weights[i] - 3000) < std::abs(weights[difference] - 3000)) difference = i;
    const double variances = 20.0 * difference * difference / std::log(8191.0 / weights[difference]);
    MfnrSettings settings;
    settings.noise_sigma = std::sqrt(variances / 2);
    settings.epsilon = std::lround(1020 * 16384.0 / noise[255] - 1020);
    settings.ghost_ratio = p.ghost_ratio / 4096.0;
    std::vector<AlignedFrame> frames;
    for (uint32_t i = 0; i < p.count; ++i)
        frames.push_back(
            {memory.picture(p.pictures.at(i), p.picture), memory.warped.contains(p.pictures[i])});
    memory.warped.clear();
    memory.offer(p.scratch, uint64_t{p.picture.stride} * p.picture.rows());
    sfnr(ko_qv_mfnr(frames, settings), memory.picture(p.result, p.picture));
}

void enhance(const Memory& memory, const EnhancementParameters& p,
             const EnhancementParameters::Tables& tables) {
    SceNumbers numbers;
    numbers.local = p.local;
    numbers.global = p.global;
    numbers.chroma = p.chroma;
    numbers.highlights_thr = p.highlights_thr;
    numbers.de_thr_high = p.de_thr_high;
    numbers.de_max_gain = p.de_max_gain;
    numbers.de_slope = p.de_slope;
    numbers.chroma_sat = p.chroma_sat;
    numbers.chroma_rest = p.chroma_rest;
    tables.tone.read(numbers.tone);
    tables.tone_gain.read(numbers.tone_gain);
    tables.reciprocal.read(numbers.reciprocal);
    memory.offer(p.scratch, uint64_t{p.scratch_picture.stride} * p.scratch_picture.rows());
    sce_ipu(numbers, memory.picture(p.source, p.picture), memory.picture(p.result, p.picture));
}

struct Argument {
    uint32_t address, size;
};
struct Program {
    IpuProgramId id;
    void (*run)(const Memory& memory, Argument parameters, Argument tables);
};
template <class Parameters, auto body> constexpr Program program(IpuProgramId id = Parameters::program) {
    return {id, [](const Memory& memory, Argument first, Argument second) {
                using Tables = typename Parameters::Tables;
                if (first.size != sizeof(Parameters)) throw std::out_of_range("size");
                auto* const parameters =
                    reinterpret_cast<Parameters*>(memory.at(first.address, sizeof(Parameters)));
                static const Tables none{};
                const Tables* tables = &none;
                if constexpr (!std::is_empty_v<Tables>) {
                    if (second.size != sizeof(Tables)) throw std::out_of_range("size");
                    tables = reinterpret_cast<const Tables*>(memory.at(second.address, sizeof(Tables)));
                }
                body(memory, *parameters, *tables);
                parameters->header.completed = 1;
            }};
}
constexpr Program programs[] = {program<PyramidParameters, make_pyramids>(),
                                program<WarpingParameters, warp>(),
                                program<DeghostingParameters, remove_ghosts>(),
                                program<LumaParameters, fuse_luma>(),
                                program<ChromaParameters, blend_chroma>(),
                                program<WarpingParameters, warp_burst>(IpuProgramId::lasting_warping),
                                program<BlendParameters, blend_frames>(),
                                program<EnhancementParameters, enhance>()};

struct Firmware {
    const Program* program;
    Argument arguments[3];   // from 1 on
    std::thread thread;
};
}

struct SoftIpu::State {
    Memory memory;
    std::map<uint32_t, Firmware> loaded;
    uint32_t last_handle = 0;
    std::mutex loading;   // for these two
    Firmware& firmware(uint32_t handle) {
        const std::scoped_lock lock(loading);
        return loaded.at(handle);
    }
    std::atomic<int> calls = 0, failing_call = -1, blocks = 0;

    // The host's functions. Those that end something do it even where they report a failure.
    static State& of(void* host) { return *static_cast<State*>(host); }
    bool fails() { return calls++ == failing_call; }
    int32_t result(bool done = true) { return fails() || !done ? -1 : 0; }

    static inline State* latest;   // open isn't told whose program it opens
    static void* open(const char* name, uint32_t* size) {
        if (latest->fails()) return nullptr;
        for (const Program& program : programs)
            if (!std::strcmp(name, ko_qv_isp_firmware_name(latest->functions, program.id)))
                return *size = sizeof(program), const_cast<Program*>(&program);
        return nullptr;
    }
    static int32_t load(void* host, void* program, uint32_t, uint32_t* handle) {
        if (of(host).fails()) return -1;
        const std::scoped_lock lock(of(host).loading);
        of(host).loaded[*handle = ++of(host).last_handle].program = static_cast<const Program*>(program);
        return 0;
    }
    static int32_t load_extension(void* host, void* program, uint32_t size, uint32_t* handle, int32_t) {
        return load(host, program, size, handle);
    }
    static int32_t unload(void* host, uint32_t handle) {
        finish(of(host).firmware(handle));
        const std::scoped_lock lock(of(host).loading);
        return of(host).result(of(host).loaded.erase(handle));
    }
    static int32_t map(void* host, void* block, uint32_t size, uint32_t* address) {
        if (of(host).fails()) return -1;
        return (*address = of(host).memory.map(block, size)) ? 0 : -1;
    }
    static int32_t unmap(void* host, uint32_t address, uint32_t size) {
        return of(host).result(of(host).memory.unmap(address, size));
    }
    static int32_t set_argument(void* host, uint32_t handle, int32_t index, uint32_t address, uint32_t size) {
        if (of(host).fails()) return -1;
        of(host).firmware(handle).arguments[index] = {address, size};
        return 0;
    }
    static int32_t start(void* host, uint32_t handle) {
        if (of(host).fails()) return 0;   // it stalls, which only its header tells
        Firmware& firmware = of(host).firmware(handle);
        const auto run = [&memory = of(host).memory, &firmware] {
            try {
                firmware.program->run(memory, firmware.arguments[1], firmware.arguments[2]);
            } catch (const std::exception&) {   // it stays incomplete
            }
        };
        if (!of(host).memory.spoils) return run(), 0;
        firmware.thread = std::thread([run] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            run();
        });
        return 0;
    }
    static void finish(Firmware& firmware) {
        if (firmware.thread.joinable()) firmware.thread.join();
    }
    static int32_t wait(void* host, uint32_t handle) {
        finish(of(host).firmware(handle));
        return of(host).result();
    }
    static int32_t enable(void* host, uint32_t handle, int32_t on) {
        return on ? start(host, handle) : wait(host, handle);
    }
    static void* allocate(void* host, uint32_t size) {
        if (of(host).fails()) return nullptr;
        ++of(host).blocks;
        return allocate_aligned(size, 4096);
    }
    static void release(void* host, void* block, uint32_t) {
        --of(host).blocks;
        free_aligned(block);
    }

    ko_qv_acceleration_api functions{this,  open,          load,    unload, map, unmap, nullptr, set_argument,
                                     start, wait,          nullptr, 47193,  0,   2,     1,       enable,
                                     wait,  load_extension};
    ko_qv_memory_callbacks callbacks{allocate, release};
};

SoftIpu::SoftIpu() : state_(std::make_unique<State>()) {
    State::latest = state_.get();
    zelInit();   // of this program; the library has its own
}
SoftIpu::~SoftIpu() = default;

ko_qv_acceleration_api* SoftIpu::functions() { return &state_->functions; }
ko_qv_memory_callbacks* SoftIpu::memory() { return &state_->callbacks; }
void SoftIpu::run_late(bool late) { state_->memory.spoils = late; }
void SoftIpu::fail_call(int number) {
    state_->calls = 0;
    state_->failing_call = number;
}
int SoftIpu::calls() const { return state_->calls; }
int SoftIpu::open_mappings() const { return state_->memory.count(); }
int SoftIpu::open_programs() const { return state_->loaded.size(); }
int SoftIpu::open_blocks() const { return state_->blocks; }
