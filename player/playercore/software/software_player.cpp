// The player's life, its sources and its information.

#include "player/playercore/software/software_player.h"

#include "player/playercore/native/playlist_text.h"
#include "player/playercore/native/software_utility.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/dictionary.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/unit/unit_pool.h"
#include "player/playercore/views/root_layer_view.h"

namespace {

constexpr UnitLog logLine{kSoftwarePlayerBundle, "MXCoreSoftwarePlayer"};

// What the session can be asked for.
constexpr int32_t kPlaybackStatistics = -1;
constexpr int32_t kDownloadSizes = 7;

// The parts of a download record, of which the first eight must be there.
constexpr const char* kDownloadFields[] = {"errorid",    "isCDN",         "IP",      "URL",
                                           "lastAction", "KTime",         "CDNTime", "cacheSize",
                                           "totalSize",  "downloadSpeed", "via",     "connList"};
constexpr qsizetype kFewestDownloadFields = 8;

}  // namespace

// Brings the messages of one item to the main thread. The session tells them under its lock, where
// the player must not call it.
class MXCoreSoftwarePlayer::Inbox : public MXCoreSoftwarePlayerUnitDelegate,
                                    public std::enable_shared_from_this<Inbox> {
 public:
  explicit Inbox(MXCoreSoftwarePlayer* player) : mPlayer(player) {}

  // Steps already queued find a null player when they run and do nothing, so a message of a
  // replaced item cannot reach the player.
  void close() { mPlayer = nullptr; }

  // The closure shares ownership of the inbox, which so lives until the step has run. The player
  // is tested at that time, not when the step is queued, because close() may come in between.
  void post(std::function<void()> step) {
    kit::postToMain([self = shared_from_this(), step = std::move(step)] {
      if (self->mPlayer) step();
    });
  }

  // Copies the message, since info is a reference that may be gone by then. post() has tested
  // mPlayer just before the step reads it.
  void unitCallback(int32_t message, int32_t ext1, int32_t ext2, const QString& info) override {
    post([=, this] { mPlayer->playerNotifyHandleWithMessage(message, ext1, ext2, info); });
  }

 private:
  MXCoreSoftwarePlayer* mPlayer;  // the main thread's
};

MXCoreSoftwarePlayerUnitPool& MXCoreSoftwarePlayer::pool() {
  return MXCoreSoftwarePlayerUnitPool::unitPool();
}

// The state comes first: createMirvoPlayer() gives mInbox to the pool and reads mItem. Plain new
// is used because std::make_shared cannot reach the private constructor.
std::shared_ptr<MXCoreSoftwarePlayer> MXCoreSoftwarePlayer::initWithPlayerItem(
    const MXCoreSchemePlayerItem& item, uint64_t scheme) {
  logLine("enter initWithPlayerItem:scheme:");
  const std::shared_ptr<MXCoreSoftwarePlayer> player(new MXCoreSoftwarePlayer);
  player->p_resetWithPlayerItem(item, scheme);
  player->createMirvoPlayer(item);
  logLine("leave initWithPlayerItem:scheme:");
  return player;
}

MXCoreSoftwarePlayer::~MXCoreSoftwarePlayer() {
  logLine("enter dealloc");
  // Named with its class, since a virtual call here could not reach a derived one. After an
  // earlier deinit() it runs again with a null unitContext.
  MXCoreSoftwarePlayer::deinit();
  logLine("leave dealloc");
}

// The first step closes the old inbox, so late messages of the old item are dropped. The new view
// must exist before resetMirvoPlayer() hands it over.
void MXCoreSoftwarePlayer::resetWithPlayerItem(const MXCoreSchemePlayerItem& item,
                                               uint64_t scheme) {
  p_resetWithPlayerItem(item, scheme);
  updateDisplayView();
  resetMirvoPlayer(item);
}

// Starts from a blank Play and then fills in what the item decides, so p_resetPlayerState() has to
// come first. An item with both lists of advertisements starts as kShowPreAd, one with neither as
// kShowFeature.
void MXCoreSoftwarePlayer::p_resetWithPlayerItem(const MXCoreSchemePlayerItem& item,
                                                 uint64_t scheme) {
  p_resetPlayerState();
  mCurrentScheme = scheme;
  mItem = item;
  setPlayMode(item.isLive ? kLivePlayMode : 0);
  mPlay.currentTime = mPlay.historyPlayTime = item.startTime;
  mPlay.showType = !item.preAdURLs.isEmpty()      ? kShowPreAd
                   : !item.preVipAdURLs.isEmpty() ? kShowVipPreAd
                                                  : kShowFeature;
}

// The old inbox is closed before it is let go, because the session or a queued step may still hold
// it. Fresh Reports also let getPlayerInfoBeforeDestroy() run again.
void MXCoreSoftwarePlayer::p_resetPlayerState() {
  ++resetCount;
  if (mInbox) mInbox->close();
  mInbox = std::make_shared<Inbox>(this);
  mPlay = {};
  mReports = {};
  mReports.sinceDataSource.start();
}

