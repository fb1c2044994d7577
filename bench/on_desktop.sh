# Sourced in place of common.sh by the benchmarks that drive the client: they go on on a display of
# their own, with a window manager, and with the local service and its films in $films.
if [ -z "${ON_DESKTOP:-}" ]; then ON_DESKTOP=1 exec "$(dirname "$0")"/../tests/on_display "$0" "$@"; fi
source "$(dirname "$0")"/common.sh
build mirvo mirvo_service
mirvo=$built/app/mirvo

openbox &>/dev/null &
films=$MIRVO_HOME/movies
mkdir -p "$films"
read -r MIRVO_SERVICE < <(exec setpriv --pdeathsig TERM "$built"/service/mirvo_service 2>/dev/null)
export MIRVO_SERVICE

# eventually WHAT COMMAND...: waits until the command succeeds.
eventually() {
  for _ in {1..600}; do "${@:2}" && return || sleep 0.05; done
  fail "$1"
}

# make_film FILE SECONDS SIZE: with its time in the picture.
make_film() {
  ffmpeg -v error -f lavfi -i testsrc2=s="$3":r=25 -f lavfi -i sine=r=48000 -t "$2" \
    -c:v libx264 -preset veryfast -g 25 -pix_fmt yuv420p -c:a aac -ac 2 "$1"
}

finds() { window=$(xdotool search --onlyvisible --name "$1" 2>/dev/null); }
use_window() { eventually "no window $1" finds "$1"; }

# open_page ADDRESS: plays what it names, from the menu of $window.
open_page() {
  xdotool windowactivate --sync "$window" key ctrl+u
  eventually "no dialog for an address" is_behind
  xdotool type "$1"
  xdotool key Return
}
is_behind() { [ "$(xdotool getactivewindow)" != "$window" ]; }

# click X Y [OPTION...]: negative numbers count from the right and the bottom.
click() {
  local WINDOW X Y WIDTH HEIGHT SCREEN
  eval "$(xdotool getwindowgeometry --shell "$window")"
  xdotool mousemove --window "$window" $(((WIDTH + $1) % WIDTH)) $(((HEIGHT + $2) % HEIGHT)) \
    mousemove_relative 1 0 sleep 0.3 click "${@:3}" 1 sleep 0.5
}
