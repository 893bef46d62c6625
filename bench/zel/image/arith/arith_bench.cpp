#include "bench/support/every_level.h"
#include "tests/zel/image/arith/arith_cases.h"

static const bool registered =
    bench_on_every_level(cases_16s) && bench_on_every_level(cases_16u) && bench_on_every_level(cases_32f);
