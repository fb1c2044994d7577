#include "common/xo/util/wininet_http.h"

#include <gtest/gtest.h>

#include "common/xo/util/unicode.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

TEST(WinInetHttp, FetchesTheBodyAndNotesTheServersClock) {
  const std::pair<std::string, int64_t> cases[] = {
      {"Date: Sun, 06 Nov 1994 08:49:37 GMT", 784111777},
      {"date: Sun, 06 Nov 1994 08:49:37 GMT", 784111777},
      {"Date: Sun, 06 Nix 1994 08:49:37 GMT", 0},
      {"Date: Sun, 06 Nov 1994 08:49:37.0000000 GMT", 0},
      {"Date: today", 0},
  };
  support::HttpServer server;
  for (const auto& [header, time] : cases) {
    server.serve("/", {.body = "page", .headers = {header}});
    xo::common::Memory_Io target(16);
    WinInet_Http http;
    EXPECT_EQ(http.Download(xo::utils::utf8_to_unicode(server.url("/")), target, 0), 0);
    EXPECT_EQ(target.size(), 4);
    EXPECT_EQ(http.server_time, time) << header;
    EXPECT_LT(http.Download(L"file:///dev/null", target, 0), 0);
  }
}

TEST(WinInetHttp, TellsHowFarTheServicesClockIsAhead) {
  const support::TempHome home;
  support::HttpServer server;
  const support::ScopedVariable service("MIRVO_SERVICE", server.url(""));
  EXPECT_EQ(xo::utils::get_timeoffset_bysever(), 0u);
  server.serve("/", {.headers = {"Date: Fri, 01 Jan 2100 00:00:00 GMT"}});
  EXPECT_NEAR(xo::utils::get_timeoffset_bysever(), 4102444800 - std::time(nullptr), 600);
}
