#pragma once

#include <string>

#include "media/rezav/base/config_manager.h"
#include "media/rezav/base/msg_sys.h"
#include "media/rezav/base/records.h"

class ZudGeneralConfig;

// What the viewer wants in place of the subtitles' own style. Empty and 0 keep that.
struct SubtitleStyle {
  std::string fontName{};
  uint32_t fontSize = 0;
  uint32_t textColor = 0;  // RRGGBBAA, where AA is the transparency
  uint32_t bgColor = 0;
};

// Runs the subtitle pipelines beside an engine's graph. The engine owns it, and deletes it after
// the pipelines were removed and before its message system and configuration.
class IManagerSubtitle : public virtual IObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_SUBTITLE;

  // On the engine's thread. Times are ticks.
  virtual int32_t AddSubtitleSource(const char* path, int32_t id) = 0;
  virtual int32_t DriveSubtitlePipeline() = 0;
  virtual int32_t StartSubtitlePipeline() = 0;
  // -1 unless the first sync was forced.
  virtual int32_t BeginSubtitlePlayback(int64_t firstPts) = 0;
  virtual int32_t PauseSubtitlePipeline() = 0;
  virtual int32_t ResumeSubtitlePipeline() = 0;
  virtual int32_t FlushSubtitlePipeline() = 0;
  virtual int32_t RefreshSubtitlePipeline() = 0;
  virtual int32_t SeekSubtitlePipeline(int64_t target) = 0;
  virtual int32_t OffsetSubtitleShifting(int64_t offset) = 0;
  // The engine's command holds "track", "extra" and "paused".
  virtual int32_t SelectSubtitleTrack(const SCmd& cmd) = 0;
  virtual int32_t RemoveSelectedSubtitleTrack(const SCmd& cmd) = 0;
  virtual int32_t GetUnitCount() const = 0;
  // In a forced stop on another thread, after the engine's was unwound from any of the above.
  virtual int32_t RemoveSubtitlePipeline() = 0;

  // On any thread, also during the above.
  virtual int32_t SwitchSubtitle(int32_t on) = 0;
  // The style may be null, and is valid only during the call.
  virtual int32_t SetSubtitleStyle(int32_t reset, const SubtitleStyle* style) = 0;
  virtual int32_t LoadSubtitleUrl(int32_t id, const char* url) = 0;
};

// Null on failure. The engine answers for CMsgSys, so that filters can be made with it.
using SubtitleManagerMaker = Owned<IManagerSubtitle> (*)(IMsgSink* engine,
                                                         ZudGeneralConfig* config);

// Process-wide, for the engines that are made from now on. Without one they show no subtitles.
void RegisterSubtitleManager(SubtitleManagerMaker maker);
SubtitleManagerMaker RegisteredSubtitleManager();
