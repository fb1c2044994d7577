#pragma once

#include <atomic>
#include <optional>

#include "media/component/monitor/play_quality.h"
#include "media/rezav/base/active_object.h"
#include "media/rezav/config/manager_interfaces.h"

// The quality monitor of one engine. Once a second it reads the counters of decoders and outputs,
// and it reports periods that a viewer would notice, as MSG_PLAYER_MONITOR on its own thread. Any
// other thread may call.
class CManagerDaduzarur : public CActiveObject, public IManagerSetup {
 public:
  static constexpr ManagerKind kManager = MANAGER_QUALITY_MONITOR;

  static Owned<CManagerDaduzarur> Create(ZudGeneralConfig* owner);
  explicit CManagerDaduzarur(ZudGeneralConfig* owner)
      : CActiveObject("CManagerDaduzarur"), mpOwner(owner) {}

  int32_t Construct();
  void Delete() override;
  void Dump() override;
  const char* GetObjectName() const override { return "Manager Daduzarur"; }
  int32_t SetupContext(const sp<AMessage>& config) override;

  // The first of these two takes the player's settings.
  int32_t SetAudioCodecInfo(const AudioTrackInfo* audio);
  int32_t SetVideoCodecInfo(const VideoTrackInfo* video);

  // These four wait for the monitor's thread. Once stopped it holds no module and stays idle.
  int32_t Start() { return Command("Start", CMD_MONITOR_START); }
  int32_t Pause() { return Command("Pause", CMD_MONITOR_PAUSE); }
  int32_t Resume() { return Command("Resume", CMD_MONITOR_RESUME); }
  int32_t Stop() { return Command("Stop", CMD_MONITOR_STOP); }
  // Nothing is checked before it.
  int32_t FirstFrame();

  // Adds the totals of all that was played.
  int32_t GetMonitorInfo(AMessage* info);
  virtual int32_t PostAppMsg(SMsg& msg);

  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;

 private:
  struct Watched;

  int32_t Command(const char* name, CommandCode code);
  void onStart();
  void onPause();
  void onResume();
  void onStop();

  void LoadSettings();  // with mLock held
  MonitorSettings Settings();
  void WaitOrCheck();
  void CheckPass(int64_t now);
  // Modules and outputs are replaced while a film plays, so they are held for one reading only.
  std::optional<PlayReadings> Read();
  int32_t getPlayerModuls(Watched& watched);
  void StartImageDetection(IVideoOutputHAL& output);

  ZudGeneralConfig* const mpOwner;
  std::atomic<bool> mbFirstFrame{false};
  // The monitor's thread only.
  int64_t mLastCheckTime = 0;
  bool mbDetectionSettled = false;

  CMutex mLock;  // guards the rest; never held while a module or the application is called
  bool mbSettingsLoaded = false;
  PlayQuality mQuality;
};
