#include "media/libnetcache/download/rtmp_transport.h"

#include <fcntl.h>
#include <librtmp/log.h>
#include <librtmp/rtmp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <memory>
#include <mutex>
#include <set>
#include <utility>

#include "media/libnetcache/download/curl_multi.h"
#include "media/libnetcache/download/dl_log.h"
#include "media/libnetcache/download/flv_packets.h"

namespace {
// For the rest of a chunk that has begun; between chunks we wait as long as the caller does.
constexpr long kChunkSeconds = 30;
// What RTMP_ClientPacket answers.
enum { kMediaMessage = 1, kStreamComplete = 2 };

void LogFromLibrary(int level, const char* format, va_list arguments) {
  if (level > RTMP_LOGWARNING) return;
  char text[512];
  vsnprintf(text, sizeof(text), format, arguments);
  DLLog(level == RTMP_LOGWARNING ? LOG_WARNING : LOG_ERROR, nullptr, "%s", text);
}

// librtmp writes to closed connections without MSG_NOSIGNAL.
class NoSigpipe {
 public:
  NoSigpipe() {
    sigemptyset(&mPipe);
    sigaddset(&mPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &mPipe, &mBefore);
  }
  ~NoSigpipe() {
    const timespec noWait{};
    sigtimedwait(&mPipe, nullptr, &noWait);
    pthread_sigmask(SIG_SETMASK, &mBefore, nullptr);
  }

 private:
  sigset_t mPipe, mBefore;
};

class RtmpSession {
 public:
  RtmpSession(int socket, const DLRequest& request, const RtmpListener& listener)
      : mSocket(socket),
        mUrl(request.url),
        mListener(listener),
        mPackets(RtmpStartOf(request.headers), listener.onPacket) {
    if (mRtmp) InitRtmp(mRtmp.get());
  }
  ~RtmpSession() {
    RTMPPacket_Free(&mMessage);
    if (mRtmp) RTMP_Close(mRtmp.get());
    close(mSocket);
  }

  // Any thread: ends whatever librtmp is waiting for.
  void interrupt() { shutdown(mSocket, SHUT_RDWR); }

  CURLcode connect(long seconds) {
    // Behind a blank librtmp would read options, which can name files and other servers.
    if (mUrl.find(' ') != mUrl.npos) return CURLE_URL_MALFORMAT;
    if (!mRtmp) return CURLE_OUT_OF_MEMORY;
    if (!RTMP_SetupURL(mRtmp.get(), mUrl.data())) return CURLE_URL_MALFORMAT;
    mRtmp->Link.seekTime = mPackets.playFrom();

    // librtmp closes its descriptor whenever it likes; ours stays valid for interrupt().
    mRtmp->m_sb.sb_socket = fcntl(mSocket, F_DUPFD_CLOEXEC, 0);
    if (!RTMP_IsConnected(mRtmp.get())) return CURLE_FAILED_INIT;
    fcntl(mSocket, F_SETFL, fcntl(mSocket, F_GETFL) & ~O_NONBLOCK);
    mRtmp->m_bSendCounter = true;
    setReceiveTimeout(seconds);
    if (!RTMP_Connect1(mRtmp.get(), nullptr)) {
      if (RTMP_IsTimedout(mRtmp.get())) return CURLE_OPERATION_TIMEDOUT;
      return cannotEncrypt() ? CURLE_URL_MALFORMAT : CURLE_COULDNT_CONNECT;
    }
    setReceiveTimeout(kChunkSeconds);
    mListener.onRequestSent();
    return CURLE_OK;
  }

  CURLcode play(const std::stop_token& stop) {
    while (!stop.stop_requested() && mListener.onTick()) {
      if (!waitForChunk()) continue;
      if (!readChunk()) return CURLE_RECV_ERROR;
      if (!RTMPPacket_IsReady(&mMessage)) continue;
      if (handleMessage() == kStreamComplete) return CURLE_OK;
      // librtmp hangs up when the server refuses.
      if (!RTMP_IsConnected(mRtmp.get()))
        return mPlaying ? CURLE_RECV_ERROR : CURLE_REMOTE_FILE_NOT_FOUND;
    }
    return CURLE_ABORTED_BY_CALLBACK;
  }

 private:
  // Some builds of librtmp refuse the key that they have made for an encrypted stream, and send
  // nothing: the server is still there and waits.
  bool cannotEncrypt() const {
    pollfd server{mSocket, POLLIN | POLLRDHUP, 0};
    if (!mUrl.starts_with("rtmpe://") || poll(&server, 1, 0) != 0) return false;
    DLLog(LOG_ERROR, nullptr, "librtmp can't encrypt");
    return true;
  }

  void setReceiveTimeout(long seconds) {
    const timeval limit{seconds, 0};
    setsockopt(mSocket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit));
  }

  bool waitForChunk() {
    pollfd readable{mSocket, POLLIN, 0};
    return mRtmp->m_sb.sb_size > 0 || poll(&readable, 1, CurlMulti::kTickMs) > 0;
  }

  bool readChunk() {
    if (!RTMP_ReadPacket(mRtmp.get(), &mMessage)) {
      // From its second chunk on, a message's body is the channel's, and librtmp frees it.
      if (mChannelsInMessage.contains(mMessage.m_nChannel)) mMessage.m_body = nullptr;
      return false;
    }
    if (RTMPPacket_IsReady(&mMessage)) {
      mChannelsInMessage.erase(mMessage.m_nChannel);
    } else {
      mChannelsInMessage.insert(mMessage.m_nChannel);
    }
    return true;
  }

  int handleMessage() {
    const int meaning = mMessage.m_nBodySize ? RTMP_ClientPacket(mRtmp.get(), &mMessage) : 0;
    if (mRtmp->m_bPlaying && !std::exchange(mPlaying, true)) mListener.onPlaying();
    if (meaning == kMediaMessage) {
      mPackets.setRecorded(RTMP_GetDuration(mRtmp.get()) > 0);
      mPackets.add(mMessage.m_packetType, mMessage.m_nTimeStamp,
                   {mMessage.m_body, mMessage.m_nBodySize});
    }
    RTMPPacket_Free(&mMessage);
    return meaning;
  }

  const int mSocket;
  std::string mUrl;  // librtmp points into it
  const RtmpListener& mListener;
  FlvPackets mPackets;
  const std::unique_ptr<RTMP, decltype(&RTMP_Free)> mRtmp{RTMP_Alloc(), RTMP_Free};
  RTMPPacket mMessage{};
  std::set<int> mChannelsInMessage;  // more chunks of it are to come
  bool mPlaying = false;
};
}  // namespace

void InitRtmp(RTMP* rtmp) {
  static std::mutex lock;
  std::lock_guard guard(lock);
  RTMP_Init(rtmp);
}

CURLcode PlayRtmp(int socket, const DLRequest& request, long handshakeSeconds, std::stop_token stop,
                  const RtmpListener& listener) {
  static std::once_flag logRouted;
  std::call_once(logRouted, RTMP_LogSetCallback, LogFromLibrary);

  const NoSigpipe noSigpipe;
  RtmpSession session(socket, request, listener);
  const std::stop_callback interrupt(stop, [&] { session.interrupt(); });
  CURLcode code = session.connect(handshakeSeconds);
  if (code == CURLE_OK) code = session.play(stop);
  return stop.stop_requested() ? CURLE_ABORTED_BY_CALLBACK : code;
}
