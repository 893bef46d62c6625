#!/usr/bin/env bash
# Composes a made-up burst of noisy frames and leaves the pictures in out/. Options go to qv_compose.
set -eu
cd "$(dirname "$0")"
./install.sh g++ cmake ninja-build libtbb-dev libpng-dev libgtest-dev libbenchmark-dev opencl-headers
cmake --preset release > /dev/null
cmake --build --preset release --target qv_compose
figures=$(build/qv_compose ull --out out "$@")
value() { awk -v name="$1" '$1 == name {print $2}' <<< "$figures"; }
awk -v a="$(value luma_psnr_db)" -v b="$(value reference_luma_psnr_db)" 'BEGIN {
  if (a) printf "out/composed.png is %.1f dB nearer to out/truth.png than out/reference.png, one of its frames.\n", a - b
  else print "out/composed.png is made of your frames; out/reference.png is the first of them."}'
