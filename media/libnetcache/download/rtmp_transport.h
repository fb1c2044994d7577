#pragma once

#include <curl/curl.h>

#include <functional>
#include <stop_token>
#include <string_view>

#include "media/libnetcache/download/dl_task.h"

struct RTMP;

// RTMP_Init for any thread. librtmp's own sets the process's TLS context up without a lock.
void InitRtmp(RTMP* rtmp);

struct RtmpListener {
  std::function<void()> onRequestSent;
  std::function<void()> onPlaying;
  // A DL_ChunkHeader and FLV bytes.
  std::function<void(std::string_view packet)> onPacket;
  // Also while nothing arrives. False aborts.
  std::function<bool()> onTick;
};

// Plays the request's stream over a connected socket, which it closes, until the stream ends, fails
// or is stopped. The listener is called on this thread. Results are those libcurl would give.
CURLcode PlayRtmp(int socket, const DLRequest& request, long handshakeSeconds, std::stop_token stop,
                  const RtmpListener& listener);
