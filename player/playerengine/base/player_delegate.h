#pragma once

#include <QVariant>

#include <cstdint>

class MXEnginePlayer;
struct MXEngineScreenMode;

// What an engine tells its owner, on the main thread. A receiver may call any operation of the
// engine, `deinit` too, but deletes it only with deleteLater(). Times are seconds.
class MXEnginePlayerDelegate {
 public:
  virtual ~MXEnginePlayerDelegate() = default;

  // The names are those of engine_codes.h; engine_player.h lists the keys.
  virtual void enginePlayerPlayerStateSwitchTo(MXEnginePlayer*, const QString& /*to*/,
                                               const QString& /*from*/,
                                               const QVariantMap& /*userInfo*/) {}
  virtual void enginePlayerPlaybackStateSwitchTo(MXEnginePlayer*, const QString& /*to*/,
                                                 const QString& /*from*/,
                                                 const QVariantMap& /*userInfo*/) {}
  virtual void enginePlayerCurrentTime(MXEnginePlayer*, double /*time*/, double /*loadedTime*/) {}
  virtual void enginePlayerSwitchSubtitle(MXEnginePlayer*, bool /*on*/,
                                          const QVariantMap& /*extraInfo*/) {}
  // A stall has ended; "impairmentDuration" is its milliseconds.
  virtual void enginePlayerDidReportLoading(const QVariantMap& /*info*/) {}

  // The rest is never sent.
  virtual void enginePlayerInterrupted(MXEnginePlayer*) {}
  virtual void enginePlayerResume(MXEnginePlayer*) {}
  virtual void enginePlayerScreenModeSwitchTo(MXEnginePlayer*, const MXEngineScreenMode& /*to*/,
                                              const MXEngineScreenMode& /*from*/) {}
  virtual void enginePlayerDuration(MXEnginePlayer*, double) {}
  virtual void enginePlayerNetworkSpeed(MXEnginePlayer*, int64_t) {}
  virtual void enginePlayerPlayVideoForFree(MXEnginePlayer*, bool, const QVariantMap&) {}
  virtual void enginePlayerPlayAudioForFree(MXEnginePlayer*, bool, const QVariantMap&) {}
  virtual void enginePlayerStartPlayWithType(MXEnginePlayer*, int /*showType*/, int64_t /*index*/,
                                             const QVariantMap&) {}
  virtual void enginePlayerEndPlayWithType(MXEnginePlayer*, int /*showType*/, int64_t /*index*/,
                                           const QVariantMap&) {}
  virtual void enginePlayerRenderSnapshotVideoEnd(MXEnginePlayer*) {}
  virtual void enginePlayerRenderSnapshotVideoProgress(MXEnginePlayer*, int) {}
  virtual void enginePlayerRenderSnapshotVideoError(MXEnginePlayer*, int) {}
  virtual void enginePlayerRenderSnapshotImageEnd(MXEnginePlayer*) {}
  virtual void enginePlayerRenderSnapshotImageNameUpload(MXEnginePlayer*, const QString&) {}
  virtual void enginePlayerUpdateBufferStateInfo(MXEnginePlayer*, const QVariantMap&) {}
  virtual void enginePlayerUpdateLiveStreamSeiInfo(MXEnginePlayer*, const QString&) {}
  virtual void enginePlayerVideoLoopEnd(MXEnginePlayer*) {}
  virtual void enginePlayerInterstitialResult(MXEnginePlayer*, bool, const QVariantMap&) {}
  virtual void enginePlayerSwitchInteractiveVideoBranchCallback(MXEnginePlayer*, bool) {}
  virtual void enginePlayerAutoBitrateSwitchDone(MXEnginePlayer*, const QString&) {}
  virtual void enginePlayerSchemeWillChange(MXEnginePlayer*, uint64_t) {}
  virtual void enginePlayerSchemeDidChange(MXEnginePlayer*, uint64_t) {}
};

// Who is watching. It is asked on the main thread, anew each time.
class MXEngineMirvoPlatformDataSource {
 public:
  virtual ~MXEngineMirvoPlatformDataSource() = default;

  virtual QString userId() const { return {}; }
  virtual bool isVipUser() const { return false; }
};

class MXEnginePlayerAdDataSource : public MXEngineMirvoPlatformDataSource {};
