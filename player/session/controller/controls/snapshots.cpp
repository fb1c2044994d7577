// Pictures and clips. All but a plain picture are made by a player of their own, which runs unseen.

#include <cstring>
#include <utility>

#include "common/osal/saturated.h"
#include "media/component/hal/output_hal.h"
#include "player/session/controller/messages/core_codes.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/config_pull.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

constexpr int64_t kPictureLeadMs = 500;
constexpr int64_t kPictureTailMs = 2000;
constexpr int64_t kShownFramesReachMs = 999;

// The engine would cut a longer one, and so write another file.
bool isUsablePath(const char* path) {
  return path && std::strlen(path) <= ScreenShotInfo::kMaxPathLength;
}

void takeLogo(SnapshotContext& job, const char* path, const SnapshotArea& area) {
  if (!isUsablePath(path)) return;
  job.logoPath = path;
  job.logo = area;
}

}  // namespace

int MirvoPlayer::screenShotOneFrame(const char* outPath, int width, int height, int format,
                                    const char* logoPath, int logoWidth, int logoHeight,
                                    int logoLeft, int logoTop) {
  logTagged(
      "MirvoPlayer::screenShotOneFrame enter, fmt(%d), out(%s), w/h(%d/%d), logoPath(%s), logo "
      "w/h(%d/%d), logo x/y(%d/%d)",
      format, orEmpty(outPath), width, height, orEmpty(logoPath), logoWidth, logoHeight, logoLeft,
      logoTop);
  return control(__func__, [&] {
    if (!isUsablePath(outPath)) return -1;
    if (mMoviePlayItem.renderType == 0) {
      return setParameter(kKeyShotOneFrame,
                          makeParam(outPath, orEmpty(logoPath), width, height, format, logoWidth,
                                    logoHeight, logoLeft, logoTop));
    }
    const int64_t position = positionOf(-1).value_or(0);
    mSnapCtx = {
        .mode = kSnapshotPicture,
        .outWidth = width,
        .outHeight = height,
        .startTime = std::max<int64_t>(position - kPictureLeadMs, 0),
        .endTime = position + kPictureTailMs,
        .accurateSeek = getParameter(KEY_PARAMETER_ACCURATE_SEEK).value_or(Param{}).getInt32(),
        .outPath = outPath};
    takeLogo(mSnapCtx, logoPath, {logoLeft, logoTop, logoWidth, logoHeight});
    return startSnapshotImage(mSnapCtx.startTime);
  });
}

int MirvoPlayer::screenShotMultiFramesBegin(const char* outPath, int width, int height,
                                            const char* url, int64_t startTime, int64_t endTime,
                                            int mode) {
  logTagged("[ZSCREENSHOT-MV]:screenShotMultiFramesBegin out(%s), w/h(%d/%d), mode(%d), url(%s)",
            orEmpty(outPath), width, height, mode, orEmpty(url));
  return control(__func__, [&] {
    logTagged("[ZSCREENSHOT-MV]:screenShotMultiFramesBegin current url(%s)",
              mMoviePlayItem.targetUrl.c_str());
    if (width < 1 || height < 1) {
      logTagged("[ZSCREENSHOT-MV]:screenShotMultiFramesBegin invalid outWidth(%d), outHeight(%d)",
                width, height);
      return -1;
    }
    if (!isUsablePath(outPath)) return -1;
    if (mSnapshotId >= 0) setAccurateSeek(mSnapCtx.accurateSeek);
    mSnapCtx = {.mode = mode,
                .outWidth = width,
                .outHeight = height,
                .startTime = startTime,
                .endTime = endTime,
                .lastShotImageTime = startTime,
                .outPath = outPath};
    return startSnapshotVideo(url, startTime);
  });
}

int MirvoPlayer::screenShotFramesEnd(int format, int endType, int64_t startTime, int64_t endTime,
                                     int cropLeft, int cropTop, int cropWidth, int cropHeight,
                                     const char* logoPath, int logoWidth, int logoHeight,
                                     int logoLeft, int logoTop) {
  logTagged("[ZSCREENSHOT-MV]:screenShotFramesEnd enter, fmt(%d), endType(%d), logoPath(%s)",
            format, endType, orEmpty(logoPath));
  return control(__func__, [&] {
    if (format == 0) return 0;
    if (startTime == 0 && endTime == 0) {
      startTime = mSnapCtx.startTime;
      endTime = mSnapCtx.endTime;
    }
    takeLogo(mSnapCtx, logoPath, {logoLeft, logoTop, logoWidth, logoHeight});
    return stopSnapshotVideo(format, endType, startTime, endTime,
                             {cropLeft, cropTop, cropWidth, cropHeight});
  });
}

