#include "platform/parallel.h"

#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <utility>

namespace {
thread_local bool in_loop = false;
struct InLoop {
    const bool before = std::exchange(in_loop, true);
    ~InLoop() { in_loop = before; }
};
}

void parallel_for(int count, void (*call)(const void* body, int index), const void* body) {
    const auto loop = [=] {
        // An error in one body ends the loop around it, but none of the loops inside other bodies: these
        // would return half done, as if all were well.
        tbb::task_group_context context(tbb::task_group_context::isolated);
        const auto run = [=](int index) {
            const InLoop here;
            call(body, index);
        };
        tbb::parallel_for(0, count, run, context);
    };
    // Inner loops are isolated by the outermost. Each by itself, they would leave threads idle.
    in_loop ? loop() : tbb::this_task_arena::isolate(loop);
}
