#!/usr/bin/env bash
# install.sh PACKAGE...: installs what is missing of these Debian packages, or names it on another system.
set -eu
missing=()
for package in "$@"; do
  dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
[ ${#missing[@]} -gt 0 ] || exit 0
if ! command -v apt-get >/dev/null; then
  command -v dpkg-query >/dev/null || echo "Make sure that these are installed (Debian's names): $*"
  exit 0
fi
as_root=$([ "$(id -u)" = 0 ] || echo sudo)
if [ "$as_root" ] && ! command -v sudo >/dev/null; then
  echo "Let root install these packages: ${missing[*]}" >&2
  exit 1
fi
echo "Installing ${missing[*]}"
$as_root apt-get update -q
DEBIAN_FRONTEND=noninteractive $as_root apt-get install -q -y --no-install-recommends "${missing[@]}"
