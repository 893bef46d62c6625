#include "platform/parallel.h"

#include <tbb/parallel_for.h>

void parallel_for(int count, void (*call)(const void* body, int index), const void* body) {
    // An error in one body ends the loop around it, but none of the loops inside other bodies: these would
    // return half done, as if all were well.
    tbb::task_group_context context(tbb::task_group_context::isolated);
    tbb::parallel_for(
        0, count, [=](int index) { call(body, index); }, context);
}