void MXCoreSoftwarePlayer::later(std::function<void()> step) { mInbox->post(std::move(step)); }

// The view is made first and handed over last, as handOverView() needs both the view and the
// unitContext that the pool returns.
void MXCoreSoftwarePlayer::createMirvoPlayer(const MXCoreSchemePlayerItem& item) {
  updateDisplayView();
  unitContext =
      pool().createUnitWithDelegate(mInbox, MXCoreSoftwarePlayerBuildPlayList(item, mItem.isLive),
                                    createUserInfoWithPlayerItem(item));
  handOverView();
}

void MXCoreSoftwarePlayer::resetMirvoPlayer(const MXCoreSchemePlayerItem& item) {
  pool().resetUnitWithUnitContext(unitContext, mInbox,
                                  MXCoreSoftwarePlayerBuildPlayList(item, mItem.isLive),
                                  createUserInfoWithPlayerItem(item));
  handOverView();
}

bool MXCoreSoftwarePlayer::isReusable() const { return pool().fetchUnitForHasSession(unitContext); }

bool MXCoreSoftwarePlayer::hasValidContext() const {
  return unitContext && unitContext->isValidUnitContext();
}

QWidget* MXCoreSoftwarePlayer::view() const { return mPlayerView; }

void MXCoreSoftwarePlayer::updateDisplayView() {
  // Read before releaseView(), which may delete the old view. The new view gets the same geometry
  // but no parent, and the first one an empty rectangle.
  const QRect frame = mPlayerView ? mPlayerView->geometry() : QRect(0, 0, 0, 0);
  releaseView();
  mPlayerView = new RootLayerView(frame);
}

// A view that has a parent goes on showing its last picture.
void MXCoreSoftwarePlayer::releaseView() {
  // Without a parent the view is still the player's to delete. With one, Qt lets the parent delete
  // it, and dropping the pointer is enough.
  if (mPlayerView && !mPlayerView->parent()) delete mPlayerView;
  mPlayerView = nullptr;
}

void MXCoreSoftwarePlayer::handOverView() {
  if (mPlayerView) pool().controlUnitSetDisplayView(unitContext, mPlayerView->frameStore());
}

// The presence of the tcConfigPath key rules Metal out, even if its value is empty.
bool MXCoreSoftwarePlayer::tryUseMetalWithItem(const MXCoreSchemePlayerItem& item) {
  return MXCoreSoftwareUtility::renderUseMetal() && !item.extraData.contains("tcConfigPath") &&
         !item.isSphere;
}

// Two sources are mixed: mItem gives the settings kept for the play, item gives adInterval,
// extraData, subtitles and the renderer. A changed quality must therefore be stored in mItem
// first. Without their keys, upsNetCost is -1 and playWay follows mItem.isLocalPlay.
QVariantMap MXCoreSoftwarePlayer::createUserInfoWithPlayerItem(
    const MXCoreSchemePlayerItem& item) const {
  const bool usesMetal = tryUseMetalWithItem(item);
  logLine(QString("use %1 to render").arg(usesMetal ? "Metal" : "OpenGLES"));
  return {
      {"isLivePlaying", mItem.isLive},
      {"hardwareEnable", mCurrentScheme == kSchemeHardwareDecoding},
      {"isLocalPlay", mItem.isLocalPlay},
      {"quality", quint64{mItem.quality}},
      {"playingBufferTime", qint64{mItem.playingBufferTime}},
      {"beforePlayBufferTime", qint64{mItem.beforePlayBufferTime}},
      {"pursueVideoFrameType", qint64{mItem.pursueVideoFrameType}},
      {"bufferStateInfoUploadEnable", qint64{mItem.bufferStateInfoUploadEnable}},
      {"seiInfoUploadEnable", qint64{mItem.seiInfoUploadEnable}},
      {"isFeedMode", mItem.isFeedMode},
      {"isElecFeedMode", mItem.isElecFeedMode},
      {"isInteractiveVideo", mItem.isInteractiveVideo},
      {"isSpaceNavigationVideo", mItem.isSpaceNavigationVideo},
      {"seiInterval", qint64{mItem.seiInterval}},
      {"adInterval", qint64{item.adInterval}},
      {"tcConfigPath", mxc_safeStringForKey(item.extraData, "tcConfigPath")},
      {"renderUseMetal", usesMetal},
      {"subtitles", item.subtitleURLs},
      {"upsNetCost", qint64{MVHD_asLongLong(item.extraData.value("upsNetCost", -1))}},
      {"playWay", item.extraData.value("playWay", mItem.isLocalPlay ? "1" : "0")},
      {"extraData", item.extraData},
  };
}

void MXCoreSoftwarePlayer::prepare() {
  logLine("enter prepare");
  pool().controlUnitForPrepareAsync(unitContext);
  logLine("leave prepare");
}

