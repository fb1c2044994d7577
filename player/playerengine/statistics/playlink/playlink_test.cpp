/*
 * Drives the shared managers through their public methods and checks the code, the filed report
 * and the committed stages. Reports and tests end in callbacks, so the tests run the event loop
 * with qWaitFor until the outcome shows up. The fixture gives them a temporary home, a loopback
 * service address and forbidden pings.
 */
#include <gmock/gmock.h>

#include <QTest>

#include "player/playerengine/statistics/playlink/cdn_downloader.h"
#include "player/playerengine/statistics/playlink/playlink_feedback.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"
#include "tests/statistics_rig/statistics_rig.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace support;
using testing::HasSubstr;

class Playlink : public testing::Test {
 protected:
  // The managers live as long as the process, so what one test leaves would count in the next.
  // This body runs before the members below are destroyed, while the home and the address are
  // still in place.
  ~Playlink() override { resetDiagnosis(); }

  // Reports a play error alone, with the message "m", which is the "-m" in the expected codes.
  void fail(const char* code, const QVariantMap& extra = {}) {
    QBVideoPlayErrInfo error;
    error.errorCode = code;
    error.errorMsg = "m";
    error.extInfoData = extra;
    manager.playlinkErrorReceived(nullptr, &error, nullptr);
  }

  const TempHome home;
  const ScopedVariable address{"MIRVO_SERVICE", "http://127.0.0.1:9"};
  const MadeUpPings pings{MadeUpPings::kForbidden};
  MXPlaylinkManager& manager = *MXPlaylinkManager::sharedInstance();
};

TEST_F(Playlink, TheCodeNamesTheLinkThatFailed) {
  const struct {
    const char* code;
    QVariantMap extra;
    const char* expected;
  } cases[] = {{"25000", {}, "UPS-25000-m"},
               {"30001", {{"URL", "http://h/a"}}, "CDN-30001-m"},
               {"30001", {{"URL", "http://h/a"}, {"isRtmpe", "1"}}, "RTMPE-30001-m"},
               {"30001", {{"URL", ""}}, "URL缺失-30001-m"},
               {"30001", {}, "信息缺失-30001-m"},
               {"", {}, "无错误码--m"}};
  for (const auto& row : cases) {
    // Without a reset the errors of the rows would add up, and the third would reach the default
    // limit of 3 and start a report.
    resetDiagnosis();
    manager.playlinkUpdateUPSInfo({});
    fail(row.code, row.extra);
    EXPECT_EQ(manager.playlinkErrorInfoCode().toStdString(), row.expected);
  }
}

TEST_F(Playlink, OldErrorsDoNotCountAndAReportNeedsNeitherPingNorAddress) {
  manager.playlinkUpdateUPSInfo({});
  fail("1");
  // Eleven minutes is just past the default ten, so the next play information drops this error.
  manager.errorArray[0].errorDate = QDateTime::currentDateTime().addSecs(-11 * 60);
  manager.playlinkUpdateUPSInfo({.vid = "film"});
  // One stall more than is kept, hence "Count 3" below.
  for (int stall = 0; stall < 4; ++stall) manager.playlinkImpairmentReceived({}, {});
  fail("2");
  fail("3");
  EXPECT_FALSE(manager.isUploading);
  // The third error that counts, after "2" and "3", starts the report.
  fail("4");
  // The report belongs to the error that reached the limit, so this one must not appear in its
  // code.
  fail("5");
  ASSERT_TRUE(QTest::qWaitFor([] { return !logRecords("playlink.log").isEmpty(); }, 30'000));
  const QJsonObject report = logRecords("playlink.log")[0];
  EXPECT_EQ(report["exceptionCode"], "信息缺失-4-m_有卡顿_ping");
  EXPECT_EQ(report["exceptionArg3"], "film");
  const std::string detail = report["exceptionDetail"].toString().toStdString();
  EXPECT_THAT(detail, HasSubstr("Network Ping Error. \n MXCDNFileDownloader: no url."));
  EXPECT_THAT(detail, HasSubstr("IMPAIRMENT Count 3.[Max 3]"));
  EXPECT_EQ(manager.errorArray.size(), 1);
}

TEST_F(Playlink, ATestDownloadThatTricklesEnds) {
  HttpServer server;
  // At this rate the body would take 100 seconds without ever falling silent, so it is the limit
  // on the whole test, cut to one second, that must end it.
  server.serve("/slow", HttpReply{.body = std::string(1'000'000, 'x'), .bytesPerSecond = 10'000});
  const auto usual = std::exchange(MXCDNFileDownloader::longestTest, std::chrono::seconds(1));
  QString result;
  std::make_shared<MXCDNFileDownloader>()->getCDNTest(server.url("/slow").c_str(),
                                                      [&](const QString& text) { result = text; });
  // An EXPECT, not an ASSERT, so that a failure still reaches the line that restores the static
  // limit.
  EXPECT_TRUE(QTest::qWaitFor([&] { return !result.isNull(); }, 30'000));
  EXPECT_THAT(result.toStdString(), HasSubstr("error is"));
  MXCDNFileDownloader::longestTest = usual;
}

TEST_F(Playlink, TwoComplaintsAtOnceKeepTheirOwnTexts) {
  MXPlaylinkFeedbackManager::sharedInstance()->playlinkUpload("one", "no sound");
  // Overwrites the manager's members while the first complaint is under way.
  MXPlaylinkFeedbackManager::sharedInstance()->playlinkUpload("", "");
  // Three stages for each of the two complaints: begin, finish and the outcome.
  ASSERT_TRUE(QTest::qWaitFor([] { return commits("playlink_upload").size() == 6; }, 30'000));
  QMap<QString, std::string> details;
  for (const QJsonObject& report : logRecords("playlink.log")) {
    details[report["exceptionCode"].toString()] =
        report["exceptionDetail"].toString().toStdString();
  }
  EXPECT_THAT(details["one"], HasSubstr("\nno sound\n"));
  EXPECT_THAT(details["无前缀"], HasSubstr("无详情"));
  EXPECT_EQ(commits("playlink_upload").last().text("stage"), "3_UploadSuccess");
}

}  // namespace
