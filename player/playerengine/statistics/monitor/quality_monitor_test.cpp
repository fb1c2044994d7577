/*
 * Checks what reaches AppMonitorStat's receiver, and in which order, for a flow's commits and a
 * transaction's. The fixture gathers each line, and story() tells them as "kind:point". Both tests
 * use points that are registered at each commit, so the process-wide register of the player's
 * points can't make one depend on the other.
 */
#include "player/playerengine/statistics/monitor/quality_monitor.h"

#include <gtest/gtest.h>

#include <QJsonArray>
#include <QJsonObject>

namespace {

struct QualityMonitor : testing::Test {
  QualityMonitor() {
    AppMonitorStat::setReceiver([this](const QJsonObject& line) { lines << line; });
  }
  // The receiver holds this fixture's address, so it has to go before the fixture does.
  ~QualityMonitor() override { AppMonitorStat::setReceiver({}); }

  std::string story() const {
    QStringList events;
    for (const QJsonObject& line : lines) {
      events << line["kind"].toString() + ':' + line["point"].toString();
    }
    return events.join(' ').toStdString();
  }

  QList<QJsonObject> lines;
};

TEST_F(QualityMonitor, AFlowIsRegisteredAtEachCommitAndHalfAPairIsDropped) {
  const QBFlowUploadInfo info;
  QBFlowUploadStatisticsInfo statistics;
  statistics.uploadSpeed = 2;
  statistics.extStatisticsData = {{"parts", "12.5"}};
  QBVideoFlowMonitor::commitUploadStatisticsWithQBFlowUploadInfo(&info, &statistics);
  // The missing half leaves no line, not even a registration; hence four events and not six.
  QBVideoFlowMonitor::commitUploadStatisticsWithQBFlowUploadInfo(&info, nullptr);
  QBVideoFlowMonitor::commitUploadStatisticsWithQBFlowUploadInfo(&info, &statistics);
  ASSERT_EQ(story(), "register:flowUpload commit:flowUpload register:flowUpload commit:flowUpload");
  EXPECT_EQ(lines[0].value("measures").toArray(), (QJsonArray{"uploadSpeed", "parts"}));
  EXPECT_EQ(lines[1].value("measures").toObject(),
            (QJsonObject{{"uploadSpeed", 2}, {"parts", 12.5}}));
}

TEST_F(QualityMonitor, ATransactionCommitsOnceAndOnlyWithItsMedia) {
  QBVPMTransaction("bare", nullptr).commit();
  QBVPMTransaction transaction("start", std::make_shared<QBVPMMediaInfo>());
  transaction.addSegmentWithSegmentName("a", 1);
  transaction.addSegmentWithSegmentName("a", 2);
  transaction.commit();
  // The commit above has given up the set, so b is dropped and the next commit sends nothing.
  transaction.addSegmentWithSegmentName("b", 3);
  transaction.commit();
  ASSERT_EQ(story(), "register:start commit:start");
  EXPECT_EQ(lines[1].value("measures").toObject(), (QJsonObject{{"a", 2}}));
}

}  // namespace
