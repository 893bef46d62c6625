#!/usr/bin/env bash
# Builds everything and runs all tests, then most of them under the address and undefined-behaviour sanitizers.
set -eu
cd "$(dirname "$0")"
./install.sh g++ cmake ninja-build libtbb-dev libpng-dev libgtest-dev libbenchmark-dev opencl-headers \
  pocl-opencl-icd ocl-icd-libopencl1

for build in release sanitize; do
  cmake --preset $build
  cmake --build --preset $build
  ctest --preset $build -j "$(nproc)" --progress
done
