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

// The times of all runs of an engine, for the statistics that it logs in the end.
class HostEvents {
  public:
    void add(double milliseconds) { runs_.push_back(milliseconds); }
    void print() const;

  private:
    std::vector<double> runs_;
};
