#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "media/component/actions/action_context.h"
#include "media/component/actions/net_cache_control.h"

// What controllers ask of each other through the manager.
enum ActionProperty : int32_t {
  PROPERTY_LOADING_COUNT_BY_FLAG = 1,
  PROPERTY_LOADING_COUNT_BY_DURATION = 2,
  PROPERTY_LOADING_COUNT_BY_INTERVAL = 3,
  PROPERTY_DEVICE_LOADING_COUNT_BY_INTERVAL = 4,
  PROPERTY_IP_LIST_RETRIES_CHANGED = 101,
};

// The items in which those questions and their answers travel.
namespace action_item {
constexpr const char* kCountByFlag = "flag_get_vv_Loading_count_by_flag";
constexpr const char* kDuration = "flag_get_vv_Loading_count_duration";
constexpr const char* kCountByDuration = "flag_get_vv_Loading_count_by_duration";
constexpr const char* kInterval = "flag_get_vv_Loading_count_interval";
constexpr const char* kDeviceCountByInterval = "flag_get_device_Loading_count_by_interval";
constexpr const char* kRetriesChanged = "flag_get_tcp_info_iplist_retries_changed";
}  // namespace action_item

// Bits that UpdateEvery500Ms answers.
enum NetInfoAction : int32_t { ACTION_ENABLE_SPEED_LIMIT = 1, ACTION_DISABLE_SPEED_LIMIT = 2 };

// The world around the controllers.
struct ActionServices {
  // Milliseconds of a steady clock, above 0.
  std::function<int64_t()> now;
  NetCacheControl* cache;
  // 0 when it has answered.
  std::function<int32_t(int32_t key, int32_t id, AMessage& items)> property{};
};

// A policy that watches players and steers them. One controller serves all players, on any thread.
// The context may be null: that of a player who was never attached.
class CActionControllerBase {
 public:
  explicit CActionControllerBase(ActionServices services) : mServices(std::move(services)) {}
  virtual ~CActionControllerBase() = default;

  // `options` are those of the player's source.
  virtual void Attach(ActionContext* context, ZudGeneralConfig* config,
                      const AMessage& options) = 0;
  virtual void Detach(ActionContext*) {}
  // Nobody else uses the context any more.
  virtual void ReleaseContext(ActionContext*) {}
  virtual void UpdateEveryFrame(ActionContext*, const PlayInfo&) {}
  virtual int32_t UpdateEvery500Ms(ActionContext*, const PlayInfo&) { return 0; }
  virtual void NotifyFirstFrame(ActionContext*) {}
  virtual int32_t GetProperty(int32_t /*key*/, ActionContext*, AMessage& /*items*/) { return 0; }
  virtual const char* GetName() const { return "action_controller_base"; }

  // These ask the other controllers, and answer 0 when none knows. Hold no lock.
  virtual int32_t GetVVLoadingCountByFlag(int32_t id);
  virtual int32_t GetVVLoadingCountByDuration(int32_t id, int32_t durationMs);
  virtual int32_t GetDeviceLoadingCountByInterval(int32_t intervalMs);
  virtual int32_t GetIpListRetriesChanged(int32_t id);

 protected:
  int64_t Now() const { return mServices.now(); }
  NetCacheControl& Cache() const { return *mServices.cache; }

  // Returns `ok`, and logs the complaint without it.
  bool Expect(bool ok, const char* complaint) const;
  // Null without a context; a context without the part is complained about.
  template <class Part>
  Part* PartOf(ActionContext* context, std::unique_ptr<Part> ActionContext::*part,
               const char* complaint) const {
    if (!context) return nullptr;
    Part* found = (context->*part).get();
    return Expect(found != nullptr, complaint) ? found : nullptr;
  }
  // Null after a complaint.
  IConfigEnvContext* EnvironmentOf(ZudGeneralConfig* config) const;

 private:
  int32_t Ask(ActionProperty key, int32_t id, AMessage items, const char* answerItem) const;

  const ActionServices mServices;
};

// The nearest 32-bit integer towards 0; 0 for what is no number.
inline int32_t SaturatedInt32(double value) {
  using Limits = std::numeric_limits<int32_t>;
  if (std::isnan(value)) return 0;
  return static_cast<int32_t>(std::clamp<double>(value, Limits::min(), Limits::max()));
}
