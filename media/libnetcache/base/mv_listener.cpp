/*
 * Keeps a client's listener and passes messages to it; `sendSubError` goes through `sendInfo`,
 * which goes through `notify`.
 */
#include "media/libnetcache/base/mv_listener.h"

#include <utility>

void MVListenerSlot::set(MVRefPtr<IMVCacheListener> listener) {
  const std::scoped_lock lock(mLock);
  mListener.swap(listener);  // the old one goes when the lock is free
}

// The returned reference keeps the listener alive through a call even when `set` replaces it
// meanwhile.
MVRefPtr<IMVCacheListener> MVListenerSlot::get() const {
  const std::scoped_lock lock(mLock);
  return mListener;
}

void MVListenerSlot::notify(const MVMessage& message) const {
  if (const auto listener = get()) listener->notify(message);
}

void MVListenerSlot::sendInfo(MVInfoCode code, MVMessage entries) const {
  entries.msgCode = MV_NOTICE_INFO;
  entries.setInt32("info_code", code);
  notify(entries);
}

void MVListenerSlot::sendSubError(const MVMessage& error) const {
  int32_t code = 0;
  // An error without a sub-code is dropped silently.
  if (!error.findInt32("sub_error_code", &code)) return;
  MVMessage entries;
  entries.setInt32("sub_error_code", code);
  sendInfo(MV_INFO_SUB_ERROR, std::move(entries));
}
