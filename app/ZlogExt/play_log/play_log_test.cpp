/*
 * Drives the play log through its real switch and reads back the file that it leaves.
 */
#include <gmock/gmock.h>

#include "app/ConfigCenter/prismo/online_config.h"
#include "app/NUVNotification/commands.h"
#include "app/ZlogExt/play_log/play_log.h"
#include "common/osal/whole_file.h"

using testing::HasSubstr;
using testing::Not;

TEST(PlayLog, KeepsOnlyItsOwnLinesAfterTheSwitchAndNoPassword) {
  auto* log = TRDManagerService::shareInstance();
  log->playlog("early");
  // A line dropped by the switch does not even create the file.
  EXPECT_EQ(log->lastPlaylogPath(), "");

  const QVariantMap groups{{"pre_request_config", QVariantMap{{"playlogEnable", 1}}}};
  PrismoOnlineConfig::shareInstance()->setPrismoMethodMap({{"mvmac_play", groups}});
  NUVNotification::syncPostNotify(commands::kPrismoRefresh);
  // Called directly, as log() would write later from its queue.
  log->playlog(R"(played {"password":"sesame"})");
  qInfo("foreign");

  const std::string text = ReadWholeFile(log->lastPlaylogPath().toStdString()).value_or("");
  // The bracket closes the build time that playlog() puts before the text.
  EXPECT_THAT(text, HasSubstr("]:played"));
  for (const char* absent : {"early", "sesame", "foreign"})
    EXPECT_THAT(text, Not(HasSubstr(absent)));
}
