// From the play call to the first picture.

#include "player/playercore/facade/core_player.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/player_internal.h"
#include "player/playerengine/items/core_player_item.h"
#include "player/playerengine/playinfo/play_model.h"
#include "player/playerengine/statistics/manager/statistics_module.h"
#include "player/playerengine/statistics/monitor/engine_app_monitor.h"
#include "player/playerengine/statistics/monitor/event_records.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"
#include "player/playerengine/statistics/recorders/action_collector.h"
#include "player/playerengine/statistics/recorders/dispatch.h"
#include "player/playerengine/statistics/recorders/shared_model.h"
#include "player/playerengine/statistics/recorders/time_cost.h"
#include "sdk/values/safe_value.h"

namespace {

// Takes a play from the call to the feature's first picture. A call with an id gets its data from
// the service or from an earlier preparation, a call with an item brings them along; both pass
// beginCall and beginPlay, then make a model, adopt it and start the core. After that the core's
// events lead on, through kStateAssetReady and kStatePrepared to kStateVideoPlaying, with
// advertisements possibly in between. mCall keeps what the caller asked for, whereas beginPlay
// clears what belongs to a single play, so a replay can begin there.
void tellPlaylink(const PlayInfoExchange& exchange) {
  MXPlaylinkManager::sharedInstance()->playlinkUpdateUPSInfo(
      {.vid = exchange.vid,
       .dic = exchange.data,
       .error = exchange.error,
       .response = exchange.response,
       .request = exchange.request,
       .responseString = QString::fromUtf8(exchange.response.body)});
}

// The caller gives milliseconds: 90000 starts at 90 seconds.
double startOf(const QVariantMap& extraInfo) { return amountIn(extraInfo, "from") / 1000; }

QVariantMap keysOfFailedRequest(const http::Error& error) {
  const int number = NPNStatisticsPlayRequestError::parserError(&error);
  return {{"UPSErrorInfo", QVariant::fromValue(error)},
          {"ErrorInfo", QVariantList{kEndRequestFailed, number, 0}}};
}

}  // namespace

void MXEnginePlayerInternal::playWithMirvoVid(const QString& id, const QString& qualityWish,
                                              uint64_t scheme, const QVariantMap& extraInfo) {
  if (!beginCall(id, qualityWish, scheme, extraInfo)) return;
  const MXEPrerequestManager::Wish wish = wishOf(id, qualityWish, extraInfo);
  langcode = wish.langcode;
  mCall.password = wish.query.password;
  // Without a matching preparation nothing is committed. An empty one is committed as "0" and
  // still handed on, and request decides what it can use of it.
  if (auto prepared = MXEPrerequestManager::sharedManager()->take(wish)) {
    MXEngineAppMonitor::commitPlayPreloadVidHitCacheInfoWithInfo(
        {{"isSuccess", prepared->isEmpty() ? "0" : "1"}});
    // Has to come after beginCall, which replaces mCall, and before requestAndPlay, which looks
    // for it there.
    mCall.prepared = *std::move(prepared);
  }
  requestAndPlay(wish.query.sequence);
}

void MXEnginePlayerInternal::prepareMirvoVid(const QString& id, const QString& qualityWish,
                                             const QVariantMap& extraInfo) {
  if (mIsDeinited) return;
  MXEPrerequestManager::sharedManager()->prepare(wishOf(id, qualityWish, extraInfo),
                                                 startOf(extraInfo));
}

// Preparing and playing both build their wish here, so equal arguments give equal wishes as long
// as the viewer and the VIP standing stay the same.
MXEPrerequestManager::Wish MXEnginePlayerInternal::wishOf(const QString& id,
                                                          const QString& qualityWish,
                                                          const QVariantMap& extraInfo) const {
  const QVariant sequence = extraInfo.value("sequence");
  const auto* viewer = mController.configuration.configItem.adDataSource.get();
  return {.query = {.id = id,
                    .sequence = isPresent(sequence) ? presentText(textOf(sequence)) : QString(),
                    .password = textOf(extraInfo.value("password"))},
          .quality = qualityWish,
          .langcode = textOf(extraInfo.value("langcode")),
          .viewer = viewer ? viewer->userId() : QString(),
          .isVipUser = mController.isVipUser()};
}

