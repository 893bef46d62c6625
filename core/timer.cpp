#include "core/timer.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/configuration.h"
#include "core/log.h"
#include "platform/system.h"

StepTimer::StepTimer(const char* name, int step) : name_(name), step_(step), start_(microseconds()) {}

StepTimer::~StepTimer() {
    if (!ko_qv_log_timestamp_enabled()) return;
    const long elapsed = std::max<int64_t>(1, microseconds() - start_);
    // The zeros are a frame's number, which nobody counts.
    ko_qv_log_plain("%30s (%02d): 00000000 consumed %6ld micro sec @ (%s)\n", name_, step_, elapsed,
                    local_time("%Y-%m-%d, %H:%M:%S").data());
}

void HostEvents::print() const {
    constexpr char tag[] = "KO_QV_HOST_EVENT";
    for (size_t i = 0; i < runs_.size(); ++i)
        LOG_INFO(tag, "Iteration %zu execution time: %f [ms]", i + 1, runs_[i]);
    if (runs_.empty()) return;
    const size_t count = runs_.size();
    const double average = std::accumulate(runs_.begin(), runs_.end(), 0.0) / count;
    double squares = 0;
    for (double run : runs_) squares += (run - average) * (run - average);
    LOG_INFO(tag, "First running time: %f [ms]", runs_[0]);
    if (count > 1) LOG_INFO(tag, "Average running time: %f [ms]", average);
    LOG_INFO(tag, "Min running time: %f [ms]", *std::min_element(runs_.begin(), runs_.end()));
    LOG_INFO(tag, "Max running time: %f [ms]", *std::max_element(runs_.begin(), runs_.end()));
    LOG_INFO(tag, "Running time sigma: %f [ms]", count > 1 ? std::sqrt(squares / (count - 1)) : 0.0);
}
