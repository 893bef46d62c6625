#pragma once
#include <cstdint>
#include <vector>

// Prints how long its scope took, if the configuration file asks for `timestamp`. `step` only appears in that
// line.
class StepTimer {
  public:
    explicit StepTimer(const char* name, int step = 0);
    ~StepTimer();
    StepTimer(const StepTimer&) = delete;

  private:
    const char* name_;
    int step_;
    int64_t start_;
};

// How long the runs of an engine took: it logs the first 1,000 in the end, and statistics of all.
class HostEvents {
  public:
    void add(double milliseconds);
    void print() const;

  private:
    std::vector<double> first_runs_;
    int count_ = 0;
    double least_ = 0, most_ = 0, average_ = 0;
    double squares_ = 0;   // the sum of squared distances from the average
};
