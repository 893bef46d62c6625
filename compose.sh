#!/usr/bin/env bash
# Composes a made-up burst of noisy frames and leaves the pictures in out/; with your own frames, in out/burst/.
# Options go to qv_compose.
set -eu
root=$(realpath "$(dirname "$0")")
"$root/install.sh" g++ cmake ninja-build libtbb-dev libpng-dev opencl-headers
# A build folder that was moved or copied along with this one would take the sources from the old place.
home=$(grep -s ^CMAKE_HOME_DIRECTORY: "$root/build/CMakeCache.txt" || :)
[ "$root" -ef "${home#*=}" ] || rm -f "$root"/build/{build.ninja,CMakeCache.txt}
[ -e "$root/build/build.ninja" ] || cmake -S "$root" --preset release -D BUILD_TESTING=OFF > /dev/null
cmake --build "$root/build" --target qv_compose

out=out
for word in "$@"; do
  case ${before-} in
    --out) named=$word ;;
    --*) ;;   # the option's value
    *) [[ $word = --* ]] || out=out/burst ;;
  esac
  before=$word
done
out=${named-$out}
figures=$("$root/build/qv_compose" ull --out "$out" "$@")
value() { awk -v name="$1" '$1 == name {print $2}' <<< "$figures"; }
printf 'In %s/, ' "$out"
awk -v a="$(value luma_psnr_db)" -v b="$(value reference_luma_psnr_db)" 'BEGIN {
  if (a) printf "composed.png is %.1f dB nearer to truth.png than reference.png, one of its frames.\n", a - b
  else print "composed.png is made of your frames; reference.png is the first of them."}'
