#include "common/xo/runtime/log_manager.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <thread>
#include <vector>

#include "common/osal/whole_file.h"
#include "common/xo/runtime/io_service_pool.h"

namespace fs = std::filesystem;
using namespace xo::common;
using testing::MatchesRegex;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

namespace {
constexpr int kAll = 0xFF;

class Log : public testing::Test {
 protected:
  Log() {
    fs::create_directory(m_folder);
    m_log.priority_mask(kAll);
    m_log.destination_mask(Log_Manager::MEM);
  }
  ~Log() override { fs::remove_all(m_folder); }

  std::string File(const std::string& end = "") const { return m_folder / ("log" + end); }
  static std::string Read(const std::string& file) { return ReadWholeFile(file).value_or(""); }
  void OpenFile(int destinations) {
    m_log.fini();
    m_log.logfile(File());
    m_log.destination_mask(destinations);
    m_log.init(0, nullptr);
  }

  const fs::path m_folder = testing::TempDir() + "log_manager_" + std::to_string(getpid());
  Log_Manager m_log;
};
}  // namespace

TEST_F(Log, PrefixFollowsFormatAndPriority) {
  const std::string time = "[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}";
  const struct {
    int format, priority;
    std::string expected;
  } cases[] = {
      {11, LM_INFO, "\\[info " + time + " [0-9]+\\] text\n"},
      {2, LM_ERROR, "\\[" + time + "\\] text\n"},
      {8, LM_ERROR, "\\[[0-9]+\\] text\n"},
      {1, LM_DEBUG | LM_INFO, "\\[unkown\\] text\n"},
      {0, LM_WARNING, "text\n"},
      {11, LM_RAW, "text\n"},
  };
  for (const auto& [format, priority, expected] : cases) {
    Log_Manager log;
    log.priority_mask(kAll);
    log.destination_mask(Log_Manager::MEM);
    log.format_mask(format);
    EXPECT_EQ(log.log(priority, "%s\n", "text"), 0);
    EXPECT_THAT(log.get_last_log(), MatchesRegex(expected));
  }
}

TEST_F(Log, LongMessagesStayWhole) {
  std::string all;
  for (const size_t length : {2047, 2048, 5000}) {
    const std::string text(length, 'x');
    m_log.log(LM_INFO, "%s", text.c_str());
    EXPECT_EQ(m_log.get_last_log(), all += text);
  }
}

TEST_F(Log, OnlyRepliesAndNotificationsLookLikeOnes) {
  const struct {
    int priority;
    std::string text, expected;
  } cases[] = {
      {LM_RAW, "{\"resp\":[]}\n", "{\"resp\":[]}\n"},
      {LM_RAW | LM_INFO, "{\"stn\":[]}\n", "{\"stn\":[]}\n"},
      {LM_INFO, "{\"resp\":[]}\n", " {\"resp\":[]}\n"},
      {LM_RAW, "ID_PLAYLIST: \n{\"err\":1}\r{}\n", "ID_PLAYLIST: \n {\"err\":1} {}\n"},
      {LM_RAW, "{}\n{\"err\":1}\n", " {}\n {\"err\":1}\n"},
      {LM_INFO, "HTTP/1.1 200 OK\r\n\r\n{\"err\":1}\n", "HTTP/1.1 200 OK \n \n {\"err\":1}\n"},
  };
  std::string all;
  for (const auto& [priority, text, expected] : cases) {
    m_log.log(priority, "%s", text.c_str());
    EXPECT_EQ(m_log.get_last_log(), all += expected);
  }
  m_log.log(LM_RAW, "a%c{}\n", '\0');
  EXPECT_EQ(m_log.get_last_log(), all += "a {}\n");

  CaptureStdout();
  xo::common::log(LM_ERROR, "%s\n", "a\n{}");
  EXPECT_EQ(GetCapturedStdout(), "[erro] a\n {}\n");
}

