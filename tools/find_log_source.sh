#!/usr/bin/env bash
# Names the source file of an entry of the event log: tools/find_log_source.sh 0x1A2B3C4D
set -euo pipefail
cd "$(dirname "$0")/.."

wanted=$(($1))
git ls-files src | while read -r path; do
  name=${path##*/} hash=2166136261
  for ((i = 0; i < ${#name}; ++i)); do
    printf -v byte %d "'${name:i:1}"
    hash=$((((hash ^ byte) * 16777619) & 0xFFFFFFFF))
  done
  if [ "$hash" = "$wanted" ]; then echo "$path"; fi
done
