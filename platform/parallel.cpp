#include "platform/parallel.h"

#include <tbb/parallel_for.h>

void parallel_for(int count, void (*call)(const void* body, int index), const void* body) {
    tbb::parallel_for(0, count, [=](int index) { call(body, index); });
}