TEST_F(Log, MasksChooseLinesAndOutputs) {
  OpenFile(Log_Manager::STDOUT);
  m_log.priority_mask(LM_INFO);
  CaptureStdout();
  EXPECT_EQ(m_log.log(LM_DEBUG | LM_RAW, "rejected\n"), -1);
  m_log.log(LM_INFO, "everywhere\n");
  m_log.log(LM_INFO | LM_RAW | LM_STDOUT_ONLY, "screen\n");
  m_log.destination_mask(Log_Manager::FILE);
  m_log.log(LM_INFO, "file\n");
  EXPECT_EQ(GetCapturedStdout(), "everywhere\nscreen\n");
  EXPECT_EQ(Read(File()), "everywhere\nfile\n");

  OpenFile(Log_Manager::FILE | Log_Manager::APPEND);
  m_log.log(LM_INFO, "more\n");
  EXPECT_EQ(Read(File()), "everywhere\nfile\nmore\n");
  OpenFile(Log_Manager::FILE);
  EXPECT_EQ(Read(File()), "");
}

TEST_F(Log, FileThatCannotBeOpenedIsTold) {
  m_log.logfile(m_folder / "missing" / "log");
  testing::internal::CaptureStderr();
  EXPECT_EQ(m_log.open_logfile(), -1);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), MatchesRegex("open log file error: .*log\n"));
}

TEST_F(Log, FullFileMakesRoomForANewOne) {
  for (const char* old : {".1", ".8", ".9"}) std::ofstream(File(old)) << old;
  std::ofstream(File()) << "from an earlier run";
  fs::resize_file(File(), (100 << 20) - 1);
  OpenFile(Log_Manager::FILE | Log_Manager::APPEND);
  m_log.log(LM_INFO, "x");
  m_log.log(LM_INFO, "new");
  EXPECT_EQ(Read(File()), "new");
  EXPECT_EQ(fs::file_size(File(".1")), 100 << 20);
  EXPECT_EQ(Read(File(".2")), ".1");
  EXPECT_EQ(Read(File(".9")), ".8");
  EXPECT_FALSE(fs::exists(File(".10")));
}

TEST_F(Log, MemoryForgetsItsOldestThird) {
  const std::string text = std::string(21845, 'a') + std::string(43690, 'b');
  m_log.log(LM_INFO, "%s", text.c_str());
  EXPECT_EQ(m_log.get_last_log(), text);
  m_log.log(LM_INFO, "c");
  EXPECT_EQ(m_log.get_last_log(), std::string(43690, 'b') + "c");
}

TEST_F(Log, KeepsAllLinesInOrderWhenItsPoolStopsOrGoes) {
  Singleton<Log_Manager>::singleton_.reset(&m_log, false);
  std::string expected;
  const auto log = [&](int number) {
    m_log.log(LM_RAW, "%d\n", number);
    expected += std::to_string(number) + "\n";
  };
  for (const bool stop : {true, false}) {
    m_log.destination_mask(Log_Manager::MEM | Log_Manager::ASYNC);
    auto pool = std::make_unique<npcommon::iosm>(0);
    pool->init(1, 1, 1, "secondary_mpm");
    m_log.io_service(pool->get_io_service());
    log(0);
    pool->start();
    for (int i = 1; i < 500; ++i) log(i);
    if (stop) pool->stop(1);
    log(500);
    auto last = std::make_shared<std::promise<void>>();
    const auto ended = last->get_future();
    pool->get_io_service()->post([last = std::move(last)] {});
    pool.reset();
    log(501);
    EXPECT_EQ(m_log.get_last_log(), expected);
    ended.wait();  // the pool's thread may still use the log
  }
  Singleton<Log_Manager>::singleton_.reset(nullptr, false);
}

TEST_F(Log, IsStillWrittenWhileTheProcessExits) {
  struct Last {
    ~Last() { Singleton<Log_Manager>::instance()->log(LM_ERROR, "farewell\n"); }
  };
  const auto leave = [] {
    static const Last made_before_the_log;
    dup2(STDERR_FILENO, STDOUT_FILENO);
    Singleton<Log_Manager>::instance()->priority_mask(kAll);
    Singleton<Log_Manager>::instance()->destination_mask(Log_Manager::STDOUT);
    exit(0);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "farewell");
}
