// Files on disk, and their subtitles.

#include <QFileInfo>
#include <QStorageInfo>
#include <QUrl>

#include <pthread.h>
#include <thread>

#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/manager/local_file_helper.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "app/PlayCenter/models/film_track_names.h"
#include "player/playerengine/engine/engine_player.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/url_encode.h"

namespace {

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
  if (isLocalFile) stream["stream_ext"] = QVariantMap{{"subtitle_lang", "none"}};

  QVariantMap item = toDictionary(kEmptyPlayItem).toMap();
  item["stream"] = QVariantList{stream};
  if (!subtitleUrl.isNull())
    item["subtitle"] =
        QVariantList{QVariantMap{{"subtitle_lang", kLanguage}, {"url", subtitleUrl}}};
  return item;
}

// A "%" in a plain path is no escape.
QString decodedPath(const QString& path) {
  return path.startsWith(kFileScheme) ? QUrl::fromPercentEncoding(path.toUtf8()) : path;
}

// Many kinds of servers' folders begin with "fuse.".
bool liesOnNetwork(const QString& path) {
  const QStorageInfo storage(path);
  const QByteArray type = storage.fileSystemType();
  return type.startsWith("fuse.") || type.startsWith("nfs") || type.startsWith("smb") ||
         QList<QByteArray>{"cifs", "9p", "afs", "ceph", "fuse"}.contains(type);
}

// Nobody waits for it: at the lowest priority it may not run for a long time.
void hashInBackground(const QString& path, const std::stop_token& stop,
                      void (*log)(const QString&)) {
  std::thread([=] {
    const sched_param none{};
    pthread_setschedparam(pthread_self(), SCHED_IDLE, &none);
    if (!QFileInfo(path).isFile() || liesOnNetwork(path)) return;
    const QString digest = MD5Util::getFileMD5WithPath(path, stop);
    if (!stop.stop_requested()) log("=>PlayerManager localfile md5:" + digest);
  }).detach();
}

}  // namespace

void PlayerManager::openLocal(const QVariantMap& request) {
  const QString source = MVHD_stringValueForKey(request, data_sources::kKey);
  const QString path = MVHD_stringValueForKey(request, command_keys::kFilepath);
  const bool isDownload = source == data_sources::kDownloads;
  stopPlayer();
  beginPlay(isDownload ? PlayType::Downloaded : PlayType::LocalFile, request, request);
  isDownload ? loadDownloadList(request) : mPlayerMediaListVC->loadSingleVideo();
  mLocal.localPlayFilePath = path;
  mTitleVC->setTitleText(QFileInfo(decodedPath(path)).completeBaseName() + "[本地]");
  mTitleVC->hideDownload();

  recallChosenTracks();
  const QVariantMap item = creatLocalVideoParam(path);
  const double from = MVHD_doubleValueForKey(request, "point");
  QVariantMap extra{{"enableAD", "1"},
                    {"from", from > 0 ? QString::number(MVHD_asLongLong(from)) : "-1"},
                    {"playerSource", "1"},
                    {data_sources::kKey, source.isNull() ? "playlocal" : source}};
  if (mLocal.chosen.soundTrack >= 0) extra["soundTrack"] = mLocal.chosen.soundTrack;
  mPlayer->enableWaterMark(false);
  mPlayer->playWithPlayItem(item, kQuality,
                            isDownload ? chooseDecodeScheme("local cache") : kSoftwareDecoding,
                            true, extra);
  restoreSubtitleOffset();
  mPlayer->switchSubtitle(mLocal.chosen.subtitlesOff == 0);
  logPlay(
      "=>PlayerManager playitem:" +
      QStringList{UrlEncode::encodeString(toString(item)), versions(), toString(extra)}.join(','));
  recastIfCasting();
}

// While a film plays, the disk and the processor are its own.
void PlayerManager::hashPlayedFile() {
  if (mPlayedFile.isEmpty()) return;
  mHashing = {};
  hashInBackground(std::exchange(mPlayedFile, {}), mHashing.get_token(), logPlay);
}

