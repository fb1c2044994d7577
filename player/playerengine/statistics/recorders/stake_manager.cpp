/*
 * Collects timing notes, numbered milestones, facts and core figures, and writes them out as one
 * text block for each save. Notes gather in opInfoArray and leave it with the next block, while
 * milestones, extra facts and figures stay until they are replaced, so that later blocks repeat
 * them. The block is built on the calling thread; the work queue only touches the files.
 */
#include "player/playerengine/statistics/recorders/stake_manager.h"

#include <QFile>

#include "common/osal/clock_time.h"
#include "common/osal/product_folders.h"
#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/base/player_item.h"
#include "player/playerengine/statistics/monitor/internet_status.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "sdk/kit/notifications.h"
#include "sdk/support/trace_file.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kFileName[] = "STAKE.txt";
constexpr qint64 kMaxFileSize = 1 << 20;
// A server chooses the title, and one block must not fill the file.
constexpr qsizetype kMaxValueLength = 10'000;

// Each span is the time between two of the numbers given to stake(int), so callers and this table
// must agree on them. The spans overlap: 5 to 8 is the sum of the three rows above it.
constexpr struct {
  const char* name;
  int from;
  int to;
} kSpans[] = {{"root_2_page_init", 0, 1},
              {"page_init_2_plugin_init", 1, 2},
              {"plugin_init_2_player_init", 2, 3},
              {"player_init_2_play_api", 3, 4},
              {"play_api_2_model_complete", 4, 5},
              {"model_complete_to_ad_callback", 5, 6},
              {"ad_callback_to_vip_challenge_done", 6, 7},
              {"vip_challenge_done_to_set_datasource", 7, 8},
              {"model_complete_2_set_datasource", 5, 8},
              {"set_datasource_2_first_frame", 8, 9},
              {"set_datasource_2_first_ad_frame", 8, 10}};

QString line(const QString& name, const QVariant& value) {
  return name + '=' + textForm(value).left(kMaxValueLength) + ",\n";
}

QString lines(const QVariantMap& values) {
  QString text;
  for (const auto& [name, value] : values.asKeyValueRange()) text += line(name, value);
  return text;
}

}  // namespace

MXEStakeManager::MXEStakeManager() {
  kit::Notifications::observe("OnePlayerTimeNoti", this, [this](const QVariant& object) {
    const QString text = MVHD_asString(MVHD_safeObjectForKey(object, "log"));
    // A null string is skipped, but an empty one is still collected as a line.
    if (!text.isNull()) opInfoArray << text;
  });
}

void MXEStakeManager::setToNow(double MXEStakeManager::*time) {
  if (MXEStakeManager* self = sharedInstance()) self->*time = WallUs() / 1e6;
}

void MXEStakeManager::note(const char* name, double MXEStakeManager::*since) {
  if (MXEStakeManager* self = sharedInstance()) self->stake(name, WallUs() / 1e6 - self->*since);
}

void MXEStakeManager::clickToRealUE() {
  note("**用户真正感知**", &MXEStakeManager::clickTime);
  if (MXEStakeManager* self = sharedInstance()) self->save();
}

void MXEStakeManager::stake(int number) { stakeDateInfo[number] = QDateTime::currentDateTimeUtc(); }

void MXEStakeManager::stake(const QString& name, double seconds) {
  // 0.25 seconds is written as 250.000000.
  opInfoArray << "kq==" + name + ": " + decimalText(seconds * 1000);
}

void MXEStakeManager::corvaplayerStakeInfo(QVariantMap figures) {
  for (const char* key : {"HLSInfo", "VantorSession", "isRtmpe", "isCDN", "fileFormat",
                          "curTargetBuffer", "isPlayFromCache", "maxTargetBuffer",
                          "isEnableTargetBufferAdaptive", "videoCode", "AASC_Enabled"}) {
    figures.remove(key);
  }
  mCoreFigures = std::move(figures);
}

QVariantMap MXEStakeManager::facts() const {
  QString machine = MXEngineUtility::machine();
  if (machine.count(',') == 1) machine.replace(',', '-');
  QVariantMap all = {{"machine", machine}};
  // Extra facts may replace the machine's name, but the network type set below replaces theirs.
  all.insert(extraInfo);
  if (videoItem) MVHD_setObject(all, videoItem->title(), "video");
  all["network_type"] = QStringList{"no connection", "wwan", "wifi"}.value(internetStatus());
  return all;
}

QString MXEStakeManager::makeStakeInfo() {
  QString block = std::exchange(opInfoArray, {}).join("，\n") + lines(facts());
  // Milestone 3 at 10.0 s and milestone 4 at 10.4 s give player_init_2_play_api=400; milestones
  // reached in the reverse order give a negative number.
  for (const auto& [name, from, to] : kSpans) {
    // Qt answers 0 when either date is missing.
    block += line(name, stakeDateInfo.value(from).msecsTo(stakeDateInfo.value(to)));
  }
  return block + lines(mCoreFigures) + "\n=====\n";
}

void MXEStakeManager::save() {
  // The capture makes the text here and now, so that the queue reads no members and later changes
  // do not reach this block.
  workQueue.async(
      [block = makeStakeInfo().toUtf8()] { appendToLogFile(kFileName, block, kMaxFileSize); });
}

void MXEStakeManager::removeStakeFile() {
  // Runs on the queue that appends, and waits, so that the removal cannot fall in the middle of an
  // append and is over on return.
  workQueue.sync([] {
    QFile::remove(logPath());
    QFile::remove(logPath() + kSetAsideSuffix);
  });
}

QString MXEStakeManager::logPath() {
  return QString::fromStdString(FolderPath(ProductFolder::kLog) / kFileName);
}
