#!/usr/bin/env bash
# qv_compose_test.sh QV_COMPOSE: calls that go wrong fail, and leave nothing that looks like a picture.
set -u
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
expect() { "${@:2}" || { echo "failed: $1"; exit 1; }; }
fails() { ! "$@" 2> "$folder/errors"; }

"$1" ull --size 64x48 --out "$folder/made" > /dev/null
expect 'a made-up burst gives a picture' test -s "$folder/made/composed.png"
burst=$(yes "$folder/made/reference.png" | head -11)
expect 'a burst of 11 frames is refused' fails "$1" ull --out "$folder/refused" $burst > /dev/null
expect 'a refused burst gives no picture' test -z "$(ls "$folder/refused")"
for call in --help 'ull --size 64x48'; do
  expect "output that can't be written fails: $call" fails "$1" $call > /dev/full
done
