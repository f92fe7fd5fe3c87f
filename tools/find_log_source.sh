#!/usr/bin/env bash
# Names the source file and the line of each entry in a line of the system's log:
# tools/find_log_source.sh 'rozvideo ...: efbeadde010000004d3c2b1a2a000000'
set -euo pipefail
cd "$(dirname "$0")/.."

# The number that 8 digits of the log stand for: its lowest byte comes first.
to_number() { echo $((0x${1:6:2}${1:4:2}${1:2:2}${1:0:2})); }

declare -A paths
while read -r path; do
  name=${path##*/} hash=2166136261
  for ((i = 0; i < ${#name}; ++i)); do
    printf -v byte %d "'${name:i:1}"
    hash=$((((hash ^ byte) * 16777619) & 0xFFFFFFFF))
  done
  paths[$hash]+="$path "
done < <(git ls-files src)

grep -oE 'efbeadde[0-9a-f]{24}' <<<"$*" | while read -r entry; do
  file=$(to_number "${entry:16:8}") line=$(to_number "${entry:24:8}")
  for path in ${paths[$file]:-unknown}; do echo "$path:$line"; done
done
