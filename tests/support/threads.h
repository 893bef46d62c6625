#pragma once
#include <tbb/global_control.h>

// Limits parallel work while it lives; 0 lets it be.
class ThreadLimit {
  public:
    explicit ThreadLimit(int threads)
        : limit_(tbb::global_control::max_allowed_parallelism,
                 threads ? threads
                         : tbb::global_control::active_value(tbb::global_control::max_allowed_parallelism)) {}

  private:
    tbb::global_control limit_;
};