void PlayerManager::loadDownloadList(const QVariantMap& request) {
  std::optional<QVariantMap> task = mPlayerModel.parseDownloadVideo(request);
  if (!task) {
    mPlayerMediaListVC->loadSingleVideo();
    return mControllerVC->loadSingleVideo();
  }
  task->insert(command_keys::kFilepath, request.value(command_keys::kFilepath));
  mPlayerMediaListVC->dataSourceType = data_sources::kDownloads;
  mPlayerMediaListVC->loadDownloadVideos(*task);
}

QVariantMap PlayerManager::creatLocalVideoParam(const QString& path) {
  const bool isLocalFile = mPlayerModel.playType == PlayType::LocalFile;
  QString chosen = wantedSubtitles().url;
  if (chosen.isEmpty() && mLocal.chosen.subtitleTrack < 0)
    chosen = NUVLocalFilePlayHelper::subtitlesPathForFilePath(path);
  if (!chosen.isEmpty()) {
    mLocal.localPlaySubtitlePath = kFileScheme + chosen;
    mLocal.subtitleOn = mLocal.chosen.subtitlesOff == 0;
  } else if (!isLocalFile) {
    noteOfferedSubtitles();
  }
  return localPlayItem(path, isLocalFile, mLocal.localPlaySubtitlePath);
}

void PlayerManager::restoreSubtitleOffset() {
  const auto offset = double(
      delaysChosenFile() ? NUVLocalFilePlayHelper::subtitleOffsetForFilePath(localPlayFileTitle())
                         : mLocal.chosen.subtitleOffsetTime);
  if (offset == 0) return;
  mLocal.subtitleDelayTime = float(offset / kMillisecondsPerSecond);
  QTimer::singleShot(kSubtitleOffsetDelay, player(),
                     [offset, engine = player()] { engine->setSubtitleOffset(offset); });
}

QString PlayerManager::localPlayFileTitle() const {
  return lastPathComponent(mLocal.localPlayFilePath);
}

// The engine plays the first by itself, after a change of language that language's.
void PlayerManager::noteOfferedSubtitles() {
  const QList<OfferedSubtitle> offered = mPlayerModel.subtitles();
  const bool isFirstAnswer = mLocal.localPlaySubtitlePath.isEmpty();
  if (offered.isEmpty() || trackAt(offered.first().url) >= 0 || mLocal.subtitleTrack >= 0 ||
      (!isFirstAnswer && mPlayerModel.playParam.contains(kFilmSubtitles)))
    return;
  mLocal.localPlaySubtitlePath = offered.first().url;
  if (isFirstAnswer) mLocal.subtitleOn = true;
}

// What is inside the file is known only once it plays.
void PlayerManager::offerFilmTracks() {
  const bool isFirst = mPlayerModel.tracks.empty();
  mPlayerModel.tracks = mPlayer->filmTracks();
  if (mPlayerModel.offersFilmSound()) offerFilmSound();
  if (isFirst && !mPlayerModel.tracks.empty()) offerFilmSubtitles();
  // What came from the episode before is this one's choice too.
  if (mPlayerModel.playParam.contains(kFilmSubtitles) ||
      mPlayerModel.playParam.contains(kSubtitlesOff))
    saveFilmTracks();
}

void PlayerManager::offerFilmSound() {
  const QStringList names = trackNames(mPlayerModel.tracks, FilmTrack::kSound);
  mControllerVC->updateLangArrary(names);
  const auto playing = std::ranges::find_if(mPlayerModel.tracks, &FilmTrack::isPlaying);
  if (playing == mPlayerModel.tracks.end()) return;
  const QString name = names.value(playing->number);
  const QString wanted = soundOfEpisodeBefore(*playing);
  mControllerVC->updateCurrentLang(wanted.isEmpty() ? name : wanted);
  if (!wanted.isEmpty() && wanted != name) switchFilmSound(wanted);
}

