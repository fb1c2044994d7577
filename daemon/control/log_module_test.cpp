#include "daemon/control/log_module.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "common/osal/whole_file.h"
#include "common/xo/runtime/log_manager.h"
#include "common/xo/runtime/singleton.h"
#include "daemon/config/config.h"

using namespace xo::common;

TEST(LogModule, SetsTheLoggerUpFromTheSettings) {
  mxget::config& settings = *Singleton<mxget::config>::instance();
  settings.reset();
  settings.logFile = testing::TempDir() + "log_module_" + std::to_string(getpid());
  const struct {
    int level, sinks;
    std::string expected;
  } cases[] = {{settings.logLevel, settings.logSinks, "info\n{}\n"},
               {1, 0, "debug\ninfo\n{}\n"},
               {0, 4, "info\n{}\n"},
               {0, 0, ""}};
  for (const auto& [level, sinks, expected] : cases) {
    SCOPED_TRACE(testing::Message() << level << " " << sinks);
    settings.logLevel = level;
    settings.logSinks = sinks;
    Log_Manager log;
    Singleton<Log_Manager>::singleton_.reset(&log, false);
    npcommon::iosm pool(0);
    pool.init(1, 1, 1, "secondary_mpm");
    mxget::log_manager module;
    std::vector<std::string> options;
    EXPECT_EQ(module.init(options), -1);
    module.pool(&pool);
    EXPECT_EQ(module.init(options), 0);
    EXPECT_EQ(module.init(options), -1);

    testing::internal::CaptureStdout();
    pool.start();
    log.format_mask(0);
    log.log(LM_DEBUG, "debug\n");
    log.log(LM_INFO, "info\n");
    log.log(LM_RAW, "{}\n");
    pool.stop(2);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), expected);
    EXPECT_EQ(ReadWholeFile(settings.logFile).value_or(""), expected);
    std::filesystem::remove(settings.logFile);
    Singleton<Log_Manager>::singleton_.reset(nullptr, false);
  }
}
