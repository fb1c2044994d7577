#include "daemon/task/download_context.h"

#include <gmock/gmock.h>

#include <boost/asio/io_context.hpp>

#include "common/xo/runtime/log_manager.h"

namespace mxget {
namespace {

using namespace testing;
using namespace xo::common;

struct ScriptedSource : source {
  int timer(int) override {
    calls.push_back("timer");
    if (onTimer) onTimer();
    return 0;
  }
  int hold_on(bool) override { return note("hold_on"); }
  int post_processing(bool) override { return note("post_processing"); }
  void cancel_post_processing() override { note("cancel"); }
  int close(std::shared_ptr<source_async_close_ctx>, bool) override { return note("close"); }
  int clear() override { return note("clear"); }
  int64_t get_total_bytes() const override { return 5'000'000'000; }
  int64_t get_download_offset() const override { return offset; }
  mvpn_video_info_ext get_seg_info() const override { return video; }
  void get_cache_name(std::vector<std::string>& names) const override { names = {"temp/0"}; }

  int note(const char* call) {
    calls.push_back(call);
    return 0;
  }

  std::vector<std::string> calls;
  std::function<void()> onTimer;
  int64_t offset = 0;
  mvpn_video_info_ext video;
};

class DownloadTask : public Test, public task_host {
 protected:
  DownloadTask() {
    Singleton<Log_Manager>::singleton_.reset(&log, false);
    log.priority_mask(LM_RAW | LM_INFO | LM_STDOUT_ONLY);
    log.destination_mask(Log_Manager::STDOUT);
    task->id(5);
    task->run_slot(true);
  }
  ~DownloadTask() override { Singleton<Log_Manager>::singleton_.reset(nullptr, false); }

  std::shared_ptr<source> make_source(source_kind) override { return scripted; }
  boost::asio::io_context& io_service() override { return mainPool; }
  void post_to_main(std::function<void()> job) override { posted.push_back(std::move(job)); }
  void post_to_merge(std::function<void()> job) override { job(); }
  auth_tokens auth_info() const override { return {}; }
  std::string addition_info(VER_INFO which) const override { return std::to_string(which); }
  std::string get_ups_ckey(const std::string&, std::string&, std::string&, std::string&) override {
    return {};
  }
  void report_mac_ups_to_corva(const std::string& query) override { reports.push_back(query); }
  void report_mac_down_error_to_corva(const std::string& query) override {
    reports.push_back(query);
  }

  void tickWith(source::State state) {
    scripted->state(state);
    task->timer(1000);
  }

  static std::string printedBy(const std::function<void()>& action) {
    internal::CaptureStdout();
    action();
    return internal::GetCapturedStdout();
  }

