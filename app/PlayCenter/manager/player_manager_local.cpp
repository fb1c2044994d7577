// Files on disk, and their subtitles.

#include <QFileInfo>
#include <QStorageInfo>
#include <QUrl>

#include <pthread.h>
#include <thread>

#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/manager/film_cover.h"
#include "app/PlayCenter/manager/local_file_helper.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "app/PlayCenter/models/film_track_names.h"
#include "common/osal/log_text.h"
#include "player/playerengine/engine/engine_player.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/url_encode.h"

namespace {

// Plays files and addresses by wrapping each in the kind of answer the engine expects, and keeps
// the viewer's tracks and subtitle delays with the film. Opening stops the old play, begins the
// new one, recalls its tracks, builds the play item from them and then starts the engine, each
// step using state left by the one before. For tracks, mTracks decides and returns orders, which
// follow() gives to the engine and saves. Slow reading, for checksums and covers, is done away
// from the main thread.
constexpr char kQuality[] = "mp4";
constexpr char kLanguage[] = "guoyu";
constexpr uint64_t kSoftwareDecoding = 0;
constexpr std::chrono::seconds kSubtitleOffsetDelay{1};

// The engine plays a file from what looks like an answer of the service.
constexpr char kEmptyPlayItem[] = R"({
  "videos": {"next": {"seq": 0}},
  "dvd": {"point": []},
  "preview": {"thumb": [""], "timespan": ""},
  "show": {"stage": 0, "id": "", "title": "", "encodeid": ""},
  "local": {"quality": "mp4", "cacheVideosComplete": true, "oldEncrypt": false, "from": -1},
  "controller": {"is_phone_stream": 0},
  "video": {"vrType": 0, "id": "", "title": "", "seconds": 0, "type": [], "encodeid": ""}
})";

QVariantMap localPlayItem(const QString& path, bool isLocalFile, const QString& subtitleUrl) {
  const QVariantMap segment{
      {"fileid", ""}, {"onlineUrl", ""}, {"cdn_url", presentText(path)}, {"ad", 0}};
  QVariantMap stream{{"audio_lang", kLanguage},
                     {"stream_type", kQuality},
                     {"logo", "none"},
                     {"segs", QVariantList{segment}}};
  // Only a plain file gets this mark; a download does not, since creatLocalVideoParam passes false
  // for it.
  if (isLocalFile) stream["stream_ext"] = QVariantMap{{"subtitle_lang", "none"}};

  QVariantMap item = toDictionary(kEmptyPlayItem).toMap();
  item["stream"] = QVariantList{stream};
  // A null address leaves the entry out altogether. The subtitle bears the same language as the
  // stream above, so the two belong together.
  if (!subtitleUrl.isNull())
    item["subtitle"] =
        QVariantList{QVariantMap{{"subtitle_lang", kLanguage}, {"url", subtitleUrl}}};
  return item;
}

// A "%" in a plain path is no escape.
QString decodedPath(const QString& path) {
  return path.startsWith(kFileScheme) ? QUrl::fromPercentEncoding(path.toUtf8()) : path;
}

QString titleOf(const QString& path) {
  if (path.startsWith(kFileScheme) || !path.contains("://"))
    return QFileInfo(decodedPath(path)).completeBaseName();
  // Its ending goes first: an encoded "/" or "." belongs to the name.
  const QFileInfo name(QUrl(path).fileName(QUrl::FullyEncoded));
  // The name "x%2Fy.mp4" is cut to "x%2Fy" and then decoded to "x/y". Decoded first, its "/" would
  // have passed for a folder.
  return QUrl::fromPercentEncoding(name.completeBaseName().toUtf8());
}

// Many kinds of servers' folders begin with "fuse.".
bool liesOnNetwork(const QString& path) {
  const QStorageInfo storage(path);
  // Prefixes catch variants such as nfs4 and smb3. A bare "fuse" is compared whole, because
  // "fuseblk" is used for local disks and must not count as a network.
  const QByteArray type = storage.fileSystemType();
  return type.startsWith("fuse.") || type.startsWith("nfs") || type.startsWith("smb") ||
         QList<QByteArray>{"cifs", "9p", "afs", "ceph", "fuse"}.contains(type);
}

// Nobody waits for it: at the lowest priority it may not run for a long time.
void hashInBackground(const QString& path, const std::stop_token& stop,
                      void (*log)(const QString&)) {
  // The detached thread holds copies of the path and the stop token and nothing of the manager, so
  // it may outlive it.
  std::thread([=] {
    // SCHED_IDLE accepts no priority but 0, which the empty braces give.
    const sched_param none{};
    pthread_setschedparam(pthread_self(), SCHED_IDLE, &none);
    // An address is no file and ends here. A file on a server is left out too, as hashing would
    // fetch it whole over the network.
    if (!QFileInfo(path).isFile() || liesOnNetwork(path)) return;
    const QString digest = MD5Util::getFileMD5WithPath(path, stop);
    // After a stop the digest may cover only part of the file, so it is not logged.
    if (!stop.stop_requested()) log("=>PlayerManager localfile md5:" + digest);
  }).detach();
}

}  // namespace

