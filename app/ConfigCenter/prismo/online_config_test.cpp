/*
 * Takes the one shared configuration through a first delivery, a heart-beat that changes a switch
 * while another thread reads it, and a failed request, each step starting from the state that the
 * last one left.
 */
#include "app/ConfigCenter/prismo/online_config.h"

#include <thread>

#include "tests/qt_main/test_window.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace {

support::HttpReply delivery(const std::string& value) {
  // The value is pasted in as raw JSON, so 1 arrives as a number and "two" needs its own quotes.
  return {.body = R"({"e":{"code":0,"lastts":7,"hbtime":30},"method":{"mvmac_play":{"g":{"k":)" +
                  value + "}}}}",
          .headers = {"Content-Type: text/plain"}};
}

QString theSwitch() { return Vantor::getConfigByGroupName("g", "k", "default"); }

TEST(OnlineConfig, AHeartBeatChangesASwitchUnderItsReaderAndAFailureEndsBoth) {
  support::HttpServer server;
  const support::ScopedVariable address("MIRVO_SERVICE", server.url(""));
  PrismoOnlineConfig* config = PrismoOnlineConfig::shareInstance();
  server.serve("/check", delivery("1"));
  PrismoInterface::initializePrismo(1, nullptr, nullptr);
  ASSERT_TRUE(support::runUntil([] { return theSwitch() == "1"; }));
  // The delivery asks for 30 seconds, which is below the shortest allowed and is raised to 60.
  EXPECT_GE(config->heartbeatDelay(), std::chrono::seconds(60));

  std::atomic<bool> seen = false;
  // Declared after `seen`, so it is stopped and joined before that goes, even if the value never
  // comes.
  const std::jthread reader([&](std::stop_token stop) {
    while (!seen && !stop.stop_requested()) seen = theSwitch() == "two";
  });
  server.serve("/check", delivery("\"two\""));
  config->heartbit();
  EXPECT_TRUE(support::runUntil([&] { return seen.load(); }));

  server.serve("/check", support::HttpReply{.status = 500});
  config->heartbit();
  EXPECT_TRUE(support::runUntil([] { return theSwitch() == "default"; }));
  EXPECT_FALSE(config->heartbeatDelay());
}

}  // namespace
