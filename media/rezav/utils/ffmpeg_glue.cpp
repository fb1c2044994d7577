/*
 * Connects FFmpeg's process-wide hooks to the player: log lines go to the report sink, messages to
 * one registered callback, and interrupt queries to the reader of an input. Registering and
 * withdrawing take the callback lock exclusively, posting takes it shared. Posts can thus run side
 * by side, while a withdrawal waits for them to finish. The callback must therefore not register
 * or withdraw on its own thread, which still holds the lock.
 */
#include "media/rezav/utils/ffmpeg_glue.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <shared_mutex>

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"

namespace {

// Shared while the callback runs, so that its player can wait for that to end.
std::shared_mutex gCallbackLock;
AppMsgProc* gCallback = nullptr;
void* gCallbackContext = nullptr;

void ForwardLog(void*, int level, const char* format, va_list arguments) {
  // The level has to equal AV_LOG_ERROR; warnings and other levels end here, before any text is
  // formatted.
  const ZudReportSink* const sink = level == AV_LOG_ERROR ? ZudLogReportSink() : nullptr;
  if (!sink) return;
  const CThread::NoExit calledFromC;
  char prefix[256];
  snprintf(prefix, sizeof(prefix), "[%lu][MVPLOG][%s][%d]", pthread_self(), kNoTag,
           sink->threadPlayerId());
  char message[1024];
  vsnprintf(message, sizeof(message), format, arguments);
  // The finished text goes through "%s", so a percent sign in it is not taken for a format.
  // Messages were cut to 1023 characters before.
  sink->print(prefix, "%s", BlankSecrets(message).c_str());
}

}  // namespace

void ZudFFMpegSetUp() {
  static std::once_flag initialised;
  std::call_once(initialised, [] {
    avformat_network_init();
    av_log_set_callback(ForwardLog);
  });
}

int32_t ZudFFMpegGlobalInit(AppMsgProc* callback, void* context) {
  ZudFFMpegSetUp();
  const std::scoped_lock lock(gCallbackLock);
  // Both change under one lock, so a post never pairs one player's callback with another's
  // context.
  gCallback = callback;
  gCallbackContext = context;
  return ME_OK;
}

int32_t ZudFFMpegGlobalDeinit() { return ME_OK; }

void ZudFFMpegWithdrawCallback(void* context) {
  const std::scoped_lock lock(gCallbackLock);
  // A player that was already replaced finds another context here and leaves its successor
  // registered.
  if (gCallbackContext == context) gCallbackContext = nullptr;
}

void ZudFFMpegPostMessage(int32_t id, int32_t value) {
  ZudLogPrint(LOG_VERBOSE, kNoTag, "0. ffmpeg message comes: %d, %d", id, value);
  const CThread::NoExit calledFromC;
  const std::shared_lock lock(gCallbackLock);
  if (!gCallback || !gCallbackContext) return;
  ZudLogPrint(LOG_VERBOSE, kNoTag, "1. ffmpeg message comes: %d, %d", id, value);
  SMsg message(MSG_FFMPEG_NOTICE);
  message.param.setInt32("ffmpeg msg id", id);
  message.param.setInt32("ffmpeg msg value", value);
  gCallback(gCallbackContext, message);
}

int ZudFormatInterruptCallback(void* opaque) {
  const CThread::NoExit calledFromC;
  // A result other than 0 makes FFmpeg abandon the blocking operation. The opaque pointer must
  // have been an IInterruptQuery* when it became void*, since this cast cannot adjust for another
  // base class.
  return CThread::IsEnding() || (opaque && static_cast<IInterruptQuery*>(opaque)->IsInterrupted());
}
