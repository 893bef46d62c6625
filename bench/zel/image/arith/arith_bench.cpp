#include "tests/zel/image/arith/arith_cases.h"

#include "bench/support/every_level.h"

static const bool registered = bench_on_every_level(cases_16s) && bench_on_every_level(cases_16u) &&
                               bench_on_every_level(cases_8u) && bench_on_every_level(cases_32f) &&
                               bench_on_every_level(one_source_16s) && bench_on_every_level(one_source_16u) &&
                               bench_on_every_level(one_source_8u) && bench_on_every_level(one_source_32f);