  Log_Manager log;
  boost::asio::io_context mainPool;
  std::vector<std::function<void()>> posted;
  std::vector<std::string> reports;
  std::shared_ptr<ScriptedSource> scripted = std::make_shared<ScriptedSource>();
  std::shared_ptr<download_context> task =
      download_context::create_download_context(*this, "mvseg://id_X.html", false);
};

TEST_F(DownloadTask, WritesTheLinesThatTheApplicationReads) {
  scripted->desired_quality("hd2");
  scripted->store_name("a b");
  scripted->video.duration = 0.1f;
  scripted->offset = 4'294'967'000;
  task->print_info();
  scripted->offset += 1000;
  EXPECT_EQ(printedBy([&] { task->start(); }),
            R"({"stn":[{"tid":"5","st":"DL_WAITING"}],)"
            R"("pgn":[{"tid":"5","ts":"5000000000","ds":"4294968000","dlspeed":1000}],)"
            R"("info":[{"tid":"5","ts":"5000000000","suffix":"hd2","td":"0.100000001",)"
            R"("sn":"a%20b","starttime":0}],"cache":[{"cache":"temp/0","cacheid":"5"}]})"
            "\n");
  EXPECT_EQ(
      printedBy([&] {
        task->notify_connect(RANGE_CONNECT, "10.0.0.1", {});
        task->notify_connect(RANGE_CONNECT, "10.0.0.1", {});
        task->notify_connect(RANGE_DATA, "10.0.0.1", result_of_step(ok, false, 403));
        task->error_code(2002);
        task->notify_error("two\nlines");
      }),
      R"({"connect":[{"tid":"5","itype":204,"addr":"10.0.0.1","bconnect":1000}]})"
      "\n"
      R"({"connect":[{"tid":"5","itype":205,"addr":"10.0.0.1","bconnect":2004,"status":403}]})"
      "\n"
      R"({"err":[{"tid":"5","eclo":2002,"desc":"two\nlines"}]})"
      "\n");
}

TEST_F(DownloadTask, AnUnknownAddressGivesATaskThatCannotStart) {
  EXPECT_EQ(printedBy([&] {
              task = download_context::create_download_context(*this, "http://film", false);
            }),
            R"({"stn":[{"tid":"0","st":"DL_ERRONEOUS"}],)"
            R"("pgn":[{"tid":"0","ts":"0","ds":"0","dlspeed":0}],"info":[{"tid":"0","ts":"0",)"
            R"("suffix":"unknown","td":"0","sn":"","starttime":0}],"cache":[]})"
            "\n");
  EXPECT_EQ(task->start(), kNotNow);
  EXPECT_FALSE(task->has_run_permit());
  task->pause();
  task->start();
  EXPECT_FALSE(task->has_run_permit());
}

TEST_F(DownloadTask, FollowsItsSource) {
  const struct {
    dl_status from;
    source::State state;
    dl_status expected;
  } cases[] = {{DL_WAITING, source::OPEN_FAILED, DL_WAITING},
               {DL_WAITING, source::OPENING, DL_DOWNLOADING},
               {DL_WAITING, source::FAILED, DL_DOWNLOAD_FAILED},
               {DL_WAITING, source::FETCHED, DL_DOWNLOADED},
               {DL_DOWNLOADING, source::FETCHED, DL_DOWNLOADED},
               {DL_MEDIA_MERGING, source::FETCHED, DL_MEDIA_MERGING},
               {DL_PAUSED, source::OPENED, DL_PAUSED}};
  for (const auto& [from, state, expected] : cases) {
    SCOPED_TRACE(Message() << dl_status_string[from] << " " << state);
    scripted->calls.clear();
    task->status(from);
    tickWith(state);
    EXPECT_EQ(task->status(), expected);
    EXPECT_THAT(scripted->calls, Contains("post_processing").Times(expected == DL_DOWNLOADED));
  }
}

TEST_F(DownloadTask, APauseDuringATickHolds) {
  task->start();
  scripted->onTimer = [&] { task->pause(); };
  tickWith(source::OPENED);
  EXPECT_EQ(task->status(), DL_PAUSED);
  EXPECT_THAT(scripted->calls, ElementsAre("timer", "cancel", "hold_on"));
}

TEST_F(DownloadTask, WithoutASlotItWaitsAndHoldsItsSourceOnce) {
  task->status(DL_DOWNLOADING);
  task->run_slot(false);
  tickWith(source::OPENED);
  tickWith(source::OPENED);
  EXPECT_STREQ(task->status_string(), "DL_WAITING");
  EXPECT_THAT(scripted->calls, ElementsAre("hold_on"));
}

TEST_F(DownloadTask, AFailedTaskFreesItsSlotAndCanStartAgain) {
  task->start();
  for (const bool isLast : {false, false, false, true, false}) {
    EXPECT_EQ(task->count_connection_failure(), isLast);
  }
  task->error_code(kServiceUnreachable);
  tickWith(source::FAILED);
  EXPECT_FALSE(task->has_run_permit());
  EXPECT_EQ(task->pause(), kNotNow);

  EXPECT_EQ(task->start(), 0);
  EXPECT_EQ(task->error_code(), 0);
  EXPECT_EQ(scripted->state(), source::IDLE);
}

TEST_F(DownloadTask, DeletingClosesAndClearsOnTheMainPoolAfterTheTaskIsGone) {
  task->stop();
  task->clear();
  task.reset();
  EXPECT_THAT(scripted->calls, ElementsAre("cancel"));
  for (const auto& job : posted) job();
  EXPECT_THAT(scripted->calls, ElementsAre("cancel", "close", "clear"));
  EXPECT_EQ(scripted->task(), nullptr);
}

TEST_F(DownloadTask, ReportsANetworkFailureWithoutTheUsersTokens) {
  scripted->video.requestUrl = "https://play/get.json?vid=X&stoken=SECRET&password=SECRET";
  scripted->video.vip = "1";
  task->error_class(local_error_code);
  task->error_code(-28);
  task->status(DL_DOWNLOAD_FAILED);
  ASSERT_THAT(reports, SizeIs(1));
  EXPECT_THAT(reports[0], MatchesRegex("ztid=[0-9a-f]{40}&track_view_code=M0000000000000028"
                                       "&ccode=03020201&ups_url=https[^&]*&cdn_url=&error_type=0001"
                                       "&error_code=0028&user_timestamp=[0-9]+&ip=&userid="
                                       "&player_version=MAC0&vip=1&os=MAC1"));
  EXPECT_THAT(reports[0], Not(HasSubstr("SECRET")));
}

}  // namespace
}  // namespace mxget