int MirvoPlayer::startSnapshotImage(int64_t startTime) {
  logTagged("[ZSCREENSHOT-MV]:startSnapshotImage enter");
  return createSnapshotPlayer(mMoviePlayItem.targetUrl, {}, startTime);
}

// A null URL is the movie, whose addresses are wrapped already.
int MirvoPlayer::startSnapshotVideo(const char* url, int64_t startTime) {
  logInfo("[ZSCREENSHOT-MV]:createSnapshotPlayer enter, url %s", orEmpty(url));
  mSnapCtx.accurateSeek = getParameter(KEY_PARAMETER_ACCURATE_SEEK).value_or(Param{}).getInt32();
  setAccurateSeek(1);
  Item film = url ? Item{} : mMoviePlayItem;
  if (PlaylistParser::isPlaylistText(url)) {
    PlaylistItems items;
    if (PlaylistParser::ParseMirvoPlayList(url, items, false, 0) < 1 ||
        items.back().type != kItemMovie) {
      logTagged("[ZSCREENSHOT-MV]:createSnapshotPlayer parse url failed");
      return failSnapshot();
    }
    film = std::move(items.back());
  } else if (url) {
    logInfo("[ZSCREENSHOT-MV]:createSnapshotPlayer not MirvoPlayList");
    PlaylistParser::describeUrl(url, film);
    film.targetUrl = film.url;
  }
  SourceOptions options;
  if (film.streamType == kStreamHls) options.add("source select type", film.liveType ? "0" : "1");
  if (film.scheme == kSchemeRawMaster) options.add("raw_master_m3u8", "1");
  return createSnapshotPlayer(film.targetUrl, options, startTime);
}

int MirvoPlayer::createSnapshotPlayer(const std::string& url, SourceOptions options,
                                      int64_t startTime) {
  releaseSnapshotPlayer();
  logInfo("[ZSCREENSHOT-MV]:startSnapshotVideo startTime(%" PRId64 "), (%s)", startTime,
          url.c_str());
  options.add("datasource_start_time_ms", reportValue(startTime));
  options.add("source enable netcache hls", mSettings.mEnableNetcacheHls ? "1" : "0");
  options.add("source force hardware decode", "1");
  options.add("consumer type", "snapshot");
  options.add("source enable accurate seek", "1");
  options.add("source stream type", configText("snapshot_stream_type"));
  if (mMoviePlayItem.feedMode) options.add("feed source mode", "1");
  const int id = addPlayer(url, options);
  if (id < 0) {
    logTagged("[ZSCREENSHOT-MV]:addDataSource failed ret:%d", id);
    return failSnapshot();
  }
  mSnapshotId = id;
  on(id, kOnPrepared, [this, id, startTime](Para&) { onSnapshotPreparedAction(id, startTime); });
  on(id, kOnPrepareStarted, [this, id](Para&) { onSnapshotPrepareTimeoutCheckAction(id); });
  on(
      id, kOnHttpError, [this, id](Para&) { onSnapshotHttpErrorAction(id); },
      MessageDispatcher::kPersistent);
  activate(id, __func__);
  if (const int result = mCorvaPlayer->prepareAsync(id); result != PLAYER_OK) {
    logTagged("[ZSCREENSHOT-MV]:prepareAsync failed(%d) delete", result);
    return failSnapshot();
  }
  mSnapCtx.state = MIRVOPLAYER_STATE_PREPARING;
  watchPreparation(id);
  activateShown();
  logInfo("[ZSCREENSHOT-MV]:createSnapshotPlayer done, id(%d)", id);
  return 0;
}

int MirvoPlayer::failSnapshot() {
  post(MEDIA_INFO_SNAPSHOT_ERROR);
  activateShown();
  setAccurateSeek(mSnapCtx.accurateSeek);
  releaseSnapshotPlayer();
  mSnapCtx.state = MIRVOPLAYER_STATE_ERROR;
  return -1;
}

// It is started without the viewer's volume, so it stays silent.
void MirvoPlayer::onSnapshotPreparedAction(int id, int64_t startTime) {
  logTagged("[ZSCREENSHOT-MV]:onSnapshotPreparedAction snapshotId id %d, startTime %" PRId64, id,
            startTime);
  SnapshotContext& job = mSnapCtx;
  job.state = MIRVOPLAYER_STATE_PREPARED;
  mSnapshotPrepareTimeoutCheckEvent.cancel();
  if (mCorvaPlayer->start(id) != PLAYER_OK) {
    logTagged("[ZSCREENSHOT-MV]:start id(%d) failed", id);
    failSnapshot();
    return;
  }
  logInfo("[ZSCREENSHOT-MV]:onSnapshotPreparedAction starttime(%" PRId64 "), endtime(%" PRId64
          "), mode(%d)",
          job.startTime, job.endTime, job.mode);
  // What begins a job has no place for the logo.
  if (job.mode == kSnapshotPicture && !job.logoPath.empty())
    sendShotEnd(job.fmt, kSnapshotTakePicture, job.startTime, job.endTime, {}, job.mode);
  setParameter(
      kKeyShotBegin,
      makeParam(job.outPath, job.outWidth, job.outHeight, job.mode, job.startTime, job.endTime),
      id);
  job.state = MIRVOPLAYER_STATE_PLAYING;
}

