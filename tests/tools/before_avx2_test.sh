#!/usr/bin/env bash
# before_avx2_test.sh QV_COMPOSE QV_COMPOSE_BEFORE_AVX2: pictures have the same bytes on all processors.
set -eu
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
for call in 'hdr --target '{cpu,ref,ipu} 'ull --target '{cpu,ref,ipu} vhdr; do
  for program in "$@"; do
    "$program" $call --size 322x242 --shake 2 --out "$folder/$(basename "$program")" > /dev/null
  done
  cmp "$folder"/*/composed.png || { echo "failed: $call"; exit 1; }
done
