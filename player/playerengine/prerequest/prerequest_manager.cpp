/*
 * Fetches the play information of the next film and preloads its beginning while the line is free.
 * prepare() records a wish, and goOn() takes whichever step is still missing: ask() and
 * takeAnswer() until a model is chosen, then preload(). releaseLine() stops the work under way but
 * keeps the preparation, while cancel() drops that too. take() hands the play the answers
 * gathered, or the first request if it is still running.
 */
#include "player/playerengine/prerequest/prerequest_manager.h"

#include "common/osal/clock_time.h"
#include "player/playercore/facade/core_player.h"
#include "player/playercore/native/playlist_text.h"
#include "player/playercore/support/core_utility.h"
#include "player/playerengine/items/core_player_item.h"
#include "player/playerengine/playinfo/play_model.h"

MXEPrerequestManager* MXEPrerequestManager::sharedManager() {
  static auto* manager = new MXEPrerequestManager;
  return manager;
}

// What is too old is given up by itself: the film on screen needs the cache's memory.
MXEPrerequestManager::MXEPrerequestManager() {
  mExpiry.setSingleShot(true);
  mExpiry.setTimerType(Qt::PreciseTimer);  // never early
  QObject::connect(&mExpiry, &QTimer::timeout, [this] { releaseLine(); });
}

// By the wall clock, which goes on while the computer sleeps.
bool MXEPrerequestManager::isFresh() const {
  // A negative age means that the clock was set back, and counts as too old.
  const int64_t age = WallMs() - mNext->beganMs;
  return age >= 0 && age < longestAge.count();
}

void MXEPrerequestManager::prepare(const Wish& wish, double from) {
  // The start is not compared, so the same wish with another `from` keeps the preparation and its
  // first start.
  if (mNext && mNext->wish == wish && isFresh()) return;
  cancel();
  mNext = {.wish = wish, .langcode = wish.langcode, .from = from, .beganMs = WallMs()};
  mExpiry.start(longestAge);
  goOn();
}

void MXEPrerequestManager::setLineIsFree(bool isFree) {
  mLineIsFree = isFree;
  isFree ? goOn() : releaseLine();
}

void MXEPrerequestManager::cancel() {
  releaseLine();
  mNext.reset();
  mExpiry.stop();
}

void MXEPrerequestManager::releaseLine() {
  if (!mNext) return;
  // The flag and the index are cleared as they are read, so a second call cancels nothing twice
  // and goOn() can begin that step again.
  if (std::exchange(mNext->isAsking, false)) mNext->request.cancel();
  if (mNext->preload) MXCorePlayer::cancelPreloadUrlWithIndex(*std::exchange(mNext->preload, {}));
}

void MXEPrerequestManager::goOn() {
  if (!mNext || !mLineIsFree || mNext->isAsking || mNext->isRefused || !isFresh()) return;
  if (!mNext->model) {
    // An interrupted exchange starts over from the first question, and takeAnswer() knows the
    // first answer by the list's size of 1.
    mNext->answers.clear();
    return ask(mNext->wish.query);
  }
  if (!mNext->preload) preload();
}

void MXEPrerequestManager::ask(const HLPPlayService::Query& query) {
  mNext->isAsking = true;
  // The function sits behind a shared pointer so that take() can empty it and let the play put its
  // own there while the request runs on.
  mNext->receiver = std::make_shared<Receiver>(
      [this](const PlayInfoExchange& exchange) { takeAnswer(exchange); });
  mNext->request = HLPPlayService::request(
      query, [receiver = mNext->receiver](const PlayInfoExchange& exchange) {
        if (*receiver) (*receiver)(exchange);
      });
}

void MXEPrerequestManager::takeAnswer(const PlayInfoExchange& exchange) {
  // mNext is set here, since cancel() cancels the request before it resets the preparation.
  Preparation& next = *mNext;
  next.isAsking = false;
  next.answers << exchange;
  const auto model = std::make_shared<MXEMirvoPlayModel>(exchange.data, exchange.vid, false);
  model->isVipUser = next.wish.isVipUser;
  const bool isFirst = next.answers.size() == 1;
  if (isFirst) next.langcode = model->codeOfLanguage(next.langcode);
  // Only the first answer may lead to another video, so at most two requests are made and two
  // videos that name each other cannot loop.
  const QString other = isFirst ? model->otherVideoIn(next.langcode) : QString();
  if (exchange.succeeded() && !other.isEmpty())
    return ask({.id = other, .password = next.wish.query.password});

  next.isRefused = !exchange.succeeded() || model->trialTime > 0 ||
                   !model->choose(next.langcode, next.wish.quality);
  if (next.isRefused) return;
  next.model = model;
  goOn();
}

void MXEPrerequestManager::preload() {
  const MXCorePlayerItemImp item(*mNext->model, mNext->from);
  // Set before the early return, so that a live item counts as dealt with and goOn() does not come
  // back to it.
  mNext->preload = -1;
  if (item.isLive) return;
  const MXCoreSchemePlayerItem film{.startTime = truncatedInt32(item.startTime),
                                    .videoURLs = item.videoURLs,
                                    .quality = item.quality};
  mNext->preload = MXCorePlayer::preloadUrl(MXCoreSoftwarePlayerBuildPlayList(film, false));
}

std::optional<MXEPrerequestManager::Prepared> MXEPrerequestManager::take(const Wish& wish) {
  mRequestToPlayMs = 0;
  if (!mNext) return std::nullopt;
  Prepared prepared;
  if (mNext->wish == wish && !mNext->isRefused && isFresh()) {
    prepared.answers = std::move(mNext->answers);
    // A second request under way is not handed over: the play gets the first answer, and cancel()
    // below ends that request.
    if (mNext->isAsking && prepared.answers.isEmpty()) {
      *mNext->receiver = nullptr;
      prepared.receiver = mNext->receiver;
      prepared.request = mNext->request;
      // Without this, cancel() below would cancel the request that the play has just taken over.
      mNext->isAsking = false;
    }
  }
  if (!prepared.isEmpty()) mRequestToPlayMs = static_cast<double>(WallMs() - mNext->beganMs);
  // What has been loaded is on the disk then, where the play finds it.
  cancel();
  return prepared;
}
