// Memory between two unreadable pages, for planes that must not be left by a single byte.
#pragma once
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <new>

#include "core/view.h"

class GuardedMemory {
  public:
    explicit GuardedMemory(size_t at_least) : page_(sysconf(_SC_PAGESIZE)) {
        size_ = (at_least + page_ - 1) / page_ * page_;
        void* const all = mmap(nullptr, size_ + 2 * page_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (all == MAP_FAILED) throw std::bad_alloc();
        begin_ = static_cast<uint8_t*>(all) + page_;
        mprotect(begin_, size_, PROT_READ | PROT_WRITE);
    }
    ~GuardedMemory() { munmap(begin_ - page_, size_ + 2 * page_); }
    GuardedMemory(const GuardedMemory&) = delete;

    uint8_t* begin() const { return begin_; }
    uint8_t* end() const { return begin_ + size_; }

    // A plane that ends `distance` bytes before the unreadable page, at whatever address that gives.
    template <class Sample> Plane<Sample> plane_at_end(ZelSize size, int stride, int distance) const {
        const int64_t bytes = int64_t{stride} * (size.height - 1) + size.width * int64_t{sizeof(Sample)};
        return {reinterpret_cast<Sample*>(end() - bytes - distance), size.width, size.height, stride};
    }
    template <class Sample> Plane<Sample> plane_at_begin(ZelSize size, int stride) const {
        return {reinterpret_cast<Sample*>(begin_), size.width, size.height, stride};
    }

  private:
    size_t page_, size_;
    uint8_t* begin_;
};
