#!/bin/sh
# Fails when the library exports a name that the header for hosts doesn't declare.
#   exports.sh NM LIBRARY HEADER
export LC_ALL=C
names=$(mktemp) && trap 'rm -f "$names"' EXIT
grep -oE '\b\w+\(|\bxx\w+' "$3" | tr -d '(' | sort -u > "$names"
missing=$("$1" -D --defined-only --format=posix "$2" | sed -n '/^_Z/d; s/ .*//p' | sort -u | comm -23 - "$names")
[ -z "$missing" ] && exit
echo "Exported, but declared in no public header:"
echo "$missing"
exit 1
