# Sourced after common.sh by the benchmarks that play a film beside mpv, both without outputs.
ours=("$built"/tools/play_media/play_media)
theirs=(mpv --no-config --really-quiet --vo=null --ao=null)

# take NAME COMMAND...: adds a line "PROCESSOR_SECONDS MEGABYTES SECONDS" to the file of that name.
take() {
  local name=$1 results=$scratch
  local scratch=$results/$name.files
  mkdir -p "$scratch"
  measure "$@"
  echo "${processor[$name]} ${megabytes[$name]} ${seconds[$name]}" >>"$results/$name"
}

# middle NAME COLUMN
middle() { cut -d' ' -f"$2" "$scratch/$1" | sort -n | awk '{ v[NR] = $1 } END { print v[int((NR + 1) / 2)] }'; }

# compare TITLE SUFFIX COLUMN [LIMIT]: sets $status when the ratio is above the limit, or above 1.
status=0
compare() {
  local a b
  a=$(middle "play_media$2" "$3") b=$(middle "mpv$2" "$3")
  ratio "$1 ($a to $b)" "$a" "$b"
  awk -v a="$a" -v b="$b" -v limit="${4:-1}" 'BEGIN { exit a > b * limit }' || status=1
}