void MXEnginePlayerInternal::playWithPlayItem(const QVariantMap& item, const QString& qualityWish,
                                              uint64_t scheme, bool isLocal,
                                              const QVariantMap& extraInfo) {
  if (!beginCall({}, qualityWish, scheme, extraInfo)) return;
  MXEPrerequestManager::sharedManager()->cancel();
  if (const QVariant track = extraInfo.value("soundTrack"); isPresent(track))
    mCall.soundTrack = MVHD_asInt(track);
  // Must precede readModel, which reads isLocalPlay to build the model.
  beginPlay(isLocal);
  const Model model = readModel(item, {});
  // The result is kept rather than acted on, so that kStateVideoInfoReady is reported even for an
  // item without a usable stream, and the refusal follows it.
  const bool hasStream = model->choose(langcode, quality);
  adopt(model);
  if (!enter(kStateVideoInfoReady, {{"isReplay", false}})) return;
  // Posted, so that the core starts or the refusal is reported after this call has returned. A
  // stop in the meantime cancels it.
  laterInThisPlay([this, hasStream] { hasStream ? startCore() : refuse(kEndNoUsableStream); });
}

// False when the call is not to go on.
bool MXEnginePlayerInternal::beginCall(const QString& id, const QString& qualityWish,
                                       uint64_t scheme, const QVariantMap& extraInfo) {
  // Completes what is left of an earlier end before stop ends a play that may still be running.
  finishEnding();
  stop();
  // A receiver of that end has had the last word.
  if (mIsDeinited || state != kStateInitial) return false;

  // Whatever isn't named goes back to its default: tracks, password, the remembered dvd,
  // preparations. mSettings isn't touched, so speed and subtitle choices carry over from one call
  // to the next.
  mCall = {.scheme = scheme, .from = startOf(extraInfo)};
  vid = id;
  quality = qualityWish;
  // Cleared here and not in beginPlay, as a replay keeps the language, quality and length it had.
  // The session id below is likewise made once for a call and its replays.
  langcode.clear();
  duration = 0;
  videoSize = {0, 0};
  networkSpeed = 0;
  MXEngineConfiguration& configuration = mController.configuration;
  configuration.playerSource = textOf(extraInfo.value("playerSource"));
  configuration.onePlaySessionId = MXEngineVPMModuleCollect::sharedInstance()->getSessionWithParam(
      id.isEmpty() ? QVariantMap() : QVariantMap{{"vid", id}});
  return true;
}

// Also of a replay.
void MXEnginePlayerInternal::beginPlay(bool isLocal) {
  // From here on, steps posted by an earlier play find another number and do nothing.
  ++mPlayNumber;
  errorCode = 0;
  isLocalPlay = isLocal;
  isAdOnline = !isLocal;
  isLivePlay = mFeatureHasStarted = mLineIsIdle = false;
  mModel.reset();
  playItem.reset();
  upsInfo.clear();
  showId = currentKeyUrl = currentFileId = QString();
  currentTime = mLoadedTime = mTailDuration = 0;
  dropFrameCounts = 0;

  mController.configuration.liveVpmDic.clear();
  if (const auto& collector = mController.configuration.timeCostCollectModule) {
    collector->resetTimeCostStatisticsInfo();
  }
  setFirstPlay(true);
  MXEPrerequestManager* dates = MXEPrerequestManager::sharedManager();
  dates->playClickDate = dates->commonPlayDate = QDateTime::currentDateTimeUtc();
}

void MXEnginePlayerInternal::requestAndPlay(const QString& sequence) {
  beginPlay(false);
  // A receiver may stop the play in this report; then no request is sent.
  if (!enter(kStateRequesting)) return;
  stamp("begin_ups_url_req_times");
  request({vid, sequence, mCall.password},
          [this](const PlayInfoExchange& exchange, const Model& model) {
            takeFirstAnswer(exchange, model);
          });
}

// `done` gets no model of a failure or a refusal. Every end cancels the request.
void MXEnginePlayerInternal::request(
    const HLPPlayService::Query& query,
    std::function<void(const PlayInfoExchange&, const Model&)> done) {
  const auto take = [this, done](const PlayInfoExchange& exchange) {
    done(exchange, modelOf(exchange));
  };
  // Bound by reference, so what is taken below is gone from mCall and can't serve a second
  // request.
  auto& [answers, receiver, underWay] = mCall.prepared;
  // The prepared request is still under way: its slot for a receiver gets `take`, and its
  // operation becomes mRequest, so that an end can cancel it like one made here.
  if (receiver) {
    *std::exchange(receiver, nullptr) = take;
    mRequest = underWay;
  } else if (!answers.isEmpty() && answers.first().vid == query.id) {
    // Answers are used up in order. With one for A and one for B, its other-language video, the
    // request for A removes the first and the request for B then finds its own in front. Posting
    // keeps `done` from running inside request.
    laterInThisPlay([take, exchange = answers.takeFirst()] { take(exchange); });
  } else {
    mRequest = HLPPlayService::request(query, take);
  }
}

