#!/bin/sh
# check_symbols.sh LEVEL OBJECT...: fails when an object built for LEVEL defines a weak symbol outside zel::LEVEL.
level=$1
shift
leaks=$(nm -C --defined-only "$@" | grep -E '^[0-9a-f]+ [WVuvw] ' | grep -v "zel::$level::")
[ -z "$leaks" ] && exit 0
echo "These weak symbols would carry $level code to other levels:" >&2
echo "$leaks" | sort -u >&2
exit 1
