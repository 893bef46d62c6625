#include "platform/memory.h"

#ifdef KO_QV_SANITIZE   // the sanitizer watches the system's heap alone
#include <cstdlib>
void* allocate_aligned(size_t bytes, size_t alignment) {
    void* block;
    return posix_memalign(&block, alignment, bytes) ? nullptr : block;
}
void free_aligned(void* block) { free(block); }
#else
#include <pthread.h>
#include <sys/mman.h>
#include <tbb/scalable_allocator.h>

#include <iterator>
#include <map>
#include <mutex>
#include <new>

#include "platform/parallel.h"

namespace {
constexpr size_t least_plane = 128 << 10;
constexpr size_t least_fetched = 2 << 20;

// Blocks of planes, side by side. What one leaves makes room for the next, whatever its size: so pictures
// touch little more memory than they need at a time. Large pages would save later pictures up to 4 % of their
// time, but a virtual machine may take ten times as long to find one, and the first picture would wait for
// that.
class Planes {
  public:
    Planes();
    void* allocate(size_t bytes, size_t alignment);   // throws where there is no memory
    bool free(void* block);                           // false if it isn't one of these

  private:
    struct Piece {
        size_t bytes;
        bool is_free;
    };
    using Pieces = std::map<char*, Piece>;   // by address

    Pieces::iterator fetch(size_t bytes);
    void join(Pieces::iterator first, Pieces::iterator second);

    std::mutex mutex_;
    Pieces pieces_;
};

Planes& planes() {
    static Planes& planes = *new Planes;   // Threads may still work when the process ends.
    return planes;
}
// A child process has only the thread that forked it. Were another one just making the planes, or holding
// their lock, the child would wait for it forever. So they are made at the start, and forks wait for the
// lock.
[[maybe_unused]] const Planes& made_at_the_start = planes();
Planes::Planes() {
    const auto unlock = [] { planes().mutex_.unlock(); };
    pthread_atfork([] { planes().mutex_.lock(); }, unlock, unlock);
}

Planes::Pieces::iterator Planes::fetch(size_t bytes) {
    bytes = (bytes + least_fetched - 1) / least_fetched * least_fetched;
    void* const found = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (found == MAP_FAILED) throw std::bad_alloc();
    try {
        return pieces_.emplace(static_cast<char*>(found), Piece{bytes, true}).first;
    } catch (...) {
        munmap(found, bytes);
        throw;
    }
}

void* Planes::allocate(size_t bytes, size_t alignment) {
    bytes = (bytes + alignment - 1) / alignment * alignment;
    const std::lock_guard lock(mutex_);
    const auto padding = [&](const auto& piece) {
        return -reinterpret_cast<uintptr_t>(piece.first) % alignment;
    };
    auto best = pieces_.end();
    for (auto piece = pieces_.begin(); piece != pieces_.end(); ++piece)
        if (piece->second.is_free && piece->second.bytes >= bytes + padding(*piece) &&
            (best == pieces_.end() || piece->second.bytes < best->second.bytes))
            best = piece;
    if (best == pieces_.end()) best = fetch(bytes);
    const auto cut = [&](Pieces::iterator piece, size_t length) {
        if (length == piece->second.bytes) return;
        pieces_.emplace(piece->first + length, Piece{piece->second.bytes - length, true});
        piece->second.bytes = length;
    };
    if (const size_t skipped = padding(*best)) cut(best, skipped), ++best;
    cut(best, bytes);
    best->second.is_free = false;
    return best->first;
}

void Planes::join(Pieces::iterator first, Pieces::iterator second) {
    if (!first->second.is_free || !second->second.is_free ||
        first->first + first->second.bytes != second->first)
        return;
    first->second.bytes += second->second.bytes;
    pieces_.erase(second);
}

bool Planes::free(void* block) {
    const std::lock_guard lock(mutex_);
    const auto piece = pieces_.find(static_cast<char*>(block));
    if (piece == pieces_.end()) return false;
    piece->second.is_free = true;
    if (const auto next = std::next(piece); next != pieces_.end()) join(piece, next);
    if (piece != pieces_.begin()) join(std::prev(piece), piece);
    return true;
}
}

// Where oneTBB is lost, small blocks lie among the planes, and those that it gave before are kept.
void* allocate_aligned(size_t bytes, size_t alignment) {
    if (bytes < least_plane && may_use_tbb()) return scalable_aligned_malloc(bytes, alignment);
    try {
        return planes().allocate(bytes, alignment);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
void free_aligned(void* block) {
    if (block && !planes().free(block) && may_use_tbb()) scalable_aligned_free(block);
}
#endif
