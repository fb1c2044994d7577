#pragma once

#include <array>
#include <map>

#include "media/component/actions/ip_table_controller.h"
#include "media/component/actions/loading_controller.h"
#include "media/component/actions/multi_download_controller.h"
#include "media/component/actions/net_info_controller.h"
#include "media/component/actions/switch_ip_controller.h"

// Owns the action controllers, and a context for each player by its id. Sourcers report to it and
// the cache's loaders ask it, on any thread. For a player that is not attached, calls do nothing
// and answer -1, 0 or an empty text.
class CManagerActions {
 public:
  // The one of the process, made on first use.
  static CManagerActions* CreateInstance();
  // Not while anybody still uses it.
  static void DeleteInstance();

  // `now` gives milliseconds above 0.
  CManagerActions(std::function<int64_t()> now, NetCacheControl* cache);
  virtual ~CManagerActions();

  // Each source of a player attaches it, and the player begins afresh then.
  virtual int32_t Attach(int32_t id, ZudGeneralConfig* config, const AMessage& options);
  // After a source's last update. A queued source attaches while the one before it still plays, so
  // the player is detached only with its last source. Its stalls still count for the score.
  virtual void Detach(int32_t id);
  virtual void UpdateEveryFrame(int32_t id, const PlayInfo& info);
  // NetInfoAction bits.
  virtual int32_t UpdateEvery500Ms(int32_t id, const PlayInfo& info);
  virtual const char* GetName() const { return "manager_actions"; }
  void NotifyFirstFrame(int32_t id);
  void NotifyFirstFrameAfterSeek(int32_t id);

  // The rest is described by the controller that does it.
  int32_t LoadingStart(int32_t id, int32_t kind);
  void LoadingEnd(int32_t id);
  int32_t GetLoadingEndTimeMs(int32_t id);

  int32_t GetNetInfoValue() const { return mNetInfoCtr.GetNetInfoValue(); }
  std::string GetNetInfo(int32_t id);

  void UpdateIpStrategy(int32_t id, const actions::IpInfoUpdate& report);
  int32_t GetIpList(int32_t id, const std::string& host, int32_t count, int32_t timeoutFactor,
                    std::vector<std::string>* ips, int32_t* timeout);
  void NotifyIpStrategy(int32_t id) { mIpTableCtr.NotifyIpStrategy(id); }
  bool QueryIpStrategy(int32_t id) const { return mIpTableCtr.QueryIpStrategy(id); }
  std::string GetIpStrategyList(int32_t id, const std::string& url, const std::string& host,
                                std::string* proxyIps, bool isProxyUrl);

  void AddMultiDownloadBytes(int32_t id, int32_t value, int32_t bytes, int32_t milliseconds);
  void GetMultiDownloadInfo(int32_t id, const std::string& host, int32_t length,
                            int32_t* connections);

  // Answers an ActionProperty in `items`; -1 when it can't.
  int32_t GetPropertyLocal(int32_t key, int32_t id, AMessage& items);
  // The recent stalls of all players.
  int32_t GetDeviceLoadingCountByInterval(AMessage& items);

 private:
  std::array<CActionControllerBase*, 5> Controllers();
  sp<ActionContext> MakeContext(int32_t id);
  // A context stays while it is held, even when another one takes its place.
  sp<ActionContext> Find(int32_t id) const;
  sp<ActionContext> FindAttached(int32_t id, const char* operation) const;

  const ActionServices mServices;
  CPlaybackLoadingController mLoadingCtr{mServices};
  CPlaybackSwitchIPController mSwitchIpCtr{mServices};
  CPlaybackNetInfoController mNetInfoCtr{mServices};
  CPlaybackIpTableController mIpTableCtr{mServices};
  CPlaybackMultiDownloadController mMultiDownloadCtr{mServices};

  std::mutex mAttaching;                     // held through Attach and Detach; taken before mLock
  std::map<int32_t, int32_t> mSourceCounts;  // of the attached players; guarded by mAttaching

  mutable std::mutex mLock;  // guards the rest
  std::map<int32_t, sp<ActionContext>> mContexts;
};
