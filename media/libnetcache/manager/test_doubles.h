#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "media/libnetcache/manager/mv_makers.h"
#include "media/libnetcache/url/mv_scheme_parser.h"

// For the tests of the manager and of the cache's interface.

inline std::string SliceUri(const std::string& url, int32_t playerId,
                            MVSchemeParser::Attributes more = {}) {
  // Appended after `more`, so a test's own "ads" or "playerid" comes first in the URL.
  more.insert(more.end(), {{"ads", "0"}, {"playerid", std::to_string(playerId)}});
  return MVSchemeParser::encode(url, more);
}

// A source whose content is its URL, and which answers queries with what it was configured with.
class MadeUpSource : public MVSource {
 public:
  MadeUpSource(std::string sourceKind, MVSourceRequest madeFrom)
      : kind(std::move(sourceKind)), request(std::move(madeFrom)) {}

  void setListener(MVRefPtr<IMVCacheListener> client) override { listener.set(std::move(client)); }
  int32_t open(bool) override {
    // The hook runs before isOpen is set, so a close from inside it finds nothing to close. A
    // "broken" source also ends up marked open.
    if (whileOpening) whileOpening();
    isOpen = true;
    return request.url.find("broken") == std::string::npos ? 0 : MVERR_IO;
  }
  void close() override {
    // The exchange lets one of several closes run the hook, and none if the source wasn't open.
    if (isOpen.exchange(false) && whileClosing) whileClosing();
  }
  void interrupt() override { interrupted = true; }
  int32_t read(std::span<uint8_t> buffer) override {
    if (whileReading) whileReading();
    // Reads go on from where the last one stopped. A URL of 27 characters read by fours gives six
    // times 4, then 3, then MVERR_EOF.
    const size_t count = std::min(buffer.size(), request.url.size() - mOffset);
    std::copy_n(request.url.begin() + mOffset, count, buffer.begin());
    mOffset += count;
    return count > 0 ? static_cast<int32_t>(count) : MVERR_EOF;
  }
  int64_t seek(int64_t offset, int32_t) override { return mOffset = offset; }
  int64_t read_seek(int64_t timeMs, int32_t flags) override { return timeMs + flags; }
  int32_t getSize(int64_t* size) override {
    *size = std::ssize(request.url);
    return request.url.find("sizeless") == std::string::npos ? 0 : MVERR_SIZE;
  }
  int32_t getDownloadStatInfo(MVDownloadStatInfo& info) override {
    info.url = request.url;
    info.speed = speed;
    return speed < 0 ? -1 : 0;
  }
  int32_t getInfo(MVMessage& query) override {
    const std::scoped_lock lock(mLock);
    // Refreshed on each query, so the answer follows the current state and not what was
    // configured.
    mSettings.setInt32("is_running", isOpen);
    mSettings.setInt32("is_m3u8", request.url.ends_with("m3u8"));
    query.fillFrom(mSettings);
    return 0;
  }
  void config(MVMessage& parameters) override {
    const std::scoped_lock lock(mLock);
    // Settings add up over all calls, while mLastConfig holds the latest message alone.
    mSettings.append(parameters);
    mLastConfig = parameters;
  }
  void notify(MVMessage& message) override { listener.notify(message); }

  MVMessage lastConfig() const {
    const std::scoped_lock lock(mLock);
    return mLastConfig;
  }

  const std::string kind;
  const MVSourceRequest request;
  MVListenerSlot listener;
  // Atomic because tests open and close from several threads.
  std::atomic<bool> isOpen{false}, interrupted{false};
  double speed = 0;  // negative: it has nothing to tell
  std::function<void()> whileOpening, whileReading, whileClosing;

 private:
  size_t mOffset = 0;
  mutable std::mutex mLock;  // guards the next two
  MVMessage mSettings, mLastConfig;
};

class MockPreloadManager : public IMVPreloadManager {
 public:
  MOCK_METHOD(int32_t, start, (), (override));
  MOCK_METHOD(void, stop, (), (override));
  MOCK_METHOD(int32_t, addPreloadTask, (const std::string&, int64_t), (override));
  MOCK_METHOD(int32_t, addPreloadTaskWithHeader, (const std::string&, const char*), (override));
  MOCK_METHOD(int32_t, delPreloadTask, (int32_t, bool), (override));
  MOCK_METHOD(void, setMaxRunning, (int32_t), (override));
};

// `*preloads` gets the preload manager when it is made.
inline MVMakers MadeUpMakers(MockPreloadManager** preloads) {
  const auto maker = [](const char* kind) {
    return [kind](const MVSourceRequest& request) {
      return std::make_shared<MadeUpSource>(kind, request);
    };
  };
  // The order is that of MVMakers' fields.
  return {maker("cache"), maker("general"), maker("timed"), maker("preload"),
          [preloads](IMVCacheManager&) {
            // NiceMock keeps quiet about calls no test expects, and the default result of 0 lets
            // `start` succeed.
            auto made = std::make_unique<testing::NiceMock<MockPreloadManager>>();
            *preloads = made.get();
            return made;
          }};
}
