#!/usr/bin/env bash
# Every header compiles alone, and includes only folders to its left.
set -euo pipefail
cd "$(dirname "$0")/.."

order="platform core addressing gpu diagnostics shader compute capability decode vp encode frontend d3d9 d3d11"
failed=0

left=""
for folder in $order; do
  left="$left${left:+|}$folder"
  [ -d "src/$folder" ] || continue
  if grep -rnE --include='*.h' '^#include "' "src/$folder" | grep -vE "#include \"($left)/"; then
    echo "These headers of src/$folder include a folder to their right." >&2
    failed=1
  fi
done

find src standin -name '*.h' -print0 |
  xargs -0 -P "$(nproc)" -I{} ccache g++ -std=c++20 -m32 -msse2 -mfpmath=sse -Wall -Wextra -Werror \
    -Wno-unused-parameter -Wno-missing-field-initializers -Isrc -I. -fsyntax-only -x c++ \
    -include {} /dev/null || failed=1
exit $failed