void PlayerManager::openLocal(const QVariantMap& request) {
  const QString source = MVHD_stringValueForKey(request, data_sources::kKey);
  const QString path = MVHD_stringValueForKey(request, command_keys::kFilepath);
  const bool isDownload = source == data_sources::kDownloads;
  stopPlayer();
  // Has to come early: the play type set here decides in filmName() and creatLocalVideoParam() how
  // the film is treated.
  beginPlay(isDownload ? PlayType::Downloaded : PlayType::LocalFile, request);
  isDownload ? loadDownloadList(request) : mPlayerMediaListVC->loadSingleVideo();
  // Set before recallFilmTracks, which looks up the remembered tracks under this path.
  mLocal.localPlayFilePath = path;
  mTitleVC->setTitleText(titleOf(path) + "[本地]");
  mTitleVC->hideDownload();

  // Recalled before the item is built, because creatLocalVideoParam takes the subtitle file from
  // mTracks.
  const TrackChoice::Orders first = recallFilmTracks();
  const QVariantMap item = creatLocalVideoParam(path);
  // In milliseconds, and handed on as such: 90000 becomes "90000", while 0 or less becomes "-1"
  // for no starting point.
  const double from = MVHD_doubleValueForKey(request, "point");
  QVariantMap extra{{"enableAD", "1"},
                    {"from", from > 0 ? QString::number(MVHD_asLongLong(from)) : "-1"},
                    {"playerSource", "1"},
                    {data_sources::kKey, source.isNull() ? "playlocal" : source}};
  if (first.sound) extra["soundTrack"] = *first.sound;
  mPlayer->enableWaterMark(false);
  mPlayer->playWithPlayItem(item, kQuality,
                            isDownload ? chooseDecodeScheme("local cache") : kSoftwareDecoding,
                            true, extra);
  restoreSubtitleOffset();
  // Subtitles are on unless the viewer's remembered choice says otherwise.
  mPlayer->switchSubtitle(first.subtitlesOn.value_or(true));
  // An address may hold a password, which nobody would find in the encoded text.
  const QString shown = QString::fromStdString(BlankSecrets(toString(item).toStdString()));
  logPlay("=>PlayerManager playitem:" +
          QStringList{UrlEncode::encodeString(shown), versions(), toString(extra)}.join(','));
}

// While a film plays, the disk and the processor are its own.
void PlayerManager::hashPlayedFile() {
  if (mPlayedFile.isEmpty()) return;
  // A stop source stays stopped once asked to stop, so each hash gets a fresh one. The exchange
  // below empties mPlayedFile, and a second call does nothing.
  mHashing = {};
  hashInBackground(std::exchange(mPlayedFile, {}), mHashing.get_token(), logPlay);
}

void PlayerManager::loadDownloadList(const QVariantMap& request) {
  // Without a matching download the file is shown as a single video, in the list and in the bar
  // alike.
  std::optional<QVariantMap> task = mPlayerModel.parseDownloadVideo(request);
  if (!task) {
    mPlayerMediaListVC->loadSingleVideo();
    return mControllerVC->loadSingleVideo();
  }
  task->insert(command_keys::kFilepath, request.value(command_keys::kFilepath));
  mPlayerMediaListVC->dataSourceType = data_sources::kDownloads;
  mPlayerMediaListVC->loadDownloadVideos(*task);
}

TrackChoice::Orders PlayerManager::recallFilmTracks() {
  // The outside subtitles are offered first, so that the recall can find a remembered one among
  // them.
  mTracks.offer(mPlayerModel.subtitlesOutside());
  // A subtitle file is looked up for local plays only. An empty path stays empty below, as the
  // scheme alone would look like an address.
  const QString file = mPlayerModel.isLocalPlayType()
                           ? NUVLocalFilePlayHelper::subtitlesPathForFilePath(filmName())
                           : QString();
  return mTracks.recall(NUVLocalFilePlayHelper::tracksOfFilm(filmName()),
                        file.isEmpty() ? file : kFileScheme + file);
}

QVariantMap PlayerManager::creatLocalVideoParam(const QString& path) const {
  return localPlayItem(path, mPlayerModel.playType == PlayType::LocalFile,
                       mTracks.localPlaySubtitlePath());
}

