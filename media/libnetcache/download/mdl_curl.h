#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "media/libnetcache/download/dl_curl.h"

// The handle behind the MDL_ functions, which tell what its operations do.
//
// The primary connection asks first and streams its share to the caller. Its Content-Range tells
// how much there is to share; only then do the secondaries start, each into its own buffer.
class MDLCurl {
 public:
  MDLCurl(OwnedDLCurl primary, CurlMulti multi)
      : mPrimary(std::move(primary)), mMulti(std::move(multi)) {}
  ~MDLCurl();

  int32_t download(DLRequest request, bool async, const DLEvents& events);
  int32_t stop(int64_t limitNs);
  int32_t setParameter(int32_t index, const void* value, int32_t length);
  int32_t addResolves(const std::string& host, const DL_Strings& addresses);
  int32_t setSpeed(bool enable, int32_t min, int32_t max, bool adaptive);
  int32_t reset();
  std::vector<DL_DebugData> debugList() const;

 private:
  struct Member {
    DLCurl* handle;
    OwnedDLCurl owned = {};  // a secondary's
    int64_t start = 0;
    int64_t asked = 0;                     // bytes from `start`; 0: to the end
    std::optional<int64_t> expected = {};  // its share; none: all that comes
    int64_t received = 0;
    std::unique_ptr<char[]> buffer = {};  // a secondary's, of `expected` bytes
    bool waiting = false;                 // to be attached, which no callback of libcurl may do
    bool inMulti = false;
    bool resumed = false;
    FileVersions versions = {};
    bool replaced = false;  // the file, between two of its requests

    CurlConnection& connection() const { return handle->connection(); }
    // The caller sees one answer, also when the primary has to ask again for its rest.
    bool showsHeaders() const { return !owned && !resumed; }
    bool hasShare() const { return expected && received >= *expected; }
  };

  void createMembers();
  void dlHandle_setopt(Member& member, const std::string& address);

  int32_t mdl_curl_thread();
  int32_t mdl_pollHandle();
  CURLMcode attachWaiting();
  int32_t handleEnded();
  int32_t onMemberEnded(Member& member, CURLcode code);
  int32_t checkShare(Member& member);
  bool mdl_reConnect(Member& member);
  void resume(Member& member);
  bool mdl_curl_progress_cb();

  void mdl_curl_header_cb(std::string_view line, const HeaderLine& meaning);
  void shareOut(int64_t totalSize);
  bool allocateBuffers(int64_t share);
  bool write(Member& member, std::string_view bytes);
  void deliverSecondaries();
  void recordMember(Member& member, int32_t result);
  void dropMembers();

  void* const mHandle = this;
  std::mutex apiMutex;  // taken before the task's and the primary's
  const OwnedDLCurl mPrimary;
  DLTask mTask{"MDLCurl", this};
  std::atomic<bool> mHasSecondaries = false;

  // The transfer's while it runs.
  CurlMulti mMulti;
  DLRequest mRequest;
  DLEvents mEvents;
  std::vector<Member> mMembers;  // the primary first; never resized while libcurl runs
  std::optional<int64_t> mTotalSize;
  int64_t mLastTickUs = 0;

  mutable std::mutex mDebugMutex;
  std::vector<DL_DebugData> mDebugList;
};
