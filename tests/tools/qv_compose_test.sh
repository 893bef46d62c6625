#!/usr/bin/env bash
# qv_compose_test.sh QV_COMPOSE: calls that go wrong fail, and leave nothing that looks like a picture.
set -u
root=$(cd "$(dirname "$0")/../.." && pwd)
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
expect() { "${@:2}" || { echo "failed: $1"; exit 1; }; }
fails() { ! "$@" 2> "$folder/errors"; }
says() { fails "${@:2}" > /dev/null && grep -q "$1" "$folder/errors"; }   # a call that fails, and why

"$1" ull --size 64x48 --out "$folder/made" > /dev/null
expect 'a made-up burst gives a picture' test -s "$folder/made/composed.png"
burst=$(yes "$folder/made/reference.png" | head -11)
expect 'a burst of 11 frames is refused' fails "$1" ull --out "$folder/refused" $burst > /dev/null
expect 'a refused burst gives no picture' test -z "$(ls "$folder/refused")"
for call in --help 'ull --size 64x48'; do
  expect "output that can't be written fails: $call" fails "$1" $call > /dev/full
done

# A dark, a middle and a bright picture
"$1" hdr --size 160x120 --out "$folder/hdr" > /dev/null
"$1" ull --size 160x120 --out "$folder/ull" > /dev/null
tool=$(realpath "$1") && cd "$folder" && set -- "$tool"
"$1" hdr --out in_order ull/truth.png hdr/reference.png hdr/composed.png > /dev/null
"$1" hdr --out mixed hdr/composed.png ull/truth.png hdr/reference.png > /dev/null
expect 'exposures come in any order' diff -r in_order mixed
"$1" vhdr --out pair ull/truth.png hdr/reference.png > /dev/null
"$1" vhdr --out turned hdr/reference.png ull/truth.png > /dev/null
"$1" vhdr --out twice hdr/reference.png hdr/reference.png > /dev/null
expect 'and so do those of a video' diff -r pair turned
expect 'of which the brighter one is the long one' cmp pair/reference.png twice/reference.png
expect 'and the other one counts, too' fails cmp -s pair/composed.png twice/composed.png
"$1" vhdr --out piped <(cat ull/truth.png) <(cat hdr/reference.png) > /dev/null
expect 'both may come through pipes' diff -r pair piped
expect 'no picture is written over an exposure' \
  says 'would be overwritten' "$1" hdr --out hdr/../ull/../hdr ull/truth.png hdr/reference.png hdr/composed.png

little_room() { (ulimit "$1" "$2"; exec "${@:3}"); }
cp made/composed.png before.png
expect 'a process that ends while it writes' fails little_room -f 1 "$1" ull --size 64x48 --seed 2 --out made
expect 'leaves the picture that was there' cmp before.png made/composed.png
if little_room -v 1000000 "$1" --help > /dev/null 2>&1; then   # else the sanitizers need more to begin with
  expect 'too little memory is told' says 'too little memory' little_room -v 1000000 "$1" ull --size 8000x8000 --frames 10
  expect "a film isn't read whole" says 'converted first' little_room -v 1000000 "$1" ull /dev/zero
fi
expect "a tuning file that isn't one is refused" says 'no tuning' "$1" hdr --tuning before.png
zeros() { head -c "$1" /dev/zero; }
{ printf 'QVFF\x2A'; zeros 19; printf '\x12'; zeros 5; printf '\xC4\x02'; zeros 10; } > bypass.qvf   # hdr_level 0
expect 'and one that turns HDR off is taken' \
  "$1" hdr --tuning bypass.qvf --out bypassed ull/truth.png hdr/reference.png hdr/composed.png
expect 'which leaves the middle exposure' cmp bypassed/composed.png bypassed/reference.png
expect 'targets are named' says 'vhdr: ref gpu' "$1" vhdr --target ipu
for call in 'vhdr --tuning missing' 'vhdr --gain 2' 'hdr --frames 2' 'ull --ratio 2' \
            'ull --size 64x48 before.png' 'ull before.png --seed 2' 'hdr --gain 2 before.png before.png before.png'; do
  expect "an option without a use there is refused: $call" says 'has no use' "$1" $call
done

head -c 20 before.png > header.png
head -c 2000 before.png > part.png
while IFS=: read -r call reason; do
  expect "a call that makes no sense is refused: $call" says "$reason" "$1" $call
done << 'END'
film:first word is ull, hdr or vhdr
hdr --colour 1:no option --colour
hdr --seed:needs a value
ull --frames 2.5:whole number from 1 to 10
ull --repeat 0:from 1 to 10000
ull --size 64x48x2:a width and a height
vhdr before.png:Two pictures are composed
ull before.png hdr/reference.png:has another size than before.png
ull header.png:can't be read as a PNG file
ull part.png:part.png can't be read
END

# compose.sh, where nothing has to be installed or built
mkdir -p box/build && cp "$root/compose.sh" box && ln -s "$1" box/build/qv_compose && touch box/build/build.ninja
for program in install.sh cmake; do printf '#!/bin/sh\n' > box/$program && chmod +x box/$program; done
simple() { (cd box && PATH=$PWD:$PATH ./compose.sh "$@" > /dev/null); }
expect 'compose.sh makes up a burst' simple --size 64x48
expect 'and composes yours' simple --gain 8 ../before.png ../before.png
expect "which doesn't stand beside another scene's truth" \
  test -e box/out/truth.png -a -e box/out/burst/composed.png -a ! -e box/out/burst/truth.png
expect '--out names the folder' simple ../before.png --out named
expect 'where the picture is' test -e box/named/composed.png
echo CMAKE_HOME_DIRECTORY:INTERNAL=/nowhere > box/build/CMakeCache.txt && touch box/build/build.ninja
expect 'it builds a copied folder' simple --size 64x48
expect 'without what was built elsewhere' test ! -e box/build/build.ninja

mkdir temporary taken taken/composed.png
for place in /proc /nowhere/at/all; do
  expect "a missing place for temporary files is told: $place" \
    says 'No temporary folder' env TMPDIR=$place "$1" hdr --size 160x120
done
expect 'a folder in the place of a picture is told' says "can't be written" "$1" ull --size 64x48 --out taken
expect 'and nothing is left beside it' test "$(ls taken)" = composed.png
mkdir full && ln -s /dev/full full/composed.png.part
expect 'a full disk is told' says 'No space left' "$1" ull --size 64x48 --out full
printf '\xFF\xD8\xFF\xE0\0\x10JFIF\0' > photo.jpg
expect 'JPEG files have to be converted' says 'converted first' "$1" ull photo.jpg
set -m   # else the process would begin with Ctrl-C ignored
for signal in INT TERM HUP; do
  TMPDIR=$folder/temporary "$1" hdr --target gpu --size 160x120 > /dev/null 2>&1 &
  while kill -0 $! && [ -z "$(ls temporary)" ]; do :; done
  kill -$signal $!
  wait $!
  expect "SIG$signal leaves no temporary files" test -z "$(ls temporary)"
done

full_disk() { (trap '' XFSZ; exec prlimit --fsize=100 "$@"); }
expect 'motions of which half was dumped are not measured' \
  grep -q 'motion_error_px nan' <(full_disk "$1" hdr --size 320x240)
