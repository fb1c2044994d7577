#include "daemon/config/config.h"

#include <gtest/gtest.h>

#include "tests/support/temp_folder.h"

TEST(DaemonConfig, AsksTheConfiguredServiceAndNeverAMadeUpOne) {
  support::TempHome home;
  mxget::config settings;
  EXPECT_EQ(settings.play_info_host(), std::nullopt);
  EXPECT_FALSE(settings.rotate_play_info_hosts());

  support::ScopedVariable service("MIRVO_SERVICE", "http://127.0.0.1:8080");
  settings.reset();
  EXPECT_EQ(settings.play_info_host(), "http://127.0.0.1:8080");
}

TEST(DaemonConfig, PlayInfoHostsTakeTurns) {
  mxget::config settings;
  settings.play_info_hosts({"first", "second", "third"});
  for (const char* expected : {"second", "third", "first"}) {
    EXPECT_TRUE(settings.rotate_play_info_hosts());
    EXPECT_EQ(settings.play_info_host(), expected);
  }
}
