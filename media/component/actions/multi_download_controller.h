#pragma once

#include <string>

#include "media/component/actions/action_controller_base.h"

// Chooses how the cache downloads by the average buffer of each window of some seconds: several
// tasks when it is deep, several connections when it is middling, one of each when it is low.
class CPlaybackMultiDownloadController : public CActionControllerBase {
 public:
  enum SwitchType : int32_t {
    SWITCH_RESULT = 0,  // how the window after a switch went
    SWITCH_FORCED_MULTI_TASK = 1,
    SWITCH_TO_ONE_TASK = 5,
    SWITCH_TO_MULTI_TASK = 6,
    SWITCH_TO_MULTI_CONN = 7,
  };
  struct Figures {
    int32_t bufferWater = 0;  // milliseconds
    int32_t speed = 0;        // bytes per second
  };
  struct Statistic {
    SwitchType type;
    Figures average;
    Figures reference;
    int64_t switchTime = 0;  // of the wall clock
  };

  explicit CPlaybackMultiDownloadController(ActionServices services);
  ~CPlaybackMultiDownloadController() override;

  void Attach(ActionContext* context, ZudGeneralConfig* config, const AMessage& options) override;
  void Detach(ActionContext* context) override;
  void UpdateEveryFrame(ActionContext* context, const PlayInfo& info) override;
  int32_t UpdateEvery500Ms(ActionContext* context, const PlayInfo& info) override;
  void NotifyFirstFrame(ActionContext* context) override;
  const char* GetName() const override { return "action_controller_multi_download"; }

  void AddDownloadBytes(ActionContext* context, int32_t value, int32_t bytes, int32_t milliseconds);
  // How many connections a request of `length` bytes may use.
  void GetMultiDownloadInfo(ActionContext* context, const std::string& host, int32_t length,
                            int32_t* connections);

  // These two call the application on the caller's thread. The part must not be locked.
  void NotifyMultiStatistic(MultiDownloadPart* part, const Statistic& statistic) const;
  virtual void PostAppMsg(MultiDownloadPart* part, SMsg& msg) const;

 private:
  // What a window has decided, to be carried out without the lock.
  struct Outcome {
    std::optional<int32_t> taskNumber;
    std::vector<Statistic> reports;
  };

  MultiDownloadPart* PartFor(ActionContext* context, const char* complaint) const;
  Outcome Sample(MultiDownloadPart& part, const PlayInfo& info) const;
  // These two are called with the part locked.
  static void ForceMultiTask(MultiDownloadPart& part, Figures average, Outcome& outcome);
  void FollowBuffer(MultiDownloadPart& part, Figures average, float bitrate,
                    Outcome& outcome) const;
};