// The track of that name, else one in that language. Empty when there is none.
QString PlayerManager::soundOfEpisodeBefore(const FilmTrack& playing) const {
  const QStringList before = mPlayerModel.playParam.value(kFilmSound).toStringList();
  const QStringList names = trackNames(mPlayerModel.tracks, FilmTrack::kSound);
  if (before.isEmpty() || names.contains(before.first())) return before.value(0);
  const auto isInIt = [&](const FilmTrack& track) {
    return track.kind == FilmTrack::kSound &&
           isOneLanguage(QString::fromStdString(track.language), before.value(1));
  };
  if (isInIt(playing)) return names.value(playing.number);
  const auto first = std::ranges::find_if(mPlayerModel.tracks, isInIt);
  return first == mPlayerModel.tracks.end() ? QString() : names.value(first->number);
}

void PlayerManager::offerFilmSubtitles() {
  const OfferedSubtitle wanted = wantedSubtitles();
  const int track = trackAt(wanted.url);
  if (track >= 0) {
    mLocal.localPlaySubtitlePath.clear();
    noteChosenSubtitles(wanted);
  }
  if (!mLocal.localPlaySubtitlePath.isEmpty()) return;
  mLocal.subtitleOn = mLocal.chosen.subtitlesOff == 0;
  showFilmSubtitles(track >= 0 ? track : subtitlesToShow(mPlayerModel.tracks));
}

// While they are switched off, they need not be read.
void PlayerManager::showFilmSubtitles(int track) {
  mLocal.subtitleTrack = track;
  if (track < 0 || !mLocal.subtitleOn || !mPlayer) return;
  mPlayer->switchSubtitle(true);
  mPlayer->setFilmSubtitles(track);
}

void PlayerManager::switchFilmSound(const QString& name) {
  for (const FilmTrack& track : mPlayerModel.tracks) {
    if (track.kind != FilmTrack::kSound ||
        trackName(mPlayerModel.tracks, track.kind, track.number) != name)
      continue;
    mPlayer->setFilmSound(track.number);
    mPlayerModel.playParam[kFilmSound] = QStringList{name, QString::fromStdString(track.language)};
    mLocal.chosen.soundTrack = track.number;
    return saveFilmTracks();
  }
}

// An online film goes by its id.
QString PlayerManager::filmName() const {
  return mPlayerModel.isLocalPlayType() ? mLocal.localPlayFilePath : mPlayerModel.encodevid();
}

void PlayerManager::passOnTracks(QVariantMap& next) const {
  for (const char* key : {kFilmSound, kFilmSubtitles, kSubtitlesOff})
    MVHD_setObject(next, mPlayerModel.playParam.value(key), key);
  // The next film of a playlist may be in a language that the viewer must read.
  if (mPlayerMediaListVC->dataSourceType == data_sources::kPlaylist) next.remove(kSubtitlesOff);
}

void PlayerManager::recallChosenTracks() {
  mLocal.chosen = NUVLocalFilePlayHelper::tracksOfFilm(filmName());
  const QVariant off = mPlayerModel.playParam.value(kSubtitlesOff);
  if (off.isValid()) mLocal.chosen.subtitlesOff = off.toInt();
}

// Chosen in the episode before, or for this film. Without an address when they are not there, or
// not known yet.
OfferedSubtitle PlayerManager::wantedSubtitles() const {
  const QList<OfferedSubtitle> offered = mPlayerModel.subtitles();
  const QStringList before = mPlayerModel.playParam.value(kFilmSubtitles).toStringList();
  if (!before.value(0).isEmpty())  // A file of the viewer's own has no name here.
    return subtitleLike(offered, {.name = before.value(0), .language = before.value(1)});
  const QString track = trackAddress(mLocal.chosen.subtitleTrack);
  for (const OfferedSubtitle& each : offered) {
    if (each.url == track || each.name == mLocal.chosen.offeredSubtitles) return each;
  }
  return {};
}

