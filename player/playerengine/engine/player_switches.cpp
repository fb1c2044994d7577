// Another quality or language for the running play.

#include "player/playercore/facade/core_player.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/player_internal.h"
#include "player/playerengine/items/core_player_item.h"
#include "player/playerengine/playinfo/play_model.h"

namespace {

// setLangcode puts "language" into the keys of a switch, while setQuality puts "quality" and
// "lastQuality" there, so the keys alone tell the two kinds apart.
bool isOfLanguage(const QVariantMap& keys) { return keys.contains("language"); }

}  // namespace

bool MXEnginePlayerInternal::maySwitch() const {
  return state == kStateVideoPlaying && !isLocalPlay;
}

void MXEnginePlayerInternal::setQuality(const QString& name) {
  if (!maySwitch() || name == quality) return;
  // The switch chooses on a copy. The old model keeps its own choice, and endSwitch adopts it
  // again if the switch fails.
  const auto model = std::make_shared<MXEMirvoPlayModel>(*mModel);
  model->isVipUser = mController.isVipUser();
  const bool isOffered = model->offeredQualities().contains(name);
  // A quality that is listed without a stream in this answer is still worth a new request. One
  // that is neither offered nor listed is ignored without a report.
  if (!isOffered && !model->listsQuality(name)) return;

  const QVariantMap keys = {
      {"switchType", "SwitchQuality"}, {"quality", name}, {"lastQuality", quality}};
  if (!beginSwitch("shiftdown", quality, name, keys)) return;
  isOffered ? switchTo(model) : switchWithNewAnswer(vid);
}

void MXEnginePlayerInternal::setLangcode(const QString& wish) {
  if (!maySwitch() || wish.isEmpty()) return;
  const auto model = std::make_shared<MXEMirvoPlayModel>(*mModel);
  model->isVipUser = mController.isVipUser();
  const QString code = model->codeOfLanguage(wish);
  const bool isOffered = model->offersLanguage(code);
  const MXEMirvoPlayModel::Language* listed = model->listedLanguage(code);
  if (code == langcode || (!isOffered && !listed)) return;

  const QVariantMap keys = {{"switchType", "SwitchLanguage"}, {"language", code}};
  if (!beginSwitch("shiftlang", langcode, code, keys)) return;
  // A listed language may have a vid of its own. If that is empty, the present vid is asked for
  // again.
  isOffered ? switchTo(model) : switchWithNewAnswer(listed->vid.isEmpty() ? vid : listed->vid);
}

bool MXEnginePlayerInternal::beginSwitch(const QString& userAction, QString& current,
                                         const QString& target, const QVariantMap& keys) {
  // maySwitch() is asked a second time because the callers' check came before closeStallAndSeek.
  if (!closeStallAndSeek(userAction) || !maySwitch()) return false;
  // `current` refers to the member `quality` or `langcode`, so from here on that member names the
  // target which switchTo reads.
  current = target;
  mSwitch = {keys, mModel};
  return enter(kStateQualitySwitching, keys);
}

void MXEnginePlayerInternal::switchWithNewAnswer(const QString& id) {
  request({.id = id, .password = mCall.password},
          [this](const PlayInfoExchange&, const Model& model) { switchTo(model); });
}

// `langcode` and `quality` name the target. Without it the old stream plays on.
void MXEnginePlayerInternal::switchTo(const Model& model) {
  const bool ofLanguage = isOfLanguage(mSwitch->keys);
  // choose() may settle for something else than the target, so its result is compared. A change of
  // language accepts another quality, but a change of quality must keep the language too.
  const bool hasTarget = model && model->choose(langcode, quality) &&
                         model->langcode() == langcode &&
                         (ofLanguage || model->quality() == quality);
  if (!hasTarget) {
    endSwitch(false);
    return;
  }
  adopt(model);
  // From now on finishSwitch takes a finished switch of the core for this one. Before, it would be
  // one the core made by itself.
  mSwitch->hasReachedCore = true;
  const auto item = std::make_shared<MXCorePlayerItemImp>(*model, currentTime);
  item->extraParams[kExtraExactStart] = "1";
  // A smooth switch never completes while the play is paused.
  mCore->switchWithItem(item, mCall.scheme, !ofLanguage && !isPausing());
}

void MXEnginePlayerInternal::corePlayerWillSwitchToQuality(MXCorePlayer*, uint64_t,
                                                           uint64_t switchType) {
  if (switchType != kSwitchImmediate) return;
  // The switch may have ended by the time this is handled, so mSwitch is checked then.
  handleLater([this] {
    if (!mSwitch) return;
    mSwitch->hasNoPicture = true;
    updatePlaybackState();
  });
}

void MXEnginePlayerInternal::corePlayerDidSwitchToQuality(MXCorePlayer*, uint64_t, uint64_t) {
  // The lengths are read now, inside the callback, and only their use waits.
  handleLater([this, lengths = coreLengths()] { finishSwitch(lengths); });
}

// The native player also switches by itself, between the variants of one stream.
void MXEnginePlayerInternal::finishSwitch(const Lengths& lengths) {
  if (!mSwitch || !mSwitch->hasReachedCore) return;
  takeLengthsAndGiveSettings(lengths);
  if (isPausing()) mCore->pause();  // it has resumed
  if (endSwitch(true)) updatePlaybackState();
}

bool MXEnginePlayerInternal::endSwitch(bool succeeded) {
  // Needs a running switch. mSwitch is emptied first, so that adopt() and enter() no longer find
  // one.
  Switch ended = std::move(*mSwitch);
  mSwitch.reset();
  mRequest.cancel();
  if (!succeeded) adopt(ended.before);
  ended.keys["succeed"] = succeeded;
  // If the state has meanwhile left kStateQualitySwitching, it is left alone and no result is
  // reported.
  return state != kStateQualitySwitching || enter(kStateVideoPlaying, ended.keys);
}
