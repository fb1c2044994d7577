#pragma once

#include <QObject>
#include <QRect>
#include <QVariant>

#include <cstdint>
#include <memory>

#include "media/player_types/film_tracks.h"
#include "player/playerengine/base/configuration.h"
#include "player/playerengine/base/engine_codes.h"
#include "player/playerengine/base/player_delegate.h"

class MXEngineController;
class MXEnginePlayerInternal;
class QWidget;

struct MXEngineScreenMode {
  QRect frame = {};
};

// Turns a video id or a file into a film on screen. Main thread only. Times are seconds unless
// named otherwise.
//
// Every play ends exactly once, by a change to kStateInitial. Only `stop`, `deinit` and a play call
// over a running play report an end before they return. The keys of a change of the player state:
//   to kStateVideoInfoReady    "isReplay"
//   to kStateQualitySwitching  "switchType", and "quality" with "lastQuality", or "language"
//   from there                 the same, and "succeed"
//   to kStateInitial           "ErrorCode"; "StatisticsInfo" with "play_codes" and "end_play_time"
//                              (milliseconds); of a failure "ErrorInfo" (a list); of a refusal
//                              "UPSError" with "ErrorCode". With "errorHandleType" and "isReplay"
//                              the engine starts again by itself.
class MXEnginePlayer : public QObject {
 public:
  explicit MXEnginePlayer(const MXEngineConfigurationItem& item);
  // Calls `deinit`, unheard by the delegate.
  ~MXEnginePlayer() override;

  virtual void setPlayerDelegate(kit::Weak<MXEnginePlayerDelegate> delegate);

  // The keys: "sequence" (the id is a show's), "langcode", "password", "playerSource", and "from"
  // in milliseconds.
  virtual void playWithMirvoVid(const QString& vid, const QString& quality, uint64_t decodeScheme,
                                const QVariantMap& extraInfo);
  // The item has the shape of an answer's data object. The keys: "from", "playerSource", and
  // "soundTrack" for another than the file's default.
  virtual void playWithPlayItem(const QVariantMap& item, const QString& quality,
                                uint64_t decodeScheme, bool isLocalPlay,
                                const QVariantMap& extraInfo);
  // Gets such a play ready, which any engine may begin later. This engine's film has the line
  // first.
  virtual void prepareMirvoVid(const QString& vid, const QString& quality,
                               const QVariantMap& extraInfo);
  virtual void stop();
  // Stops for good: afterwards commands do nothing, and getters keep their values.
  virtual void deinit();

  // These count only once there is a picture.
  virtual void pause();
  virtual void play();
  virtual void seekToTime(double seconds);
  // Only while an online feature plays, and for a target that the answer knows.
  virtual void setQuality(const QString& name);
  virtual void setLangcode(const QString& code);

  // These count in any state, and for later plays too. A new engine is silent.
  virtual void setVolume(float volume);
  virtual void setPlaybackSpeed(double speed);
  virtual void switchSubtitle(bool on);
  virtual void setSubtitleUrl(const QString& pathOrUrl);
  virtual void setSubtitleOffset(double milliseconds);
  // These two take the number of a track inside the file that plays, and count for that play only:
  // the first once there is a picture, the other from the answer on.
  virtual void setFilmSubtitles(int track);
  virtual void setFilmSound(int track);
  // Of the picture, from its lower edge, by what lies over it: subtitles stand above.
  virtual void setCoveredHeight(int height);
  virtual void switchScreenModeTo(const MXEngineScreenMode& mode, bool animated);
  virtual void enableWaterMark(bool on);

  virtual QString state() const;
  virtual QString playBackState() const;
  virtual bool isPausing() const;
  virtual bool isLocalPlay() const;
  // Give it a parent. It goes with that parent, and is null then, or with the engine.
  virtual QWidget* view() const;
  // As asked for; from the answer on, as chosen; during a switch, its target.
  virtual QString vid() const;
  virtual QString quality() const;
  virtual QString langcode() const;
  // The answer's data object, also of a refusal and after the end. Empty before, and for a file.
  virtual QVariantMap upsInfo() const;
  // Once the picture is there.
  virtual std::vector<FilmTrack> filmTracks() const;
  virtual double duration() const;
  virtual QSizeF getVideoSize() const;
  // In KB/s.
  virtual int64_t networkSpeed() const;
  // 0 until the end.
  virtual int errorCode() const;
  virtual QString sessionid() const;

  // Where further modules are installed.
  MXEngineController* controller() const { return mController.get(); }

 protected:
  // Makes nothing: for a scripted engine, which overrides every operation that is called on it.
  MXEnginePlayer();

 private:
  std::unique_ptr<MXEngineController> mController;
  std::unique_ptr<MXEnginePlayerInternal> mPlayer;
};