// None of a failure or a refusal.
MXEnginePlayerInternal::Model MXEnginePlayerInternal::modelOf(const PlayInfoExchange& exchange) {
  // Before the test for success, because failures and refusals are told as well.
  tellPlaylink(exchange);
  const Model model = exchange.succeeded() ? readModel(exchange.data, exchange.vid) : nullptr;
  if (model) model->requestMilliseconds = exchange.milliseconds;
  return model;
}

MXEnginePlayerInternal::Model MXEnginePlayerInternal::readModel(QVariantMap data,
                                                                const QString& askedId) {
  // The order matters: first an answer without a dictionary borrows the last one, then whatever is
  // there is remembered. So if the first answer has a dvd and that of the other-language video has
  // none, the second model still gets it.
  if (!isDictionary(data.value("dvd")) && mCall.dvd.isValid()) data["dvd"] = mCall.dvd;
  if (isDictionary(data.value("dvd"))) mCall.dvd = data["dvd"];
  const auto model = std::make_shared<MXEMirvoPlayModel>(data, askedId, isLocalPlay);
  model->isVipUser = mController.isVipUser();
  return model;
}

void MXEnginePlayerInternal::takeFirstAnswer(const PlayInfoExchange& exchange, const Model& model) {
  // A failed request has no answer to read. A refusal has one, so it goes on to fill upsInfo and
  // vid before it ends the play.
  if (exchange.error) return end(kEndRequestFailed, keysOfFailedRequest(*exchange.error));
  upsInfo = exchange.data;
  // For a refusal a passing model is built just to read the vid out of the answer.
  vid = model ? model->vid : MXEMirvoPlayModel(exchange.data, vid, false).vid;
  if (!model) return refuse(exchange.refusal);

  langcode = model->codeOfLanguage(langcode);
  const QString other = model->otherVideoIn(langcode);
  if (other.isEmpty()) return playAnswer(model);
  // The wished language is a video of its own, so it's asked for in turn. If that request fails,
  // is refused or has no usable stream, the first model plays after all.
  request({.id = other, .password = mCall.password},
          [this, model](const PlayInfoExchange&, const Model& second) {
            playAnswer(second && second->choose(langcode, quality) ? second : model);
          });
}

void MXEnginePlayerInternal::playAnswer(const Model& model) {
  // Must come before adopt, which reads the stream that was chosen.
  if (!model->choose(langcode, quality)) return refuse(kEndNoUsableStream);
  stamp("end_ups_url_req_times");
  adopt(model);
  if (enter(kStateVideoInfoReady, {{"isReplay", mCall.isReplay}})) startCore();
}

// From now on the getters and the modules see this model and its choice.
void MXEnginePlayerInternal::adopt(const Model& model) {
  playItem = mModel = model;
  vid = model->vid;
  showId = *model->showId();
  if (!isLocalPlay) upsInfo = model->data;
  // Once the feature has started, the length measured by the core counts, and a model adopted
  // later must not overwrite it.
  if (!mFeatureHasStarted) duration = model->seconds;
  MXEngineStatisticsSharedModel::sharedInstance()->video_ctype = model->ctype;
  const MXEUpsNodeStreamModel* stream = model->currentStreamModel();
  // Happens when choose found nothing, as for an item without a usable stream. quality and
  // langcode then keep the wish.
  if (!stream) return;

  quality = model->quality();
  langcode = model->langcode();
  isLivePlay = model->isLive();
  currentKeyUrl = stream->segs.isEmpty() ? stream->m3u8_url : stream->segs.first().cdn_url;
  // value(0) gives a default segment for an empty list, where first() would not be allowed.
  currentFileId = stream->segs.value(0).fileid;
  offerRenewal(*stream);
  if (!isLivePlay) return;
  mController.configuration.liveVpmDic = {
      {"showId", showId},    {"vid", vid},       {"liveUrl", currentKeyUrl},
      {"psid", model->psid}, {"cdnType", "cdn"}, {"isVip", model->isVipUser ? "1" : "0"}};
}

