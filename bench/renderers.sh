#!/bin/bash
# The control point with gmediarender, and with fifty renderers under the thread sanitizer.
# gmediarender refuses the loopback interface, so it is seen on the local network for some seconds.
source "$(dirname "$0")"/common.sh

build renderer_proofs renderers
gmediarender --uuid mirvo-bench \
  --gstout-audiopipe 'fakesink sync=true' --gstout-videopipe 'fakesink sync=true' \
  >"$scratch"/renderer.log 2>&1 &
"$built"/bench/renderers/renderer_proofs --gtest_filter='-*Fifty*'
"$built"/tools/renderers/renderers --seconds 6

"$root"/cmake/build.sh tsan renderer_proofs
TSAN_OPTIONS=ignore_noninstrumented_modules=1 \
  "$root"/build/tsan/bench/renderers/renderer_proofs --gtest_filter='*Fifty*'
