// The text file qv.cfg in the system's folder: lines of `key=value`, read by every ko_qv_init.
#pragma once
#include "core/log.h"

struct Configuration {
    LogConfig log;
    bool ocl_kernel_profile = false;
};

// Without a regular file of at most 64 KB, with built-in values. Lines that make no sense are skipped. Sets
// the switches below for the keys that the file holds.
Configuration ko_qv_read_config(const ko_qv_env* env);

// Switches of the process
bool ko_qv_log_timestamp_enabled();      // `timestamp`: the steps of pipelines are timed
uint32_t ko_qv_log_get_dump_mask();      // `dump`, hexadecimal: each pipeline gives the bits a meaning
bool ko_qv_log_vhdr_compose_enabled();   // `print_vhdr_compose`
void clear_switches();
