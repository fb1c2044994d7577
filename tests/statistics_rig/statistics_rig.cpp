/*
 * Reads a log back as JSON records and named commits, puts a network that answers itself under the
 * pings, and returns the diagnosis to its first state between tests. commitNames() builds on
 * commits(), which builds on logRecords(), so a call reads the file afresh. The network goes in
 * through a static factory that MadeUpPings sets when made and clears when it goes.
 * resetDiagnosis() waits for uploading and analysing to end before it overwrites the shared
 * manager.
 */
#include "tests/statistics_rig/statistics_rig.h"

#include <QFile>
#include <QJsonDocument>
#include <QTest>

#include <thread>

#include "common/osal/clock_time.h"
#include "common/osal/product_folders.h"
#include "media/rezav/utils/probe_network.h"
#include "player/playerengine/statistics/playlink/network_doctor.h"
#include "player/playerengine/statistics/playlink/playlink_analysis.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"

namespace support {
namespace {

using namespace std::chrono_literals;

class EchoingNetwork : public IProbeNetwork {
 public:
  explicit EchoingNetwork(bool isAllowed) : mIsAllowed(isAllowed) {}

  std::chrono::microseconds Now() override { return std::chrono::microseconds(SteadyUs()); }
  bool OpenSocket(int32_t) override { return mIsAllowed; }
  bool Send(int32_t, in_addr to, int32_t, uint16_t sequence) override {
    // Dating the reply 7 ms ahead gives a round trip of about 7 ms without a wait. The next Poll
    // hands it over, even if that time has not come yet.
    mReplies.push_back(
        {.time = Now() + 7ms, .address = DottedAddress(to), .sequence = sequence, .ttl = 57});
    return true;
  }
  std::vector<ProbeReply> Poll(std::chrono::milliseconds timeout) override {
    // Without the sleep, a caller that polls in a loop would spin while nothing is queued.
    if (mReplies.empty()) std::this_thread::sleep_for(timeout);
    return std::exchange(mReplies, {});
  }

 private:
  const bool mIsAllowed;
  std::vector<ProbeReply> mReplies;
};

}  // namespace

QList<QJsonObject> logRecords(const char* fileName) {
  QFile file(FolderPath(ProductFolder::kLog) / fileName);
  QList<QJsonObject> records;
  if (!file.open(QIODevice::ReadOnly)) return records;
  for (const QByteArray& line : file.readAll().split('\n')) {
    const QJsonDocument record = QJsonDocument::fromJson(line);
    // The empty piece after the last newline does not parse to an object, nor does a half-written
    // line, so both are left out.
    if (record.isObject()) records << record.object();
  }
  return records;
}

QList<Commit> commits(const QString& name) {
  QList<Commit> found;
  for (const QJsonObject& line : logRecords("app_monitor.log")) {
    if (line["kind"] != "commit") continue;
    Commit commit{line["point"].toString(), line["dimensions"].toObject(),
                  line["measures"].toObject()};
    for (const char* key : {"playType", "videoErrorCode"}) {
      if (commit.dimensions.contains(key)) commit.name += ':' + commit.text(key);
    }
    // The default argument is a null string and selects every commit; an empty string that is not
    // null is compared like a name.
    if (name.isNull() || commit.name == name) found << commit;
  }
  return found;
}

QStringList commitNames() {
  QStringList names;
  for (const Commit& commit : commits()) names << commit.name;
  return names;
}

MadeUpPings::MadeUpPings(Way way) {
  MXPing::makeNetwork = [way] { return std::make_unique<EchoingNetwork>(way == kAnswered); };
  PNNetworkPing::timeForEachHost = 1s;
}

MadeUpPings::~MadeUpPings() { MXPing::makeNetwork = nullptr; }

void resetDiagnosis() {
  MXPlaylinkManager* manager = MXPlaylinkManager::sharedInstance();
  const auto isIdle = [manager] {
    return !manager->isUploading && !MXPlaylinkAnalysis::sharedInstance()->isAnalysing();
  };
  // qWaitFor goes on processing events, so work that needs the main thread can finish meanwhile.
  if (!QTest::qWaitFor(isIdle, 60'000)) qFatal("a diagnosis does not end");
  *manager = {};
}

}  // namespace support
