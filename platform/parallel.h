#pragma once
#include <algorithm>

// Calls body(0) to body(count - 1), spread over the processor's cores, and returns when all are done. Loops
// may nest. What a body throws reaches the caller. Whoever waits for an outermost loop begins nothing but
// its bodies, so that its caller may hold a lock. A body must hold none around a loop of its own: that may
// begin another body.
template <class Body> void parallel_for(int count, const Body& body);

void parallel_for(int count, void (*call)(const void* body, int index), const void* body);

template <class Body> void parallel_for(int count, const Body& body) {
    parallel_for(
        count, [](const void* b, int index) { (*static_cast<const Body*>(b))(index); }, &body);
}

// Calls body(begin, end) for bands of so many indices, the last of which may be shorter: where each call has
// something to prepare.
template <class Body> void parallel_for_bands(int count, int band, const Body& body) {
    parallel_for((count + band - 1) / band, [&](int i) { body(i * band, std::min((i + 1) * band, count)); });
}

// To be asked before each use of oneTBB, for threads or for memory. It is lost when the process ends, and to
// a child (fork) of a process that had used it: the threads don't exist there, and nobody gives back the
// locks that they held.
bool may_use_tbb();
