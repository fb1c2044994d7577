/*
 * Test doubles for a listener and a load controller, which record what reaches them so that a test
 * can look at it afterwards. RecordingListener stores messages under a lock and hands out filtered
 * copies. IdleController keeps offsets and message codes without a lock, and fills queries from
 * what the test has put into `answers`.
 */
#pragma once

#include <mutex>
#include <utility>
#include <vector>

#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/base/mv_load_controller.h"

// For the tests of the cache's folders.

// A client that keeps what it is told. Any thread.
class RecordingListener : public IMVCacheListener {
 public:
  void notify(const MVMessage& message) override {
    const std::scoped_lock lock(mLock);
    mMessages.push_back(message);
  }

  std::vector<MVMessage> all(int32_t code) const {
    const std::scoped_lock lock(mLock);
    // Filters a copy: the record stays whole, and messages that arrive later don't disturb the
    // caller's result.
    std::vector<MVMessage> found = mMessages;
    std::erase_if(found, [code](const MVMessage& message) { return message.msgCode != code; });
    return found;
  }
  std::vector<MVMessage> infos(MVInfoCode code) const {
    std::vector<MVMessage> found = all(MV_NOTICE_INFO);
    // Needs no lock, since `all` has taken it and returned a copy. A notice without "info_code"
    // counts as code 0.
    std::erase_if(found,
                  [code](const MVMessage& info) { return info.int32Or("info_code", 0) != code; });
    return found;
  }

 private:
  mutable std::mutex mLock;
  std::vector<MVMessage> mMessages;
};

// A controller that loads nothing and notes what it is asked. One thread.
class IdleController : public IMVLoadController {
 public:
  explicit IdleController(MVCacheContextRef context) : IMVLoadController(std::move(context)) {}

  int32_t init() override { return 0; }
  int32_t release() override { return 0; }
  // `emplace_back` returns the new element, so the answer is the offset asked for.
  int64_t seekTo(int64_t offset, bool) override { return seeks.emplace_back(offset); }
  int32_t pause() override { return 0; }
  int32_t resume() override { return 0; }
  void config(const MVMessage&) override {}
  int32_t getInfo(MVMessage& query) override {
    query.fillFrom(answers);
    return 0;
  }
  int32_t getDownloadStatInfo(MVDownloadStatInfo&) override { return 0; }
  void postMsg(MVMessageRef message) override { posted.push_back(message->msgCode); }
  int32_t sendMsg(MVMessageRef message) override {
    sent.push_back(message->msgCode);
    return 0;
  }
  bool goesAroundTheProxy() const { return mP2pSwitchToCdn; }

  MVMessage answers;
  std::vector<int64_t> seeks;
  std::vector<int32_t> posted, sent;
};
