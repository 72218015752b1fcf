#!/usr/bin/env bash
# precompile.sh OUTPUT HEADER... -- COMMAND...: precompiles the headers, one after the other, with the compiler's command.
# The output holds the paths of this checkout. OUTPUT.sum tells only what was read, which is the same in every clone:
# ccache goes by that.
set -euo pipefail

output=$1
shift
headers=()
while [[ $1 != -- ]]; do
  headers+=("$1")
  shift
done
shift

cat "${headers[@]}" | "$@" -x c++-header -MD -MF "$output.d" -MT "$output" - -o "$output"
sed -E 's/^[^ ]*://; s/\\$//' "$output.d" | xargs cat "${headers[@]}" | sha256sum >"$output.sum"

# A package may replace a header by one with an older date, but its folder gets a new one.
folders=$(grep -oP '/usr/\S*(?=/)' "$output.d" | sort -u)
sed -i '$s/$/ \\/' "$output.d"
echo "  "$folders >>"$output.d"