void MirvoPlayer::onSnapshotPrepareTimeoutCheckAction(int id) {
  logInfo("[ZSCREENSHOT-MV]:%s enter!", __func__);
  if (isStopped(__func__)) return;
  mSnapshotPrepareTimeoutCheckEvent.start([this, id] { onSnapshotPrepareTimeoutCheckEvent(id); });
}

void MirvoPlayer::onSnapshotPrepareTimeoutCheckEvent(int id) {
  PrepareWatch& watch = mSnapshotPrepareTimeoutCheckEvent;
  const int limit = prepareLimit(id);
  logInfo(
      "[ZSCREENSHOT-MV]:onSnapshotPrepareTimeoutCheckEvent enter, id:%d, state:%d, prepareTime "
      "%d/%d",
      id, mSnapCtx.state, watch.elapsedUs(), limit);
  if (watch.tick(limit)) {
    logTagged("[ZSCREENSHOT-MV]:snapshot prepare timeout:%d/%d", watch.elapsedUs(), limit);
    failSnapshot();
  } else if (mSnapCtx.state == MIRVOPLAYER_STATE_PREPARING) {
    watch.again();
  } else {
    logInfo("[ZSCREENSHOT-MV]:onSnapshotPrepareTimeoutCheckEvent state %d, exit", mSnapCtx.state);
  }
}

void MirvoPlayer::onSnapshotHttpErrorAction(int id) {
  logTagged("[ZSCREENSHOT-MV]:onSnapshotHttpErrorAction enter id=%d", id);
  post(MEDIA_INFO_SNAPSHOT_ERROR);
  stopSnapshotVideo(mSnapCtx.fmt, kSnapshotAbort);
}

int MirvoPlayer::stopSnapshotVideo(int format, int endType, int64_t startTime, int64_t endTime,
                                   const SnapshotArea& crop) {
  logTagged("[ZSCREENSHOT-MV]:stopSnapshotVideo enter, id(%d), endType(%d)", mSnapshotId, endType);
  const SnapshotContext& job = mSnapCtx;
  if (mSnapshotId < 0) {
    logInfo("[ZSCREENSHOT-MV]:stopSnapshotVideo invalid snapshot player!");
    return -1;
  }
  if (job.state <= MIRVOPLAYER_STATE_PREPARING) {
    logInfo("[ZSCREENSHOT-MV]:snapshot player is not prepared, try later, mState(%d)!", job.state);
    return 1;
  }
  const int mode = chooseSnapshotMode(startTime);
  mCorvaPlayer->pause(mSnapshotId);
  sendShotEnd(format, endType, startTime, endTime, crop, mode);
  if (endType == kSnapshotFinish) {
    finishClip(mode, startTime);
  } else if (endType == kSnapshotTakePicture) {
    takePictureAgain();
  } else {
    if (endType != kSnapshotAbort) logInfo("[ZSCREENSHOT-MV]:Invalid endType(%d)", endType);
    setAccurateSeek(job.accurateSeek);
    releaseSnapshotPlayer();
  }
  return 0;
}

void MirvoPlayer::sendShotEnd(int format, int endType, int64_t startTime, int64_t endTime,
                              const SnapshotArea& crop, int mode) {
  const SnapshotArea& logo = mSnapCtx.logo;
  setParameter(
      kKeyShotEnd,
      makeParam(mSnapCtx.logoPath, format, endType, startTime, endTime, crop.left, crop.top,
                crop.width, crop.height, logo.width, logo.height, logo.left, logo.top, mode),
      mSnapshotId);
}

void MirvoPlayer::finishClip(int mode, int64_t startTime) {
  if (mode == kSnapshotClip) {
    mSnapCtx.lastShotImageTime = positionOf(mSnapshotId).value_or(0);
    seekSnapshotPlayer(startTime);
  } else if (mSnapCtx.mode == kSnapshotShownFrames && !mSnapCtx.imageShotFinished) {
    mCorvaPlayer->start(mSnapshotId);
  }
  logInfo("[ZSCREENSHOT-MV]:VideoSnapShot_End_Sure startTime(%" PRId64
          "), lastShotImageTime(%" PRId64 "), mode(%d)",
          startTime, mSnapCtx.lastShotImageTime, mode);
}

