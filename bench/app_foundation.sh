#!/bin/bash
# The application's settings survive kills, the user's tokens reach the keyring and no file, and
# what the digest of a file of 1 GB costs beside md5sum.
source "$(dirname "$0")"/common.sh
build app_foundation_probe
probe=$built/bench/app_foundation/app_foundation_probe
fail() { echo "FAILED: $*" >&2; exit 1; }

settings=$MIRVO_HOME/data/UserDefaults.plist
for _ in {1..50}; do
  touch "$scratch"/started
  "$probe" write &
  until [ "$settings" -nt "$scratch"/started ]; do sleep 0.01; done
  sleep "0.0$((RANDOM % 100))"
  kill -9 $!
  wait $! 2>/dev/null || true
  python3 -c 'import plistlib, sys
assert len(plistlib.load(open(sys.argv[1], "rb"))["filler"]) == 200000' "$settings" ||
    fail "a kill damaged the settings"
done
echo "50 kills: whole settings each time, $(ls "$MIRVO_HOME"/data | wc -l) file(s) in their folder"

# Runs on a bus and with a keyring of its own. Nothing listens on port 1, so every call fails.
planted_token() {
  echo -n password | gnome-keyring-daemon --foreground --unlock --components=secrets >/dev/null &
  trap "kill $!" EXIT
  gdbus wait --session --timeout 30 org.freedesktop.secrets
  MIRVO_SERVICE=http://127.0.0.1:1 "$probe" sign-in PLANTED 2>"$scratch"/log
  grep -q 'openapiUserMyinfo failure' "$scratch"/log || fail "no failure was logged"
  [ "$("$probe" read user_stoken)" = PLANTED ] || fail "the next start has no token"
  secret-tool search --all user user_stoken 2>&1 | grep -q PLANTED || fail "not in the keyring"
  ! grep -rl PLANTED "$scratch" || fail "these files hold the token"
  "$probe" sign-out
  [ -z "$("$probe" read user_stoken)" ] || fail "the token outlives signing out"
  echo "planted token: in the keyring until signing out, in no file and no log"
}
export -f planted_token fail
export probe scratch
mkdir -m 700 "$scratch"/user
env -u XDG_DATA_HOME -u XDG_CONFIG_HOME HOME="$scratch"/user XDG_RUNTIME_DIR="$scratch"/user \
  dbus-run-session -- bash -ec planted_token

head -c 1G /dev/urandom >"$scratch"/film
measure md5sum md5sum "$scratch"/film
expected=$(cut -c1-32 "$scratch"/output)
measure getFileMD5WithPath "$probe" md5 "$scratch"/film
[ "$(cat "$scratch"/output)" = "$expected" ] || fail "the digests differ"
ratio "processor time against md5sum" "${processor[getFileMD5WithPath]}" "${processor[md5sum]}"
