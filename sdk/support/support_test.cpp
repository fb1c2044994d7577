/*
 * Tests the request manager, the device's random number and the trace files by what callers can
 * observe. The fixture puts requests into a manager whose plugin merely notes each start, so a
 * test decides when and how a request ends, then reads the starts and the outcomes. Events are
 * processed after every step, because the manager's work may wait in the event loop. The device
 * and trace tests use real files in the product folders and expect their trace files to be absent
 * at first.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QJsonObject>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "sdk/support/device.h"
#include "sdk/support/request_layer.h"
#include "sdk/support/trace_file.h"

namespace {

// Sends nothing: the test completes the requests that were started.
struct ManualPlugin : VNPluginProtocol {
  void parseRequest(const VNRequestPtr& request) override {
    // Captures the bare pointer, since a shared one stored in the request's own block would keep
    // the request alive for ever. Tests that read `started` hold the requests themselves.
    request->startBlock = [this, self = request.get()] { started.push_back(self); };
  }
  VNResponse parseResponse(const http::Response&, VNRequest&) override { return VNResponse({}); }
  std::optional<VNError> parseError(const std::optional<http::Error>&) override { return {}; }

  std::vector<VNRequest*> started;
};

struct RequestLayer : testing::Test {
  RequestLayer() { manager.registerPlugin(plugin, "manual"); }

  VNRequestPtr enqueue(int number, const std::function<void(VNRequest&)>& change = {}) {
    const auto request = std::make_shared<VNRequest>();
    request->requestType = "manual";
    request->setParameter(number, "n");
    request->completedBlock = [this](auto&, auto&, auto& error) {
      outcomes.append(error ? error->code : "ok");
    };
    // Runs after the defaults are set, so a test can override them, and before the manager sees
    // the request.
    if (change) change(*request);
    manager.enqueueWithRequest(request);
    QCoreApplication::processEvents();
    return request;
  }
  static void complete(VNRequest& request, const std::optional<VNError>& error = {}) {
    request.completedBlock(request, std::nullopt, error);
    QCoreApplication::processEvents();
  }

  std::shared_ptr<ManualPlugin> plugin = std::make_shared<ManualPlugin>();
  VNManager manager;
  QStringList outcomes;
};

TEST_F(RequestLayer, RefusesWhatItCannotSend) {
  enqueue(1, [](VNRequest& request) { request.requestType = "other"; });
  enqueue(2, [](VNRequest& request) { request.responseClass = &QObject::staticMetaObject; });
  // Comes after the first two requests, so that each of the three is refused for its own reason.
  manager.reachabilityDidChanged(0);
  enqueue(3);
  EXPECT_EQ(outcomes, (QStringList{VN_ERROR_UNKNOWN_REQUEST, VN_ERROR_UNKNOWN_RESPONSE,
                                   VN_ERROR_NO_NETWORK}));
}

TEST_F(RequestLayer, RunsFiveAtOnceAndEqualOnesOnce) {
  std::vector<VNRequestPtr> requests;
  // The two equal requests share one start, so 1 to 5 take the five places and 6 waits. Request 7
  // comes last but overtakes 6 through its priority.
  for (const int number : {1, 1, 2, 3, 4, 5, 6}) requests.push_back(enqueue(number));
  const VNRequestPtr urgent = enqueue(7, [](VNRequest& request) { request.priority = 4; });
  ASSERT_EQ(plugin->started.size(), 5u);
  complete(*requests[0]);
  EXPECT_EQ(plugin->started.back(), urgent.get());
  // Cancelling request 2 frees a place for 6. Neither the cancelled request nor the second 1 adds
  // an outcome.
  requests[2]->cancel();
  QCoreApplication::processEvents();
  EXPECT_EQ(plugin->started.back(), requests.back().get());
  EXPECT_EQ(outcomes, QStringList{"ok"});
}

TEST_F(RequestLayer, RetriesAListedErrorUpToTheLimit) {
  const VNRequestPtr request = enqueue(1, [](VNRequest& r) { r.retryErrorCodes = {"again"}; });
  complete(*request, VNError{"again"});
  EXPECT_TRUE(outcomes.isEmpty());
  complete(*request, VNError{"again"});
  EXPECT_EQ(plugin->started.size(), 2u);
  EXPECT_EQ(outcomes, QStringList{"again"});
}

TEST(Device, KeepsItsRandomNumberAndReplacesABadOne) {
  const auto file = FolderPath(ProductFolder::kWorking) / "rid";
  ASSERT_TRUE(WriteWholeFile(file, "100"));
  EXPECT_EQ(SystemInfor::randomID(), "100");
  // 100 is the largest number accepted, so 101 is drawn anew and the file rewritten.
  ASSERT_TRUE(WriteWholeFile(file, "101"));
  const std::string drawn = SystemInfor::randomID();
  EXPECT_LE(std::stoi(drawn), 100);
  EXPECT_EQ(ReadWholeFile(file), drawn);
}

TEST(TraceFile, TakesOnlyWholeEventsAndNoTokens) {
  // The null text drops this event, while the empty one below is kept.
  CorvaHA::shareInstance()->logger.append(1, 2, QString(), "dropped");
  CorvaHA::shareInstance()->logger.append(3, 4, "u?stoken=PLANTED", "");
  EXPECT_EQ(ReadWholeFile(FolderPath(ProductFolder::kLog) / "performance.trace"),
            R"({"data":"u?stoken=***","desc":"","time":4,"type":3})"
            "\n");
}

TEST(TraceFile, StaysSmallWhateverItIsGiven) {
  appendLogRecord("huge.log", {{"text", QString(10'000'000, 'x')}});
  // Each line takes 100,012 bytes, the first text being cut to 100,000 characters. The 42nd line
  // passes 4,194,304 bytes and the file is set aside, which leaves four lines in the new one.
  for (int i = 0; i < 45; ++i) appendLogRecord("huge.log", {{"text", QString(100'000, 'x')}});
  const auto folder = FolderPath(ProductFolder::kLog);
  EXPECT_LT(std::filesystem::file_size(folder / "huge.log"), 1'000'000);
  EXPECT_LT(std::filesystem::file_size(folder / "huge.log.old"), 5'000'000);
}

}  // namespace
