#!/bin/bash
# install_packages.sh LIST: installs those Debian packages of the list that are missing.
set -euo pipefail

mapfile -t missing < <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' |
  sed -n 's/^installed //p' | grep -vxFf - "$1")
[ ${#missing[@]} != 0 ] || exit 0

as_root=()
if [ "$(id -u)" != 0 ]; then
  command -v sudo >/dev/null && sudo true || {
    echo "Debian packages are missing. As root, run this, then try again:" >&2
    echo "apt-get update && apt-get install --no-install-recommends ${missing[*]}" >&2
    exit 1
  }
  as_root=(sudo)
fi

echo "Installing Debian packages:" "${missing[@]}"
# nginx serves files to tests; masked, it never runs as a service of the machine.
[[ " ${missing[*]} " != *" nginx-light "* ]] ||
  "${as_root[@]}" ln -sfn /dev/null /etc/systemd/system/nginx.service
apt=("${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -q -o DPkg::Lock::Timeout=600
  -o APT::Keep-Downloaded-Packages=false)
[ -t 1 ] || exec >/dev/null
"${apt[@]}" update
"${apt[@]}" install -y --no-install-recommends "${missing[@]}"
