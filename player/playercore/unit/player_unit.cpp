// The unit's life and its sources.

#include "player/playercore/unit/player_unit.h"

#include "player/playercore/native/playlist_text.h"
#include "player/playercore/native/software_statics.h"
#include "player/playercore/native/software_utility.h"
#include "player/playercore/support/dictionary.h"
#include "player/session/controller/mirvo_player.h"

using Unit = MXCoreSoftwarePlayerUnit;

namespace {
// 1 << 20 is 1,048,576, which counted in KiB is 1 GiB. A device with more memory free than that
// still reports this figure to the session.
constexpr int64_t kMostAvailableKiB = 1 << 20;
}

std::shared_ptr<Unit> Unit::initWithDelegate(Delegate delegate, const QString& contentURL,
                                             const QVariantMap& userInfo) {
  // The constructor is private, so make_shared cannot be used here. The unit must be owned by a
  // shared_ptr before p_initMirvoPlayer(), which calls shared_from_this(). The settings come
  // first, because that method reads isElecFeedMode. The session comes before setDataSource(),
  // whose task may run at once and would find nothing to feed.
  const std::shared_ptr<Unit> unit(new Unit);
  unit->p_resetWithDelegate(contentURL, userInfo);
  unit->p_initMirvoPlayer();
  unit->setDataSource(std::move(delegate), userInfo);
  unit->registerMsgs();
  return unit;
}

void Unit::resetWithDelegate(Delegate delegate, const QString& contentURL,
                             const QVariantMap& userInfo) {
  // Only a null text is turned away, and then the old delegate stays too. An empty text that is
  // not null goes through as a new source.
  if (contentURL.isNull()) return;
  p_resetWithDelegate(contentURL, userInfo);
  setDataSource(std::move(delegate), userInfo);
}

void Unit::p_resetWithDelegate(const QString& contentURL, const QVariantMap& userInfo) {
  const std::scoped_lock lock(mLock);
  mContentURL = contentURL;
  mSettings.apply(userInfo);
}

void Unit::p_initMirvoPlayer() {
  // Chosen once, before the first task is posted. A later reset that changes isElecFeedMode does
  // not choose again.
  useAsyncCall = mxc_boolForKey(MXCoreSoftwarePlayerStatics::vantorConfig(),
                                mSettings.isElecFeedMode ? "elec_call_async" : "call_async");
  notify = std::make_shared<MXCoreSoftwarePlayerNotify>(shared_from_this());
  mirvoPlayer = std::make_shared<Session>();
  mirvoPlayer->setListener(notify);
  // Both callbacks belong to the class and not to one session, so each new unit installs them
  // again. They capture nothing of the unit and can outlive it.
  Session::setAvailableMemoryCallback(
      [] { return std::min(MXCoreSoftwareUtility::getAvailableMemorySize(), kMostAvailableKiB); });
  Session::setNetworkStatusCallback([](std::string& status) {
    status = MXCoreSoftwareUtility::getNetworkStatus().toStdString();
  });
}

// The delegate changes in the task, so that what the last viewing still tells goes to the old one.
void Unit::setDataSource(Delegate delegate, const QVariantMap& userInfo) {
  // The text and the settings are copied when the task is posted, not when it runs. Two quick
  // resets thus queue two tasks, each with its own playlist.
  postTaskWithName(
      "setDataSource", [this, delegate, userInfo, text = content(), kept = settings()] {
        {
          // The inner block ends the lock before session() takes the same mutex, which is not
          // recursive. The delegate changes even when there is no session or text, so a later
          // prepare error reaches the new one.
          const std::scoped_lock lock(mLock);
          mDelegate = delegate;
        }
        const auto player = session();
        if (!player || text.isNull()) return;
        // A refused source releases the session for good, since no reset makes another.
        // needDesoryToken stays false, so the unit can still report to its delegate.
        if (player->setDataSource(qUtf8Printable(text), kept.forDataSource(userInfo)) != 0)
          p_destory();
      });
}

std::shared_ptr<Unit::Session> Unit::session() const {
  const std::scoped_lock lock(mLock);
  return mirvoPlayer;
}

UnitSettings Unit::settings() const {
  const std::scoped_lock lock(mLock);
  return mSettings;
}

QString Unit::content() const {
  const std::scoped_lock lock(mLock);
  return mContentURL;
}

void Unit::postTaskWithName(const QString& name, bool async, Routine routine,
                            const Completion& finish) {
  const auto operation = std::make_shared<MXCoreSoftwarePlayerUnitOperation>(
      [weak = weak_from_this(), routine = std::move(routine)] {
        // The locked pointer lasts until the routine returns, which is why routines may capture a
        // bare `this`. If the unit has gone, the routine is skipped.
        if (const auto alive = weak.lock()) routine();
      });
  operation->name = name;
  operation->asynchronous = async;
  taskQueue.addUnitOperation(operation, finish);
}

void Unit::postTaskWithName(const QString& name, Routine routine) {
  postTaskWithName(name, useAsyncCall, std::move(routine), {});
}

