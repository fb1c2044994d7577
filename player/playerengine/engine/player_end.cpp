// The end of a play, the replay, and new addresses for those that expire.

#include <algorithm>
#include <cmath>

#include "player/playercore/facade/core_player.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/player_internal.h"
#include "player/playerengine/playinfo/play_model.h"
#include "player/playerengine/statistics/manager/statistics_module.h"

namespace {
// Core and item take a start within the last 10 s for a film that was seen, and begin at 0.
constexpr double kLatestReplayStart = 11;
// New addresses that fail sooner have not expired. A live channel may fail at one position each
// time, so what it has played counts, too.
constexpr double kSecondsBetweenRenewals = 30;
}  // namespace

void MXEnginePlayerInternal::stop() {
  if (state != kStateInitial) return end(kEndStopped);
  ++mPlayNumber;  // a replay may be about to begin
}

void MXEnginePlayerInternal::deinit() {
  const bool isFirst = !std::exchange(mIsDeinited, true);
  finishEnding();
  if (!isFirst) return;
  if (state != kStateInitial) end(kEndStopped, {}, "quit");
  ++mPlayNumber;
  mController.uninstallModules();
  mController.playerDelegate = nullptr;
  mCore->deinit();
}

void MXEnginePlayerInternal::refuse(int code) {
  end(code, {{"UPSError", QVariantMap{{"ErrorCode", code}}}});
}

void MXEnginePlayerInternal::end(int code, QVariantMap keys, const QString& userAction) {
  const QString from = std::exchange(state, kStateInitial);
  ++mPlayNumber;
  errorCode = code;
  mRequest.cancel();
  mAddress.reset();
  mSwitch.reset();
  logState(from);

  keys["ErrorCode"] = code;
  const auto info = std::make_shared<QVariantMap>(std::move(keys));
  mEndSteps = {[this, userAction] { closeStall(userAction); },
               [this, userAction, info] {
                 closeSeek(userAction);
                 // Before the modules hear of the end, which stops their timer.
                 QVariantMap figures =
                     statistics() ? statistics()->statisticsInfo() : QVariantMap();
                 figures["play_codes"] = QString::number(errorCode);
                 figures["end_play_time"] = qRound64(currentTime * 1000);
                 info->insert("StatisticsInfo", figures);
                 // Now, or it would reach the controls of the next episode.
                 mHasPicture = false;
                 updatePlaybackState();
               },
               [this, from, info] {
                 mController.relay(&MXEngineModule::moduleControllerPlayerStateSwitchTo,
                                   kStateInitial, from, *info);
               },
               [this, from, info] {
                 mCore->stop();
                 setIsPausing(false);
                 setIsLoading(false);
                 if (auto* delegate = mController.playerDelegate.get()) {
                   delegate->enginePlayerPlayerStateSwitchTo(&mFace, kStateInitial, from, *info);
                 }
               }};
  finishEnding();
}

void MXEnginePlayerInternal::finishEnding() {
  while (!mEndSteps.empty()) {
    const std::function<void()> step = std::move(mEndSteps.front());
    mEndSteps.pop_front();
    step();
  }
}

void MXEnginePlayerInternal::corePlayerStopWithErrorCode(MXCorePlayer*, uint64_t code,
                                                         const QVariantList& extraInfo) {
  if (code == kStopStopped) return;
  handleLater([this, code, extraInfo] { takeStop(static_cast<int>(code), extraInfo); });
}

void MXEnginePlayerInternal::takeStop(int code, const QVariantList& errorInfo) {
  if (!isErrorStop(code)) return end(code);
  const QVariantMap keys = {{"ErrorInfo", errorInfo}};
  if (mSwitch) {
    if (endSwitch(false)) replay(code, keys);
    return;
  }
  const bool mayHaveExpired = (code == kStopDataSourceError || code == kStopNetworkError) &&
                              mFeatureHasStarted && !isLocalPlay;
  const bool hasGoneOn = !mCall.renewedAt || mCall.playedSince > kSecondsBetweenRenewals ||
                         std::abs(currentTime - *mCall.renewedAt) > kSecondsBetweenRenewals;
  if (!mayHaveExpired || !hasGoneOn) return end(code, keys);
  mCall.renewedAt = currentTime;
  mCall.playedSince = 0;
  replay(code, keys);
}

void MXEnginePlayerInternal::replay(int code, QVariantMap keys) {
  mCall.from = currentTime;
  for (const double limit : {mTailDuration, trialLimit()}) {
    if (limit > 0) mCall.from = std::max(0.0, std::min(mCall.from, limit - kLatestReplayStart));
  }
  mCall.isReplay = true;
  mCall.pausesAgain = isPausing();
  keys["errorHandleType"] = "replay";
  keys["isReplay"] = true;
  const uint64_t numberAfterEnd = mPlayNumber + 1;
  end(code, keys);
  if (mPlayNumber == numberAfterEnd) requestAndPlay({});
}

// The playlist of a live channel is read for as long as it plays, and its address may expire
// meanwhile.
void MXEnginePlayerInternal::offerRenewal(const MXEUpsNodeStreamModel& stream) {
  const std::string url = stream.segs.isEmpty() ? stream.m3u8_url.toStdString() : "";
  if (mAddress && mAddress->url() == url) return;
  mAddress.reset();
  if (isLocalPlay || url.empty()) return;
  mAddress = std::make_unique<RenewableAddress>(url, [self = QPointer(this), number = mPlayNumber] {
    kit::postToMain([self, number] {
      if (self && self->mPlayNumber == number) self->renewAddress();
    });
  });
}

void MXEnginePlayerInternal::renewAddress() {
  if (!mAddress) return;
  // A switch brings addresses of its own.
  if (mSwitch) return mAddress->renew("");
  const auto take = [self = QPointer(this), url = mAddress->url()](const PlayInfoExchange& answer) {
    // A switch may have brought another stream meanwhile.
    if (self && self->mAddress && self->mAddress->url() == url) self->takeNewAddress(answer);
  };
  HLPPlayService::request({.id = vid, .password = mCall.password}, take);
}

void MXEnginePlayerInternal::takeNewAddress(const PlayInfoExchange& exchange) {
  const Model model = modelOf(exchange);
  const bool isSame = !mSwitch && model && model->choose(langcode, quality) &&
                      model->langcode() == langcode && model->quality() == quality &&
                      model->currentStreamModel()->segs.isEmpty();
  if (!isSame) return mAddress->renew("");
  mAddress->renew(model->currentStreamModel()->m3u8_url.toStdString());
  adopt(model);
}
