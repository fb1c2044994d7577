# Sourced first by the benchmarks with real renderers, which refuse the loopback. They go on in a
# network of their own with the one interface $lan, so that nothing goes out on the real one.
lan=lan0
if [ -z "${OWN_NETWORK:-}" ]; then
  "$(dirname "$0")"/../cmake/install_packages.sh "$(dirname "$0")"/packages.txt
  OWN_NETWORK=1 exec unshare $([ "$(id -u)" = 0 ] || echo --map-root-user) --net "$0" "$@"
fi
if ! ip link show $lan &>/dev/null; then
  ip link add $lan type veth peer name lan1
  ip address add 10.77.0.1/24 dev $lan
  for link in lo $lan lan1; do ip link set $link up; done
  ip route add default dev $lan
fi
unset {http,https,all}_proxy {HTTP,HTTPS,ALL}_PROXY

# start_renderer NAME: it plays into nothing, and writes $scratch/NAME.log.
renderer_port=49500
start_renderer() {
  ((++renderer_port))
  gmediarender -I $lan -p $renderer_port --uuid "mirvo-$1" -f "$1" --logfile "$scratch/$1.log" \
    --gstout-audiopipe 'fakesink sync=true' --gstout-videopipe 'fakesink sync=true' &>/dev/null &
}