void PlayerManager::noteChosenSubtitles(const OfferedSubtitle& subtitles) {
  mLocal.chosen.subtitleTrack = trackAt(subtitles.url);
  mLocal.chosen.offeredSubtitles = mLocal.chosen.subtitleTrack < 0 ? subtitles.name : QString();
  mPlayerModel.playParam[kFilmSubtitles] = QStringList{subtitles.name, subtitles.language};
}

void PlayerManager::recallFilmTracks() {
  recallChosenTracks();
  if (const OfferedSubtitle wanted = wantedSubtitles(); !wanted.url.isEmpty()) {
    mLocal.localPlaySubtitlePath = wanted.url;
    mPlayer->setSubtitleUrl(wanted.url);
    noteChosenSubtitles(wanted);
  }
  if (mLocal.chosen.soundTrack >= 0) mPlayer->setFilmSound(mLocal.chosen.soundTrack);
  if (mLocal.chosen.subtitlesOff) mPlayer->switchSubtitle(mLocal.subtitleOn = false);
  restoreSubtitleOffset();
}

void PlayerManager::saveFilmTracks() const {
  NUVLocalFilePlayHelper::saveTracksOfFilm(filmName(), mLocal.chosen);
}

// A chosen file keeps its delay with its copy.
bool PlayerManager::delaysChosenFile() const {
  return !mLocal.localPlaySubtitlePath.isEmpty() &&
         NUVLocalFilePlayHelper::remembersFilm(mLocal.localPlayFilePath);
}

QString PlayerManager::cbSubtitleName() {
  if (mLocal.subtitleTrack >= 0)
    return trackName(mPlayerModel.tracks, FilmTrack::kSubtitles, mLocal.subtitleTrack);
  const QString file = lastPathComponent(mLocal.localPlaySubtitlePath);
  // What was chosen for a file on disk comes from a copy of the same name.
  const bool isCopy = mPlayerModel.isLocalPlayType();
  for (const OfferedSubtitle& each : mPlayerModel.subtitles()) {
    if (each.url == mLocal.localPlaySubtitlePath || (isCopy && lastPathComponent(each.url) == file))
      return each.name;
  }
  return file;
}

void PlayerManager::cbSubtitleSwitchDidChanged(bool on) {
  mLocal.subtitleOn = on;
  mPlayerModel.playParam[kSubtitlesOff] = int(!on);
  if (mPlayer) mPlayer->switchSubtitle(on);
  if (on) showFilmSubtitles(mLocal.subtitleTrack);
  mLocal.chosen.subtitlesOff = !on;
  saveFilmTracks();
}

void PlayerManager::rlDidSelectedSubtitlePath(const QString& path) {
  const QList<OfferedSubtitle> offered = mPlayerModel.subtitles();
  const auto chosen = std::ranges::find(offered, path, &OfferedSubtitle::url);
  noteChosenSubtitles(chosen == offered.end() ? OfferedSubtitle() : *chosen);
  mLocal.subtitleTrack = mLocal.chosen.subtitleTrack;
  if (mLocal.subtitleTrack >= 0) {
    mLocal.localPlaySubtitlePath.clear();
    return cbSubtitleSwitchDidChanged(true);
  }
  mLocal.localPlaySubtitlePath = decodedPath(path);
  if (!localPlayFileTitle().isEmpty())
    NUVLocalFilePlayHelper::saveOrUpdateWithTitle(
        localPlayFileTitle(), mLocal.localPlaySubtitlePath, mLocal.localPlayFilePath);
  cbSubtitleSwitchDidChanged(true);
  if (mPlayer) mPlayer->setSubtitleUrl(mLocal.localPlaySubtitlePath);
}

void PlayerManager::cbSubtitleDelayTimeChanged(float seconds) {
  mLocal.subtitleDelayTime = seconds;
  const float offset = std::round(seconds * kMillisecondsPerSecond);
  if (delaysChosenFile()) {
    NUVLocalFilePlayHelper::updateSubtitleOffset(offset, localPlayFileTitle());
  } else {
    mLocal.chosen.subtitleOffsetTime = int64_t(offset);
    saveFilmTracks();
  }
  if (mPlayer) mPlayer->setSubtitleOffset(offset);
}