void MXEnginePlayerInternal::startCore() {
  const auto item = std::make_shared<MXCorePlayerItemImp>(*mModel, mCall.from);
  if (mCall.soundTrack) item->extraParams[kExtraSoundTrack] = QString::number(*mCall.soundTrack);
  // Taken from the item and not from mCall.from, so that the position shown is the one the item
  // will start at.
  currentTime = item->startTime;
  MXPlayAbortVidAnalysis::addAbortPathForVid(vid);
  stamp("begin_adReqTime");
  // No work lies between the two stamps, so the advertisement request is counted as taking
  // practically no time.
  stamp("end_adReqTime");
  if (auto* module = statistics()) module->willEnterAssetReady();
  // Entered before the item goes to the core, because handleLater drops events in the earlier
  // states.
  if (!enter(kStateAssetReady)) return;

  mCore->enableSkip = mController.configuration.configItem.enableSkip;
  giveSubtitleSwitch();
  mCore->play();  // or it would keep a pause from the last play
  mCore->playWithItem(item, mCall.scheme, item->quality, true, isLivePlay, isLocalPlay);
}

void MXEnginePlayerInternal::corePlayerPrepareDone(MXCorePlayer*) {
  handleLater([this] {
    // By now an advertisement or the feature may have begun, and the state must not fall back.
    if (state != kStateAssetReady) return;
    auto* module = statistics();
    if (module) module->willEnterPrepareDone();
    // didEnterPrepareDone is skipped if a receiver of the report has stopped the play.
    if (enter(kStatePrepared) && module) module->didEnterPrepareDone();
  });
}

void MXEnginePlayerInternal::startFeature(const Lengths& lengths) {
  // Done in every state, so that a core that has started anew also gets the speed and the
  // subtitles again.
  takeLengthsAndGiveSettings(lengths);
  // In any other state the core has started anew by itself.
  if (state != kStatePrepared && state != kStateAdvPlaying) return;

  const uint64_t number = mPlayNumber;
  // Set before the report, so that receivers already find the feature started.
  mFeatureHasStarted = mHasPicture = true;
  if (!enter(kStateVideoPlaying)) return;
  mController.relay(&MXEngineModule::moduleControllerStartPlayWithType, kEngineShowFeature, 0,
                    QVariantMap());
  if (number != mPlayNumber) return;
  // The wish to pause is used up here, so it holds for one start. setPausing works only once the
  // state is kStateVideoPlaying, and updates the playback state itself.
  std::exchange(mCall.pausesAgain, false) ? setPausing(true) : updatePlaybackState();
}

MXEnginePlayerInternal::Lengths MXEnginePlayerInternal::coreLengths() const {
  return {mCore->duration(), mCore->tailDuration()};
}

void MXEnginePlayerInternal::takeLengths(const Lengths& lengths) {
  // A core that doesn't know the length yet keeps the one from the model.
  if (lengths.whole > 0) duration = lengths.whole;
  // Without a tail it begins at the very end: for a film of 2400 seconds, 2310 stays 2310, but 0
  // becomes 2400.
  mTailDuration = lengths.untilTail > 0 ? lengths.untilTail : duration;
}

void MXEnginePlayerInternal::takeLengthsAndGiveSettings(const Lengths& lengths) {
  takeLengths(lengths);
  if (mSettings.speed) mCore->setPlaybackSpeed(*mSettings.speed);
  if (mSettings.subtitleUrl) mCore->setSubtitleUrl(*mSettings.subtitleUrl);
  if (mCall.subtitleTrack) mCore->setFilmSubtitles(*mCall.subtitleTrack);
  if (mSettings.subtitleOffset) mCore->setSubtitleOffset(*mSettings.subtitleOffset);
  giveSubtitleSwitch();
}

// What an online play brings is shown until the viewer switches it off.
void MXEnginePlayerInternal::giveSubtitleSwitch() {
  // Reads mModel for an online play, so adopt must have run before.
  const bool bringsSubtitles = !isLocalPlay && !mModel->subtitleUrl().isNull();
  // A local play whose viewer has switched nothing leaves the core as it is. If an online play
  // brings subtitles and the viewer has switched them off, the core is told false.
  if (bringsSubtitles || mSettings.subtitlesOn) {
    mCore->switchSubtitle(mSettings.subtitlesOn.value_or(true));
  }
}
