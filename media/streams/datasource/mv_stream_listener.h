#pragma once

#include "media/streams/datasource/mv_stream_data_source.h"

// The cache may hold it for longer than its owner lives.
class MVStreamDataSource::CacheListener : public IMVCacheListener {
 public:
  // Once this returns, the one before hears nothing any more.
  void SetOwner(MVStreamDataSource* owner) {
    const std::scoped_lock lock(mLock);
    mOwner = owner;
  }

  void notify(const MVMessage& notice) override {
    const std::scoped_lock lock(mLock);
    if (mOwner) mOwner->OnNotice(notice);
  }

 private:
  std::recursive_mutex mLock;
  MVStreamDataSource* mOwner = nullptr;
};
