/*
 * Reads a generated file from local HTTP servers through ReadThroughCache, and compares the bytes,
 * the error and the byte counts. Each read starts and finishes the cache anew, so a later read can
 * find earlier data only in the cache folder.
 */
#include "tools/cache_read/cache_read.h"

#include <gtest/gtest.h>

#include "media/libnetcache/tools/mv_error.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace {
constexpr int64_t kMiB = 1 << 20;

class CacheRead : public testing::Test {
 protected:
  CacheRead() {
    // Counted lines make the content differ from place to place, so bytes from a wrong offset do
    // not match.
    for (int line = 0; mFile.size() < 3 * kMiB; ++line) mFile += std::to_string(line) + '\n';
    mServer.serve("/file.ts", support::HttpReply{.body = mFile});
  }

  ReadResult read(const ReadRequest& request) {
    mGot.clear();
    return ReadThroughCache(request, [this](std::span<const uint8_t> bytes) {
      mGot.append(bytes.begin(), bytes.end());
      return true;
    });
  }

  support::TempHome mHome;
  support::HttpServer mServer{"127.0.0.2"};
  std::string mFile;
  std::string mGot;
};

TEST_F(CacheRead, WritesOnlyTheRangeAndFindsItOnDiskNextTime) {
  ReadRequest request = {mServer.url("/file.ts"), mHome / "cache", kMiB + 10, 5000};
  // The first round has to use the network and the second the disk. Only 5000 bytes are wanted,
  // yet at least 1 MiB is counted, because whole blocks are read.
  for (const bool stored : {false, true}) {
    const ReadResult result = read(request);
    EXPECT_EQ(result.error, 0);
    EXPECT_EQ(result.size, std::ssize(mFile));
    EXPECT_EQ(mGot, mFile.substr(kMiB + 10, 5000));
    EXPECT_GE(stored ? result.diskBytes : result.networkBytes, kMiB);
    EXPECT_EQ(result.diskBytes > 0, stored);
  }
  // From a start beyond 1 MiB, the length of the whole file reaches past the end.
  request.length = mFile.size();
  EXPECT_EQ(read(request).error, MVERR_EOF);
}

TEST_F(CacheRead, FetchesASegmentFromEachAddressInPart) {
  // All servers share one port, because the URL names a single port and only the addresses differ.
  support::HttpServer second("127.0.0.3", mServer.port()), third("127.0.0.4", mServer.port());
  second.serve("/file.ts", support::HttpReply{.body = mFile});
  third.serve("/file.ts", support::HttpReply{.body = mFile});

  // Names under .invalid do not resolve, so the bytes must come through the given addresses.
  const std::string url = "http://films.invalid:" + std::to_string(mServer.port()) + "/file.ts";
  EXPECT_EQ(read({.url = url, .addresses = {"127.0.0.2", "127.0.0.3", "127.0.0.4"}}).error, 0);
  // A plain truth check keeps a failure from printing megabytes of text.
  EXPECT_TRUE(mGot == mFile);
  for (const support::HttpServer* server : {&mServer, &second, &third})
    EXPECT_FALSE(server->requests().empty());
}
}  // namespace