void MirvoPlayer::takePictureAgain() {
  if (mSnapCtx.imageShotFinished)
    return logInfo("[ZSCREENSHOT-MV]:Image shot has finished, do not need to shot again.");
  setParameter(kKeyShotAgain, {}, mSnapshotId);
  seekSnapshotPlayer(mSnapCtx.lastShotImageTime);
  logInfo("[ZSCREENSHOT-MV]:Image shot has not finished yet, so seek to lastShotImageTime(%" PRId64
          ")",
          mSnapCtx.lastShotImageTime);
}

void MirvoPlayer::seekSnapshotPlayer(int64_t target) {
  on(mSnapshotId, kOnSeekComplete,
     [this, id = mSnapshotId](Para&) { onSnapshotSeekCompleteAction(id); });
  if (activate(mSnapshotId, __func__)) mCorvaPlayer->seekTo(Saturated(target));
  activateShown();
}

void MirvoPlayer::onSnapshotSeekCompleteAction(int id) {
  logTagged("[ZSCREENSHOT-MV]:onSnapshotSeekCompleteAction enter, id(%d)", id);
  mCorvaPlayer->start(id);
}

int MirvoPlayer::chooseSnapshotMode(int64_t startTime) {
  int mode = mSnapCtx.mode;
  if (mode != kSnapshotClip && !(mode == kSnapshotShownFrames && mSnapCtx.imageShotFinished)) {
    const int64_t position = positionOf(mSnapshotId).value_or(0);
    mode = startTime <= position + kShownFramesReachMs ? kSnapshotShownFrames : kSnapshotClip;
    if (mode == kSnapshotShownFrames) {
      logInfo("[ZSCREENSHOT-MV]:we can use sdcard mode. pos(%" PRId64 "), startTime(%" PRId64 ")",
              position, startTime);
    }
  }
  logInfo("[ZSCREENSHOT-MV]:final mode(%d), mSnapCtx.mode(%d)", mode, mSnapCtx.mode);
  return mode;
}

bool MirvoPlayer::processSnapshotResult(const Para& para) {
  switch (para.ext2) {
    case ERRCODE_SNAPSHOT_MUX_MP4_END:
      logInfo("[ZSCREENSHOT-MV]:ERRCODE_SNAPSHOT_MUX_MP4_END msg recieved, mSnapshotId(%d)",
              mSnapshotId);
      post(MEDIA_INFO_SNAPSHOT_CLIP_END);
      setAccurateSeek(mSnapCtx.accurateSeek);
      pauseSnapshotPlayer();
      return true;
    case kInfoSnapshotError:
      post(MEDIA_INFO_SNAPSHOT_ERROR, para.ext3);
      stopSnapshotVideo(mSnapCtx.fmt, kSnapshotAbort);
      return true;
    case kInfoSnapshotProgress:
      post(MEDIA_INFO_SNAPSHOT_PROGRESS, para.ext3);
      return true;
    case ERRCODE_SNAPSHOT_IMAGE_END:
      post(MEDIA_INFO_SNAPSHOT_IMAGE_END);
      mSnapCtx.imageShotFinished = true;
      logInfo("[ZSCREENSHOT-MV]:recive ERRCODE_SNAPSHOT_IMAGE_END");
      pauseSnapshotPlayer();
      return true;
    case ERRCODE_SNAPSHOT_IMAGE_NAME_UPLOAD:
      logInfo("[ZSCREENSHOT-MV]:recive ERRCODE_SNAPSHOT_IMAGE_NAME_UPLOAD, image(%s)",
              para.str.c_str());
      post(MEDIA_INFO_SNAPSHOT_IMAGE_NAME, -1, -1, para.str);
      if (mSnapCtx.mode == kSnapshotPicture) releaseSnapshotPlayer();
      return true;
    default:
      return false;
  }
}

void MirvoPlayer::pauseSnapshotPlayer() {
  logInfo("[ZSCREENSHOT-MV]:pauseSnapshotPlayer enter, mSnapshotId(%d)", mSnapshotId);
  if (mSnapshotId >= 0) mCorvaPlayer->pause(mSnapshotId);
}

void MirvoPlayer::releaseSnapshotPlayer() {
  logInfo("[ZSCREENSHOT-MV]:releaseSnapshotPlayer enter, mSnapshotId(%d)", mSnapshotId);
  destroyPlayer(std::exchange(mSnapshotId, -1));
  mSnapshotPrepareTimeoutCheckEvent.cancel();
}

void MirvoPlayer::setAccurateSeek(int value) {
  setParameter(KEY_PARAMETER_ACCURATE_SEEK, makeParam(value));
  logInfo("[ZSCREENSHOT-MV]:KEY_PARAMETER_ACCURATE_SEEK set to id(%d), accurateSeek(%d)", mMovieId,
          value);
}

}  // namespace MirvoPlayerNS
