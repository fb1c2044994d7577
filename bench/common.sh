# Sourced by each benchmark. Installs the programs that we compare with, and gives it:
#   $built    the build folder
#   $scratch  an empty folder, which is MIRVO_HOME too; it and all background jobs go at the end
set -euo pipefail
export LC_ALL=C
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
built=$root/build/default
"$root"/cmake/install_packages.sh "$root"/bench/packages.txt

scratch=$(mktemp -d)
export MIRVO_HOME=$scratch/home
trap 'kill $(jobs -p) 2>/dev/null || true; rm -rf "$scratch"' EXIT

# build TARGET...
build() { "$root"/cmake/build.sh default "$@"; }

# measure NAME COMMAND...: runs the command, prints what it took, and keeps that as
# ${seconds[NAME]}, ${processor[NAME]} (seconds) and ${megabytes[NAME]} (peak memory).
declare -A seconds processor megabytes
measure() {
  local name=$1 start=$EPOCHREALTIME
  /usr/bin/time -f '%U %S %M' -o "$scratch"/time "${@:2}" >"$scratch"/output
  read -r "seconds[$name]" "processor[$name]" "megabytes[$name]" < <(
    awk -v start="$start" -v end="$EPOCHREALTIME" \
      '{ printf "%.3f %.2f %.1f\n", end - start, $1 + $2, $3 / 1024 }' "$scratch"/time)
  printf '%-24s %8s s  %7s s of processor  %7s MB\n' \
    "$name" "${seconds[$name]}" "${processor[$name]}" "${megabytes[$name]}"
}

# ratio TITLE OURS THEIRS: below 1, ours is the better.
ratio() { awk -v title="$1" -v a="$2" -v b="$3" 'BEGIN { printf "%s: %.2f\n", title, a / b }'; }
