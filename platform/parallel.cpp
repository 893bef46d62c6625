#include "platform/parallel.h"

#include <pthread.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <atomic>
#include <mutex>
#include <utility>

namespace {
std::atomic<bool> tbb_was_used{false}, tbb_is_lost{false};
[[maybe_unused]] const int at_fork =
    pthread_atfork(nullptr, nullptr, [] { tbb_is_lost = tbb_was_used.load(); });
// Functions that the host gave to `atexit` may run after oneTBB's own end.
struct End {
    ~End() { tbb_is_lost = true; }
} at_end;

// At its start, oneTBB loads libraries. A child that is made meanwhile may crash where it loads one itself,
// such as OpenCL's. So forks wait.
std::mutex starting;
[[maybe_unused]] const int at_fork_while_starting =
    pthread_atfork([] { starting.lock(); }, [] { starting.unlock(); }, [] { starting.unlock(); });
bool start_tbb() {
    const std::lock_guard lock(starting);
    tbb::task_arena(1).initialize();
    return true;
}

thread_local bool in_loop = false;
struct InLoop {
    const bool before = std::exchange(in_loop, true);
    ~InLoop() { in_loop = before; }
};
}

bool may_use_tbb() {
    if (tbb_is_lost) return false;
    if (!tbb_was_used) tbb_was_used = true;
    return true;
}

void parallel_for(int count, void (*call)(const void* body, int index), const void* body) {
    if (!may_use_tbb()) {
        for (int i = 0; i < count; ++i) call(body, i);
        return;
    }
    [[maybe_unused]] static const bool is_started = start_tbb();
    const auto loop = [=] {
        // An error in one body ends the loop around it, but none of the loops inside other bodies: these
        // would return half done, as if all were well. All threads round as this one does, not as it did when
        // its first loop began.
        tbb::task_group_context context(tbb::task_group_context::isolated,
                                        tbb::task_group_context::fp_settings);
        const auto run = [=](int index) {
            const InLoop here;
            call(body, index);
        };
        tbb::parallel_for(0, count, run, context);
    };
    // Inner loops are isolated by the outermost. Each by itself, they would leave threads idle.
    in_loop ? loop() : tbb::this_task_arena::isolate(loop);
}