// With the delegates cleared and the inbox closed first, no event goes out during the teardown.
// The figures are fetched while unitContext still names the unit, and the view goes last because
// the session was given its frame store.
void MXCoreSoftwarePlayer::deinit() {
  logLine("enter deinit");
  delegate = nullptr;
  notifyDelegate = nullptr;
  ++resetCount;
  mInbox->close();
  mPlay.historyPlayTime = mPlay.currentPosition = 0;
  getPlayerInfoBeforeDestroy();
  pool().controlUnitForDestory(std::exchange(unitContext, nullptr));
  releaseView();
  logLine("leave deinit");
}

void MXCoreSoftwarePlayer::smoothSwitchQualityWithItem(const MXCoreSchemePlayerItem& item) {
  logLine("enter smoothSwitchQualityWithItem:");
  if (hasValidContext()) {
    // Has to precede createUserInfoWithPlayerItem(), which takes the quality from mItem. The rest
    // of mItem keeps the old item's values.
    mItem.quality = item.quality;
    pool().controlUnitSelectDataSource(unitContext,
                                       MXCoreSoftwarePlayerBuildPlayList(item, mItem.isLive),
                                       createUserInfoWithPlayerItem(item));
  }
  logLine("leave smoothSwitchQualityWithItem:");
}

void MXCoreSoftwarePlayer::cancelSmoothSwitch() {
  pool().controlUnitForCancelSelectDataSource(unitContext);
}

void MXCoreSoftwarePlayer::switchDataSourceWithItem(const MXCoreSchemePlayerItem& item,
                                                    double branchPosMs) {
  if (!hasValidContext()) return;
  mPlay.isSwitchInteractiveVideoBranch = true;
  pool().controlUnitSwitchDataSource(
      unitContext, MXCoreSoftwarePlayerBuildPlayList(item, mItem.isLive), branchPosMs);
}

std::optional<int64_t> MXCoreSoftwarePlayer::preAddDataSource(const QString& url) {
  return pool().controlUnitPreAddDataSource(unitContext, url, createUserInfoWithPlayerItem({}));
}

void MXCoreSoftwarePlayer::setAdjectiveSourceUrls(const QStringList& urls,
                                                  const QVariantMap& params,
                                                  const QStringList& nextUrls,
                                                  const QVariantMap& nextParam) {
  pool().controlUnitSetAdjectiveSourceUrls(unitContext, urls, params, nextUrls, nextParam);
}

std::optional<QVariant> MXCoreSoftwarePlayer::sendMessage(const QString& name,
                                                          const QVariantMap& userInfo) {
  return pool().sendMessage(unitContext, name, userInfo);
}

// Runs once per item: after stop() has called it, the flag keeps deinit() from asking again. The
// flag is set before the configuration is read, so a switched-off fetch also counts as done.
void MXCoreSoftwarePlayer::getPlayerInfoBeforeDestroy() {
  if (std::exchange(mReports.alreadyGetPlayerInfoBeforeDestroy, true)) return;
  if (!booleanOf(vantorConfig().value("get_playerinfo_before_destroy", true))) return;
  mReports.vpmPlayerInfoDic =
      parsePairs(pool().fetchUnitGetPlayerInfoByKey(unitContext, kPlaybackStatistics));
  mReports.corvaPlayerFlowInfo =
      parsePairs(pool().fetchUnitGetPlayerInfoByKey(unitContext, kDownloadSizes));
}

QVariantMap MXCoreSoftwarePlayer::getVideoInformation() const {
  QVariantMap information{{"VIDEO_WIDTH_INPIXEL", QString::number(mVideoSize.width())},
                          {"VIDEO_HEIGHT_INPIXEL", QString::number(mVideoSize.height())}};
  // Saved figures replace the two size entries if they use the same keys. Until they have been
  // fetched, the size is the whole answer.
  information.insert(mReports.vpmPlayerInfoDic);
  return information;
}

// An empty string splits into one part and so gives an empty map. Ten parts fill errorid to
// downloadSpeed and leave out via and connList; parts after the twelfth are ignored.
QVariantMap MXCoreSoftwarePlayer::getVideoDownloadInfo() const {
  const QStringList parts = mReports.videoDownloadString.split(';');
  if (parts.size() < kFewestDownloadFields) return {};
  QVariantMap record;
  for (qsizetype i = 0; i < parts.size() && i < std::ssize(kDownloadFields); ++i) {
    record[kDownloadFields[i]] = parts[i];
  }
  return record;
}

// Saved figures are laid over the live ones and win where keys coincide. Taking them out with
// std::exchange empties the store, so a second call gives the live answer alone.
QVariantMap MXCoreSoftwarePlayer::getVideoFlowInfo() {
  QVariantMap flow = parsePairs(pool().fetchUnitGetPlayerInfoByKey(unitContext, kDownloadSizes));
  flow.insert(std::exchange(mReports.corvaPlayerFlowInfo, {}));
  return flow;
}

QVariantMap MXCoreSoftwarePlayer::getCoreSoftNotifyMsgInfo() const {
  return parsePairs(mReports.coreSoftNotifyMsg);
}
