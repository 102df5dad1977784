#!/bin/sh
# Finds the library's functions that are called but not built yet, and writes their stand-ins.
#   pending.sh NM OBJECTS SOURCE LIST
# OBJECTS names the compiled objects, one a line. SOURCE and LIST are touched only when they change.
set -eu
export LC_ALL=C
nm=$1 objects=$2 source=$3 list=$4

# Only the library's own names may be missing; any other one stays an error of the linker.
"$nm" --extern-only --no-demangle --format=posix "@$objects" | awk '
  NF < 2 || $2 == "w" || $2 == "v" { next } # file names and optional symbols
  $2 == "U" { if ($1 ~ /^(xx)?(Rvo|RVO|Rvl|RvO|GetElement_|DrawingContour|Polynomial32f_|SxlLib_)/ ||
                  $1 ~ /^(SetNewLabelWithIndex|SetAxisAffineLabel|getScaleLength)$/ ||
                  ($1 ~ /^_ZN?K?[0-9]/ && $1 !~ /^_ZN?K?4pugi/)) missing[$1]; next }
  { built[$1] }
  END { for (name in missing) if (!(name in built)) print name }' | sort > "$list.new"

awk '
  BEGIN { print "// Generated: stand-ins for the functions that are not built yet.\n#include \"pending.h\"\n" }
  /^xx.*_Register$/ { print "PENDING_REGISTER(" $0 ", \"" substr($0, 3, length($0) - 11) "\")"; next }
  /^xx.*_type$/ { print "PENDING_TYPE(" $0 ")"; next }
  { print "PENDING(" $0 ")" }' "$list.new" > "$source.new"

for file in "$source" "$list"; do
  if cmp -s "$file.new" "$file"; then rm "$file.new"; else mv "$file.new" "$file"; fi
done
