#pragma once

#include <cstdint>
#include <mutex>
#include <string>

#include "media/libnetcache/tools/mv_codes.h"
#include "media/libnetcache/tools/mv_message.h"

// How a load controller reports to its source, from its own thread and from the transfer's. The
// source outlives its controller, which holds no reference to it.
class IMVLoadListener : public MVRefBase {
 public:
  // An MVNotice. The listener may change the message and pass it on.
  virtual void notify(MVMessage& message) = 0;
  // With MV_NOTICE_SESSION, `type` is an MVSessionFact.
  virtual void updateSessionInfo(int32_t /*what*/, int32_t /*type*/, int32_t /*value*/,
                                 const std::string& /*text*/) {}
};

// How a client hears of its source: on the thread that raised the event, often a loader's. It must
// not wait for that source, so it neither seeks, closes nor releases it from here.
class IMVCacheListener : public MVRefBase {
 public:
  virtual void notify(const MVMessage& message) = 0;
};

// Where a source keeps its client's listener. Any thread; the listener runs without the lock.
class MVListenerSlot {
 public:
  void set(MVRefPtr<IMVCacheListener> listener);
  MVRefPtr<IMVCacheListener> get() const;

  // Nothing happens without a listener.
  void notify(const MVMessage& message) const;
  // Sends the entries as MV_NOTICE_INFO.
  void sendInfo(MVInfoCode code, MVMessage entries = MVMessage()) const;
  // Sends MV_INFO_SUB_ERROR when the error's message has a "sub_error_code".
  void sendSubError(const MVMessage& error) const;

 private:
  mutable std::mutex mLock;
  MVRefPtr<IMVCacheListener> mListener;
};