void Unit::post(std::function<void(Session&)> command, std::source_location caller) {
  postTaskWithName(caller.function_name(), [this, command = std::move(command)] {
    // The session is looked up when the task runs. A command that was posted before the release
    // and runs after it does nothing.
    if (const auto player = session()) command(*player);
  });
}

int64_t Unit::preAddDataSource(const QString& url, const QVariantMap& userInfo) {
  if (url.isEmpty()) return 0;
  post([this, url, userInfo](Session& player) {
    player.addDataSource(qUtf8Printable(url), settings().forPreAddedSource(userInfo));
  });
  return 0;
}

void Unit::selectDataSource(const QString& playlist, const QVariantMap& userInfo) {
  std::unique_lock lock(mLock);
  mSettings.subtitleUrls = userInfo.value("subtitles").toStringList();
  mSettings.quality = mxc_integerForKey(userInfo, "quality");
  // settings() locks the same mutex, so it has to be free before the capture below.
  lock.unlock();
  post([this, playlist, userInfo, kept = settings()](Session& player) {
    reportRefusal(
        player.switchDataSource(qUtf8Printable(playlist), kept.forQualitySwitch(userInfo)));
  });
}

// A switch that is refused outright is not reported by the session.
void Unit::reportRefusal(int switchResult) {
  if (switchResult != 0) notifyCallback(MirvoPlayerNS::MEDIA_INFO_SWITCH_FAILED, 0, 0, {});
}

void Unit::cancelSelectDataSource() { post(&Session::cancelSwitchDataSource); }

void Unit::switchDataSource(const QString& playlist, double branchPosMs) {
  post([this, playlist, params = settings().forBranch(branchPosMs)](Session& player) {
    reportRefusal(player.switchDataSource(qUtf8Printable(playlist), params));
  });
}

QString Unit::generatePlaylistWithUrls(const QStringList& urls) { return urlListPlaylist(urls); }

void Unit::setAdjectiveSourceUrls(const QStringList& urls, const QVariantMap& params,
                                  const QStringList& nextUrls, const QVariantMap& nextParam) {
  if (urls.isEmpty()) return;
  post([=, kept = settings()](Session& player) {
    // The bytes need a name, because the pointer taken from them must last through the call. An
    // empty next playlist goes as a null pointer.
    const QByteArray next = generatePlaylistWithUrls(nextUrls).toUtf8();
    player.setAjectiveVideo(
        qUtf8Printable(generatePlaylistWithUrls(urls)), kept.forAdjectiveSource(params),
        next.isEmpty() ? nullptr : next.constData(), kept.forAdjectiveSource(nextParam));
  });
}

void Unit::setDomainAfterNetChanged(const QString& domain) {
  if (domain.isEmpty()) return;
  post([domain](Session& player) { player.setDomainAfterNetChanged(qUtf8Printable(domain)); });
}

void Unit::notifyCallback(int32_t message, int32_t ext1, int32_t ext2, const QString& info) {
  if (needDesoryToken) return;
  // The delegate is locked under the mutex but called after it is free. The shared pointer keeps
  // the receiver alive during the call, and the receiver does not run under mLock.
  std::unique_lock lock(mLock);
  const auto receiver = mDelegate.lock();
  lock.unlock();
  if (receiver) receiver->unitCallback(message, ext1, ext2, info);
}

void Unit::destory(const Completion& completion) {
  const auto operation = destoryUnitOperation();
  if (operation) taskQueue.clean();  // a second request must not drop the first
  taskQueue.addUnitOperation(operation, completion);
}

MXCoreSoftwarePlayerUnitOperationQueue::Operation Unit::destoryUnitOperation() {
  // The exchange lets one caller through, even when several threads ask together. From here on
  // notifyCallback() is silent, though the release itself may still wait in the queue.
  if (needDesoryToken.exchange(true)) return nullptr;
  unitContext->setNeedDestory();
  display.setNeedDestory();
  // Other tasks hold the unit weakly, but this one holds it strongly: the release must run even if
  // the owner lets go right after destory().
  const auto operation = std::make_shared<MXCoreSoftwarePlayerUnitOperation>(
      [self = shared_from_this()] { self->p_destory(); });
  operation->name = "destoryUnitOperation";
  operation->asynchronous =
      booleanOf(MXCoreSoftwarePlayerStatics::vantorConfig().value("release_async", true));
  return operation;
}

void Unit::p_destory() {
  // A failed source and destory() both lead here. Without this test the second arrival would call
  // release() through a null pointer.
  if (didDestoryToken.exchange(true)) return;
  destoryMirvoPlayer();
  destoryNotify();
}

void Unit::destoryMirvoPlayer() {
  std::unique_lock lock(mLock);
  // Moving the pointer out makes session() answer null from now on, while calls that already hold
  // a copy can finish. The release runs unlocked, since a message from it could need mLock in
  // notifyCallback().
  const auto player = std::move(mirvoPlayer);
  lock.unlock();
  player->release();
}

void Unit::destoryNotify() {
  std::unique_lock lock(mLock);
  const auto listener = std::move(notify);
  lock.unlock();
  // The unit owns the listener and the listener refers back to the unit. Clearing the target
  // breaks that circle.
  listener->clearTarget();
}