void PlayerManager::restoreSubtitleOffset() {
  // The delay has two homes: beside the chosen subtitle file, or in the film's track record.
  // cbSubtitleDelayTimeChanged makes the same choice when it saves, and the two must agree or a
  // delay would not be found again.
  const auto offset = double(
      delaysChosenFile() ? NUVLocalFilePlayHelper::subtitleOffsetForFilePath(localPlayFileTitle())
                         : mTracks.record().subtitleOffsetTime);
  if (offset == 0) return;
  // Stored in milliseconds and shown in seconds: 1500 gives 1.5 here, while the engine gets 1500.
  mLocal.subtitleDelayTime = float(offset / kMillisecondsPerSecond);
  // Waits a second after the call. The engine is the timer's context, so Qt drops the order if the
  // engine is destroyed first.
  QTimer::singleShot(kSubtitleOffsetDelay, player(),
                     [offset, engine = player()] { engine->setSubtitleOffset(offset); });
}

QString PlayerManager::localPlayFileTitle() const {
  return lastPathComponent(mLocal.localPlayFilePath);
}

// Tells the player, and keeps the choice.
void PlayerManager::follow(const TrackChoice::Orders& orders) {
  // Each order is optional, and an absent one leaves the engine's setting alone. Without a player
  // the choice can still be saved.
  if (mPlayer) {
    if (orders.sound) mPlayer->setFilmSound(*orders.sound);
    if (orders.subtitleFile) mPlayer->setSubtitleUrl(*orders.subtitleFile);
    if (orders.subtitlesOn) mPlayer->switchSubtitle(*orders.subtitlesOn);
    if (orders.subtitleTrack) mPlayer->setFilmSubtitles(*orders.subtitleTrack);
  }
  if (orders.toBeSaved) NUVLocalFilePlayHelper::saveTracksOfFilm(filmName(), mTracks.record());
}

// What is inside the file is known only once it plays.
void PlayerManager::offerFilmTracks() {
  mPlayerModel.tracks = mPlayer->filmTracks();
  const bool offersSound = mPlayerModel.offersFilmSound();
  follow(mTracks.offer(mPlayerModel.tracks, offersSound));
  // Without a choice of sound inside the film, the bar keeps the languages that came from the play
  // information.
  if (!offersSound) return;
  mControllerVC->updateLangArrary(trackNames(mPlayerModel.tracks, FilmTrack::kSound));
  if (const QString sound = mTracks.soundName(); !sound.isEmpty())
    mControllerVC->updateCurrentLang(sound);
}

void PlayerManager::showCoverOfMusic() {
  // A local play without a picture size is taken for music; a film needs no cover.
  if (!mPlayer->isLocalPlay() || !mPlayer->getVideoSize().isEmpty()) return;
  const auto show = [this, play = QPointer(player())](const QImage& cover) {
    // The cover is read in the background and comes back to the main thread, where another film
    // may be playing. The engine is tested before the manager's view is touched.
    if (play && play == player() && !cover.isNull())
      mRootLayerVC->showCover(QPixmap::fromImage(cover));
  };
  kit::SerialQueue(kit::SerialQueue::AtEnd::kLeave)
      .async([show, path = decodedPath(mLocal.localPlayFilePath)] {
        kit::postToMain([show, cover = coverOf(path)] { show(cover); });
      });
}

// An online film goes by its id.
QString PlayerManager::filmName() const {
  // The name under which tracks are saved and recalled, so both sides have to use this method.
  return mPlayerModel.isLocalPlayType() ? mLocal.localPlayFilePath : mPlayerModel.encodevid();
}

// A chosen file keeps its delay with its copy.
bool PlayerManager::delaysChosenFile() const {
  return !mTracks.localPlaySubtitlePath().isEmpty() &&
         NUVLocalFilePlayHelper::remembersFilm(mLocal.localPlayFilePath);
}

void PlayerManager::rlDidSelectedSubtitlePath(const QString& address) {
  const QString path = decodedPath(address);
  const TrackChoice::Orders orders = mTracks.chooseSubtitles(path);
  // The choice is stored only if mTracks ordered a new file and the play has a local name to store
  // it under.
  if (orders.subtitleFile && !localPlayFileTitle().isEmpty())
    NUVLocalFilePlayHelper::saveOrUpdateWithTitle(localPlayFileTitle(), path,
                                                  mLocal.localPlayFilePath);
  follow(orders);
}

void PlayerManager::cbSubtitleDelayTimeChanged(float seconds) {
  mLocal.subtitleDelayTime = seconds;
  // Rounded before the conversion to int64_t, which would cut off a millisecond where the float
  // product falls just short of a whole number.
  const float offset = std::round(seconds * kMillisecondsPerSecond);
  if (delaysChosenFile()) {
    NUVLocalFilePlayHelper::updateSubtitleOffset(offset, localPlayFileTitle());
  } else {
    follow(mTracks.delaySubtitles(int64_t(offset)));
  }
  // Applied at once, unlike a restored delay, as the film is already playing.
  if (mPlayer) mPlayer->setSubtitleOffset(offset);
}
