// An image-processing unit made of software: a host without one hands over its tables, and the library
// composes as if it had one. Its programs know only what the library writes for them.
#pragma once
#include <memory>

#include "core/view.h"
#include "include/ko_qv.h"

class SoftIpu {
  public:
    SoftIpu();
    ~SoftIpu();

    ko_qv_acceleration_api* functions();
    ko_qv_memory_callbacks* memory();

    // For tests. Late programs start after 20 ms, on a thread of their own, and spoil all working memory that
    // they were offered.
    void run_late(bool late);
    // Of all calls from now on, the one with this number (from 0) fails; -1: none. Calls that take something
    // back do so all the same, and a program that doesn't start just stays incomplete.
    void fail_call(int number);
    int calls() const;   // since then
    int open_mappings() const;
    int open_programs() const;
    int open_blocks() const;   // of memory

  private:
    struct State;
    const std::unique_ptr<State> state_;
};

// Whether more than a fiftieth of a picture is white. Nobody tells the unit's program, so it counts.
bool is_much_white(Frame picture);
