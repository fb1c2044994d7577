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
export MIRVO_INTERFACE=${lan:-none} # renderers are looked for only in own_network.sh
trap 'kill $(jobs -p) 2>/dev/null || true; rm -rf "$scratch"' EXIT

# build TARGET...
build() { "$root"/cmake/build.sh default "$@"; }

fail() { echo "FAILED: $*" >&2; exit 1; }

# start_nginx http|rtmp SETTINGS...: starts nginx as the background job $nginx, with a block of that
# kind for each pair.
start_nginx() {
  {
    if [[ " $* " == *" rtmp "* ]]; then echo 'load_module /usr/lib/nginx/modules/ngx_rtmp_module.so;'; fi
    echo 'daemon off; master_process off; pid nginx.pid; error_log stderr crit; events {}'
    while (($#)); do
      echo "$1 { access_log off;"
      if [ "$1" = http ]; then echo 'sendfile on;' {client_body,proxy,fastcgi,uwsgi,scgi}'_temp_path .;'; fi
      echo "$2 }"
      shift 2
    done
  } >"$scratch"/nginx.conf
  PATH=$PATH:/usr/sbin nginx -p "$scratch" -c nginx.conf &
  nginx=$!
}

# await URL: waits until the server answers.
await() { curl -s --retry 20 --retry-delay 1 --retry-connrefused -r 0-0 -o /dev/null "$1"; }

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

# median TABLE NAME: of what was measured as NAME-1 to NAME-5.
median() {
  local -n table=$1
  for round in {1..5}; do echo "${table[$2-$round]}"; done | sort -n | sed -n 3p
}

# ratio TITLE OURS THEIRS: below 1, ours is the better.
ratio() { awk -v title="$1" -v a="$2" -v b="$3" 'BEGIN { printf "%s: %.2f\n", title, a / b }'; }
