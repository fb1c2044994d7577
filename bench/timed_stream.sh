#!/bin/bash
# RTMP from nginx, read through the cache: whole, across a restart of the server, sought, and live.
source "$(dirname "$0")"/common.sh
build read_timed_stream
reader=("$built"/bench/timed_stream/read_timed_stream "$scratch"/cache)
server=127.$((RANDOM % 250 + 1)).$((RANDOM % 250)).2
film=rtmp://$server/vod/film.flv
cd "$scratch"

# Far more than the queue and the sockets hold.
ffmpeg -v error -f lavfi -i testsrc2=s=640x360:d=24,noise=alls=40:allf=t -f lavfi -i sine=d=24 \
  -c:v libx264 -preset ultrafast -b:v 10M -g 25 -c:a aac -flvflags add_keyframe_index film.flv
cat >nginx.conf <<CONF
load_module /usr/lib/nginx/modules/ngx_rtmp_module.so;
daemon off; master_process off; pid nginx.pid; error_log stderr crit;
events {}
rtmp {
  access_log off;
  out_queue 4096;  # when that is full, the server drops packets
  server { listen $server:1935; application vod { play $scratch; } application live { live on; } }
}
CONF
serve() {
  PATH=$PATH:/usr/sbin nginx -p "$scratch" -c nginx.conf &
  nginx=$!
}
# Size and checksum of each packet, stream by stream.
packets() { ffmpeg -v fatal -i "$1" -c copy -f framecrc - | grep -v '^#' | cut -d, -f1,5,6 | sort -sk1,1; }
same() { diff <(packets film.flv) <(packets "$2") && echo "$1: $(packets "$2" | wc -l) packets equal"; }
probe() { ffprobe -v fatal -count_frames -of csv=p=0 -show_entries stream=codec_name,nb_read_frames "$1" | xargs; }

serve
measure recording "${reader[@]}" "$film" whole.flv
same "Recording of $(du -m film.flv | cut -f1) MB" whole.flv

mkfifo pipe
"${reader[@]}" "$film" pipe >/dev/null &
exec 3<pipe
head -c 3000000 <&3 >broken.flv
kill -9 $nginx
wait $nginx 2>/dev/null || true
serve 3<&-
cat <&3 >>broken.flv
same "Server killed after 3 MB" broken.flv

"${reader[@]}" "$film" sought.flv 12000 >/dev/null
landed=$(ffprobe -v error -of csv=p=0 -show_entries packet=dts sought.flv | awk -F, '$1 > 1000 && !seen++ { print $1 }')
frames=$(probe sought.flv)
echo "Sought to 12000 ms, went on at $landed ms; frames: $frames"
((landed >= 11000 && landed <= 13100))

ffmpeg -v fatal -re -stream_loop -1 -i film.flv -c copy -f flv "rtmp://$server/live/show" &
timeout 5 "${reader[@]}" "rtmp://$server/live/show" live.flv >/dev/null || [ $? = 124 ]
frames=$(probe live.flv)
echo "Live for 5 s; frames: $frames"
kill $!
