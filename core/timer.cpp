#include "core/timer.h"

#include <algorithm>
#include <cmath>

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

void HostEvents::add(double milliseconds) {
    if (first_runs_.size() < 1000) first_runs_.push_back(milliseconds);
    least_ = count_ ? std::min(least_, milliseconds) : milliseconds;
    most_ = std::max(most_, milliseconds);
    const double distance = milliseconds - average_;
    average_ += distance / ++count_;
    squares_ += distance * (milliseconds - average_);
}

void HostEvents::print() const {
    constexpr char tag[] = "KO_QV_HOST_EVENT";
    for (size_t i = 0; i < first_runs_.size(); ++i)
        LOG_INFO(tag, "Iteration %zu execution time: %f [ms]", i + 1, first_runs_[i]);
    LOG_INFO(tag, "First running time: %f [ms]", count_ ? first_runs_[0] : 0.0);
    if (count_ > 1) LOG_INFO(tag, "Average running time: %f [ms]", average_);
    LOG_INFO(tag, "Min running time: %f [ms]", least_);
    LOG_INFO(tag, "Max running time: %f [ms]", most_);
    LOG_INFO(tag, "Running time sigma: %f [ms]", count_ > 1 ? std::sqrt(squares_ / (count_ - 1)) : 0.0);
}
