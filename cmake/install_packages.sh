#!/bin/bash
# install_packages.sh LIST: installs those Debian packages of the list that are missing.
set -euo pipefail

as_root() {
  if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi
}

mapfile -t missing < <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' |
  sed -n 's/^installed //p' | grep -vxFf - "$1")
[ ${#missing[@]} != 0 ] || exit 0

echo "Installing Debian packages:" "${missing[@]}"
# nginx serves files to tests; masked, it never runs as a service of the machine.
[[ " ${missing[*]} " != *" nginx-light "* ]] ||
  as_root ln -sfn /dev/null /etc/systemd/system/nginx.service
apt=(env DEBIAN_FRONTEND=noninteractive apt-get -qq -o DPkg::Lock::Timeout=600)
as_root "${apt[@]}" update
as_root "${apt[@]}" install -y --no-install-recommends "${missing[@]}" >/dev/null
