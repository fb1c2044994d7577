#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "media/libnetcache/api/mvcache.h"
#include "media/libnetcache/base/test_doubles.h"
#include "media/libnetcache/tools/mvplog.h"
#include "tests/support/http_server.h"
#include "tests/support/noise.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

// For the tests that read over the network as a player would.

using support::noise;

// One opened source.
class Reader {
 public:
  explicit Reader(const std::string& uri, MVMessage options = MVMessage(), bool preload = false)
      : id(mvcache_create_from_uri_with_listener(uri, &options, heard)),
        error(mvcache_open(id, preload)) {}
  ~Reader() { mvcache_release(id, 0); }

  // Until there are so many bytes, the file ends or an error comes.
  std::string read(size_t count) {
    std::string bytes(count, '\0');
    size_t got = 0;
    EXPECT_TRUE(support::waitUntil([&] {
      if (error < 0) return true;
      const int32_t result = mvcache_read(id, &bytes[got], static_cast<int32_t>(count - got));
      if (result > 0) got += result;
      if (result < 0 && result != MVERR_STALL && result != MVERR_AGAIN) error = result;
      return got == count;
    }));
    return bytes.substr(0, got);
  }
  std::string readAt(int64_t offset, size_t count) {
    error = 0;
    EXPECT_EQ(mvcache_seek(id, offset, SEEK_SET), offset);
    return read(count);
  }

  const std::shared_ptr<RecordingListener> heard = std::make_shared<RecordingListener>();
  const int32_t id;
  int32_t error;
};

// A started cache and a server.
class CacheOverHttp : public testing::Test {
 protected:
  CacheOverHttp() { mvcache_init(mHome / "cache", 64, 4, nullptr, 0); }
  ~CacheOverHttp() override {
    mvcache_finish();
    mvplog_clear_callback();
    mvcache_set_httpdns_resolver(nullptr);
    mvcache_set_pcdn_callbacks(nullptr, nullptr);
  }

  void restart() {
    mvcache_finish();
    mvcache_init(mHome / "cache", 64, 4, nullptr, 0);
  }
  std::string serve(const std::string& path, support::HttpReply reply) {
    mServer.serve(path, std::move(reply));
    return mServer.url(path);
  }
  // The first requests get these answers, all later ones the last.
  std::string serveInTurn(const std::string& path, std::vector<support::HttpReply> replies) {
    mServer.serve(path, [replies, turn = std::make_shared<size_t>()](const support::HttpRequest&) {
      return replies[std::min((*turn)++, replies.size() - 1)];
    });
    return mServer.url(path);
  }
  std::vector<std::string> ranges() const {
    std::vector<std::string> asked;
    for (const support::HttpRequest& request : mServer.requests())
      asked.push_back(request.headers.at("range"));
    return asked;
  }
  // Under this name the resolver is asked, and the system knows no address.
  std::string namedUrl(const std::string& path) const {
    return "http://films.invalid:" + std::to_string(mServer.port()) + path;
  }

  support::TempHome mHome;
  support::HttpServer mServer{"127.0.0.3"};
};
