/*
 * Reports one beat of a running play: first the bytes that have flowed, then, unless the play is
 * live, a row of dimensions and measures. The row joins the state of the play, the manager's model
 * and the engine's configuration. Manager and engine are not owned here, so both are looked up
 * anew at each beat.
 */
#include "player/playerengine/statistics/manager/heart_beat_helper.h"

#include "player/playerengine/base/play_state.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/statistics/monitor/record_values.h"

void NPVIzudirEngineStatisticsHeartBeatHelper::handlePlayerHeartBeat() {
  // The locked pointer keeps the manager alive until the beat is done.
  const auto play = manager.lock();
  MXEngineController* controller = moduleController;
  if (!play || !controller) return;
  MXEnginePlayState& player = *controller->player;
  play->uploadFlowInfoWithInterPlayer(player, controller, false);
  if (player.isLivePlay) return;

  const NPVIzudirEngineStatisticsModel& model = play->statisticsModel;
  // index goes up only here, after the return for live plays, so it numbers the committed beats
  // from 0.
  QVariantMap dimensions = {
      {"vid", player.vid.isNull() ? "n/a" : player.vid},
      {"playWay", play->playWayStr(player)},
      {"isRtmpe", play->isRtmpeStr(controller)},
      {"isCDN", model.isP2PPlay ? "p2p" : "cdn"},
      {"freeFlowType", flagText(player.videoStreamType == MXEnginePlayState::kFreeFlowStream)},
      {"decodingType", model.decodingType},
      {"memberType", controller->isVipUser() ? "vip" : "n/a"},
      {"format", play->videoFormatFromCorePlayer(*player.player(), controller)},
      {"fileFormat", model.fileFormat},
      {"videoType", play->video_ctype()},
      {"psid", model.psid},
      {"vvId", controller->configuration.onePlaySessionId},
      {"index", QString::number(index++)}};
  QVariantMap measures = {{"currentPlayDuraion", play->currentPlayDuraion()}};
  // Inserted last, so a value of the core replaces one above that has the same key.
  const auto native = model.corvaCoreStatisticsData.value("6");
  dimensions.insert(native.dimKeys);
  measures.insert(native.valKeys);
  MXPlayerHeartBeatAppMonitor::commitPlayerHeartbeat(dimensions, measures);
}
