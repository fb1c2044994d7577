/*
 * Feeds a session record the messages and facts that a loader would send, and checks what comes
 * out as statistics, preload state and notices to a recording client. Sessions start at 100 and
 * most readings pass their own time, which makes the durations predictable. The last test is about
 * the load controller instead: when it gives up a local proxy.
 */
#include "media/libnetcache/base/mv_session_record.h"

#include <gtest/gtest.h>

#include "media/libnetcache/base/test_doubles.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr int32_t kPlayer = 7;

class SessionRecord : public testing::Test {
 protected:
  SessionRecord() { mSlot.set(mClient); }

  void begin(const char* url) {
    MVMessage message;
    message.setString("dl_session_url", url);
    message.setInt64("dl_session_starttime", 100);
    mRecord.onSessionUpdate(kPlayer, message);
  }
  void connect(const char* ip) {
    MVMessage message;
    message.setString("download_ip", ip);
    mRecord.onAddress(2, message);
  }
  void tell(MVSessionFact fact, int32_t value, const std::string& text = {}) {
    mRecord.updateSessionInfo(kPlayer, 2, MV_NOTICE_SESSION, fact, value, text);
  }

  // The order matters: the controller is built from the context, and the record from the context's
  // statistics and the slot, so those have to exist first and go last.
  MVCacheContextRef mContext = std::make_shared<MVCacheContext>();
  IdleController mController{mContext};
  std::shared_ptr<RecordingListener> mClient = std::make_shared<RecordingListener>();
  MVListenerSlot mSlot;
  MVSessionRecord mRecord{*mContext->players, mSlot};
  MVDownloadStatInfo mInfo;
};

TEST_F(SessionRecord, TellsTheWholeWayOfARedirectedRequest) {
  EXPECT_EQ(mRecord.getDownloadStatInfo(&mController, mInfo), -1);
  begin("http://first/a");
  connect("1.1.1.1");
  // The repetition must not reach the client, which is why only two address notices are expected
  // at the end.
  connect("1.1.1.1");
  MVMessage redirect;
  // From here on the redirect time is set, so the next address is stored as the redirect's.
  redirect.setString("dl_session_redirect_url", "http://second/a");
  redirect.setInt64("dl_session_redirect_time", 130);
  mRecord.onSessionUpdate(kPlayer, redirect);
  connect("2.2.2.2");
  tell(MV_SESSION_BYTES, 600);
  tell(MV_SESSION_VIA, 0, "edge");
  tell(MV_SESSION_X_CACHE, 0, "HIT");
  tell(MV_SESSION_ENGINE_CODE, 28);
  mController.answers.setDouble("download_speed", 1234567.0);

  ASSERT_EQ(mRecord.getDownloadStatInfo(&mController, mInfo, 200), 0);
  mv_report_closing(mSlot, kPlayer, mInfo);
  // 30 is 130 - 100 and 70 is 200 - 130. One session has brought all bytes, so income and total
  // are both 600. The speed 1234567 is written with six significant digits.
  EXPECT_EQ(mClient->infos(MV_INFO_CLOSING).at(0).stringOr("vpm_info"),
            "0;3;2.2.2.2;http://second/a&error_code=28;50500;30;70;600;600;1.23457e+06;"
            "via_edge_x_cache_HIT;1.1.1.1&2.2.2.2");
  EXPECT_EQ(mClient->infos(MV_INFO_ADDRESS_CHANGED).size(), 2u);
}

TEST_F(SessionRecord, CountsTheTimeAtTheSchedulerApart) {
  // Set for the whole process, not for one record, hence the call at the end of the test.
  mv_set_scheduling_host("k.example");
  // Neither request is redirected. Of the 50 between start and reading, the scheduler's URL counts
  // all as ktime, the other one all as cdntime.
  for (const auto& [url, ktime] : {std::pair("http://k.example/a", 50), {"http://cdn/a", 0}}) {
    begin(url);
    mRecord.getDownloadStatInfo(nullptr, mInfo, 150);
    EXPECT_EQ(mInfo.ktime, ktime);
    EXPECT_EQ(mInfo.cdntime, 50 - ktime);
  }
  mv_set_scheduling_host("");
}

TEST_F(SessionRecord, AddsUpAllRequestsForPlayerAndPreload) {
  mRecord.setPreloadSize(1000);
  begin("http://cdn/a");
  tell(MV_SESSION_BYTES, 600);
  EXPECT_EQ(mRecord.preloadState(), MVSessionRecord::Preload::kRunning);
  // The same URL still begins a new session: the income restarts, while the preload goes on from
  // 600 and is reached at 1100.
  begin("http://cdn/a");
  tell(MV_SESSION_BYTES, 500);
  EXPECT_EQ(mRecord.preloadState(), MVSessionRecord::Preload::kReached);
  mRecord.getDownloadStatInfo(nullptr, mInfo);
  EXPECT_EQ(mInfo.income, 500);
  EXPECT_EQ(mContext->players->totalBytes(kPlayer), 1100);
}

// The first two rows differ in the error alone. Each of the others changes one condition of the
// first row, the setting, the error or the URL, and that is enough to stay with the proxy.
TEST(LoadController, GoesAroundAProxyThatCannotBeReached) {
  const char* proxy = "http://127.0.0.1:1/h/a?iscdn=p2p";
  const struct {
    const char* url;
    int32_t error, enabled;
    bool around;
  } cases[] = {{proxy, MVERR_CONNECT, 1, true},
               {proxy, -6, 1, true},
               {proxy, MVERR_CONNECT, 0, false},
               {proxy, MVERR_HTTP_TIMEOUT, 1, false},
               {"http://cdn/a", MVERR_CONNECT, 1, false}};
  for (const auto& c : cases) {
    const auto context = std::make_shared<MVCacheContext>();
    MVMessage setting;
    setting.setInt32("enable_p2p_switch_to_cdn", c.enabled);
    context->config.setConfig(setting);
    IdleController controller(context);
    controller.setP2pSwitchToCdn(c.url, c.error);
    // The difference of the pointers is the row's index, shown when a check fails.
    EXPECT_EQ(controller.goesAroundTheProxy(), c.around) << &c - cases;
  }
}
}  // namespace
