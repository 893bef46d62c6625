#!/usr/bin/env bash
# Builds and runs the benchmarks; arguments go to the program (--benchmark_filter=...). OpenCV is the yardstick.
set -eu
cd "$(dirname "$0")"
./install.sh g++ cmake ninja-build libtbb-dev libpng-dev libgtest-dev libbenchmark-dev opencl-headers libopencv-dev
cmake --preset release
cmake --build --preset release --target benchmarks
exec build/benchmarks "$@"
