#pragma once

#include "media/component/actions/action_controller_base.h"

// Decides how much has to be buffered before playback goes on, and counts the stalls.
class CPlaybackLoadingController : public CActionControllerBase {
 public:
  explicit CPlaybackLoadingController(ActionServices services);
  ~CPlaybackLoadingController() override;

  void Attach(ActionContext* context, ZudGeneralConfig* config, const AMessage& options) override;
  void Detach(ActionContext* context) override { LoadingEnd(context); }
  void ReleaseContext(ActionContext* context) override;
  // PROPERTY_LOADING_COUNT_BY_INTERVAL is answered by the result, the others in `items`.
  int32_t GetProperty(int32_t key, ActionContext* context, AMessage& items) override;
  const char* GetName() const override { return "action_controller_loading"; }
  int32_t GetVVLoadingCountByFlag(int32_t id) override;
  int32_t GetVVLoadingCountByDuration(int32_t id, int32_t durationMs) override;

  // The milliseconds to buffer from now on; -1 for no change.
  int32_t LoadingStart(ActionContext* context, int32_t kind);
  // The same, polled while the loading lasts.
  int32_t GetLoadingEndTimeMs(ActionContext* context);
  void LoadingEnd(ActionContext* context);

 private:
  void LogSettings(const LoadingControlConfig& settings, const LoadingPart& part) const;

  // The rest is called with the part locked.
  int32_t StallTarget(const ActionContext& context, LoadingPart& part) const;
  int32_t DoFirstTimeLoading(LoadingPart& part, int64_t firstFrameTime) const;
  int32_t DoMuiltTimesLoading(LoadingPart& part, int32_t stalls) const;
  int32_t CountLongStalls(const LoadingPart& part, int32_t duration) const;
  int32_t CountRecentStalls(const LoadingPart& part, int32_t interval) const;
};
