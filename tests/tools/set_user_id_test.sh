#!/usr/bin/env bash
# set_user_id_test.sh QV_COMPOSE: whoever starts a host with root's rights can't make its log overwrite root's files.
set -eu
if [ $# = 1 ]; then
  unshare --mount mount -t tmpfs none /etc 2> /dev/null || exit 77   # only root may
  exec unshare --mount "$0" "$1" inside
fi
# An /etc of its own, which ends with this process
mount -t tmpfs -o mode=755 none /etc
install -m 4755 "$1" /etc/host
cd /etc
mkdir ko_qv theirs
echo log_dest=0 > ko_qv/qv.cfg
printf 'log_dest=0\nfilename=/etc/precious\n' > theirs/qv.cfg
ln -s /etc/precious theirs/qv.log

cd theirs
for variables in '' 'KO_QV_SYSTEM_DIR=/etc/theirs' 'KO_QV_DUMP_DIR=/etc/theirs'; do
  echo precious > /etc/precious
  rm -f /etc/ko_qv/qv.log
  env $variables setpriv --reuid=65534 --clear-groups /etc/host ull --size 64x48 --out /etc/out > /dev/null
  grep -q precious /etc/precious && [ -e /etc/ko_qv/qv.log ] || { echo "failed: $variables"; exit 1; }
done
