/*
 * Keeps the one manager of the process and, in it, a context for each player id, and passes calls
 * on to the controllers that do the work. Attach builds a context, lets the controllers fill it
 * and then puts it in mContexts; later calls look it up there and hold a reference while a
 * controller uses it. Detach only marks the context, which stays in the map until another Attach
 * with the same id replaces it or the manager goes.
 */
#include "media/component/actions/manager_actions.h"

#include "media/libnetcache/tools/mv_clock.h"
#include "media/rezav/utils/u_log.h"

namespace {

constexpr const char* kTag = "manager_actions";

// The cache control stands outside the manager, so it outlives DeleteInstance and is handed to the
// next manager too.
struct Process {
  NetCacheControl cache;
  std::mutex lock;  // guards the manager
  std::unique_ptr<CManagerActions> manager;
};

// Never destroyed: loaders may still run while the program exits.
Process& TheProcess() {
  static auto* const process = new Process;
  return *process;
}

}  // namespace

// The lock is held while the manager is built, so callers that come together get the same one. The
// pointer is borrowed and ends with DeleteInstance.
CManagerActions* CManagerActions::CreateInstance() {
  ULogPrint(ULOG_INFO, kTag, "[CManagerActions]:CreateInstance enter! \n");
  Process& process = TheProcess();
  const std::scoped_lock lock(process.lock);
  if (!process.manager) {
    const auto now = [] { return mv_steady_us() / kUsPerMs; };
    process.manager = std::make_unique<CManagerActions>(now, &process.cache);
  }
  return process.manager.get();
}

void CManagerActions::DeleteInstance() {
  ULogPrint(ULOG_INFO, kTag, "[CManagerActions]:DeleteInstance enter! \n");
  const std::scoped_lock lock(TheProcess().lock);
  TheProcess().manager.reset();
}

// Through the bound GetPropertyLocal one controller can ask for values that another one holds.
// mServices is declared before the controllers because each is built from it.
CManagerActions::CManagerActions(std::function<int64_t()> now, NetCacheControl* cache)
    : mServices{std::move(now), cache, std::bind_front(&CManagerActions::GetPropertyLocal, this)} {
  ULogPrint(ULOG_INFO, kTag, "Construct enter! \n");
}

CManagerActions::~CManagerActions() { ULogPrint(ULOG_INFO, kTag, "release enter! \n"); }

std::array<CActionControllerBase*, 5> CManagerActions::Controllers() {
  return {&mLoadingCtr, &mSwitchIpCtr, &mNetInfoCtr, &mIpTableCtr, &mMultiDownloadCtr};
}

// The deleter runs on the thread that drops the last reference. It calls this manager's
// controllers, so no context may be held longer than the manager lives; mContexts is declared
// after the controllers and is therefore destroyed before them.
sp<ActionContext> CManagerActions::MakeContext(int32_t id) {
  const auto release = [controllers = Controllers()](ActionContext* context) {
    for (CActionControllerBase* controller : controllers) controller->ReleaseContext(context);
    delete context;
  };
  return {new ActionContext(id), release};
}

sp<ActionContext> CManagerActions::Find(int32_t id) const {
  {
    const std::scoped_lock lock(mLock);
    if (const auto found = mContexts.find(id); found != mContexts.end()) return found->second;
  }
  ULogPrintForward(ULOG_ERROR, kTag, "no context for id(%d)", id);
  return nullptr;
}

sp<ActionContext> CManagerActions::FindAttached(int32_t id, const char* operation) const {
  sp<ActionContext> context = Find(id);
  if (context && context->state == CONTEXT_ATTACHED) return context;
  ULogPrintForward(ULOG_ERROR, kTag, "%s invalid state!", operation);
  return nullptr;
}

// mAttaching makes attaching and detaching take turns. mLock is taken just for the swap, so other
// calls can go on while the controllers set up the new context.
int32_t CManagerActions::Attach(int32_t id, ZudGeneralConfig* config, const AMessage& options) {
  const std::scoped_lock attaching(mAttaching);
  ++mSourceCounts[id];
  sp<ActionContext> context = MakeContext(id);
  for (CActionControllerBase* controller : Controllers())
    controller->Attach(context.get(), config, options);
  {
    const std::scoped_lock lock(mLock);
    // Published only now, when the controllers have filled it. `context` then holds the one that
    // was replaced, or null, and lets go of it after mLock is released, so its deleter doesn't run
    // under that lock.
    mContexts[id].swap(context);
  }
  if (context) {
    ULogPrint(ULOG_INFO, kTag, "already exsist context(%p) for id(%d)",
              static_cast<void*>(context.get()), id);
  }
  ULogPrint(ULOG_INFO, kTag, "Attached a new instance id(%d)", id);
  return 0;
}

void CManagerActions::Detach(int32_t id) {
  const std::scoped_lock attaching(mAttaching);
  const auto context = FindAttached(id, "Detach");
  // Without an attached context the count is left alone. After two calls of Attach, the first
  // Detach takes it from 2 to 1 and returns; the second reaches 0 and goes on.
  if (!context || --mSourceCounts[id] > 0) return;
  mSourceCounts.erase(id);
  for (CActionControllerBase* controller : Controllers()) controller->Detach(context.get());
  context->state = CONTEXT_DETACHED;
}

void CManagerActions::NotifyFirstFrame(int32_t id) {
  const auto context = FindAttached(id, "NotifyFirstFrame");
  if (!context) return;
  // The loading controller measures the quiet time before the first stall from here. A seek
  // doesn't set it again.
  context->mFirstFrameTime = mServices.now();
  ULogPrint(ULOG_INFO, kTag, "NotifyFirstFrame enter for id(%d), mFirstFrameTime(%ld)!", id,
            context->mFirstFrameTime.load());
  mSwitchIpCtr.NotifyFirstFrame(context.get());
}

void CManagerActions::NotifyFirstFrameAfterSeek(int32_t id) {
  if (const auto context = FindAttached(id, "NotifyFirstFrameAfterSeek"))
    mSwitchIpCtr.NotifyFirstFrameAfterSeek(context.get());
}

void CManagerActions::UpdateEveryFrame(int32_t id, const PlayInfo& info) {
  if (const auto context = FindAttached(id, "UpdateEveryFrame"))
    mSwitchIpCtr.UpdateEveryFrame(context.get(), info);
}

int32_t CManagerActions::UpdateEvery500Ms(int32_t id, const PlayInfo& info) {
  const auto context = FindAttached(id, "UpdateEvery500Ms");
  if (!context) return 0;
  mSwitchIpCtr.UpdateEvery500Ms(context.get(), info);
  const int32_t actions = mNetInfoCtr.UpdateEvery500Ms(context.get(), info);
  return actions | mMultiDownloadCtr.UpdateEvery500Ms(context.get(), info);
}

int32_t CManagerActions::LoadingStart(int32_t id, int32_t kind) {
  const auto context = FindAttached(id, "LoadingStart");
  return context ? mLoadingCtr.LoadingStart(context.get(), kind) : -1;
}

void CManagerActions::LoadingEnd(int32_t id) {
  if (const auto context = FindAttached(id, "LoadingEnd")) mLoadingCtr.LoadingEnd(context.get());
}

int32_t CManagerActions::GetLoadingEndTimeMs(int32_t id) {
  const auto context = FindAttached(id, "GetLoadingEndTimeMs");
  return context ? mLoadingCtr.GetLoadingEndTimeMs(context.get()) : -1;
}

// Find doesn't look at the state, so a detached player is found too; an unknown id gives the
// controller a null context. The temporary reference keeps the context alive until the call
// returns.
std::string CManagerActions::GetNetInfo(int32_t id) {
  return mNetInfoCtr.GetNetInfo(Find(id).get());
}

void CManagerActions::UpdateIpStrategy(int32_t id, const actions::IpInfoUpdate& report) {
  mIpTableCtr.UpdateIpStrategy(Find(id).get(), id, report);
}

int32_t CManagerActions::GetIpList(int32_t id, const std::string& host, int32_t count,
                                   int32_t timeoutFactor, std::vector<std::string>* ips,
                                   int32_t* timeout) {
  mIpTableCtr.GetIpList(Find(id).get(), id, host, count, timeoutFactor, ips, timeout);
  return 0;
}

std::string CManagerActions::GetIpStrategyList(int32_t id, const std::string& url,
                                               const std::string& host, std::string* proxyIps,
                                               bool isProxyUrl) {
  return mIpTableCtr.GetIpStrategyList(id, url, host, proxyIps, isProxyUrl);
}

void CManagerActions::AddMultiDownloadBytes(int32_t id, int32_t value, int32_t bytes,
                                            int32_t milliseconds) {
  mMultiDownloadCtr.AddDownloadBytes(Find(id).get(), value, bytes, milliseconds);
}

void CManagerActions::GetMultiDownloadInfo(int32_t id, const std::string& host, int32_t length,
                                           int32_t* connections) {
  mMultiDownloadCtr.GetMultiDownloadInfo(Find(id).get(), host, length, connections);
}

// PROPERTY_LOADING_COUNT_BY_INTERVAL is not answered here and gives -1; its sum over the players
// has a key of its own, for which `id` is ignored.
int32_t CManagerActions::GetPropertyLocal(int32_t key, int32_t id, AMessage& items) {
  switch (key) {
    case PROPERTY_LOADING_COUNT_BY_FLAG:
    case PROPERTY_LOADING_COUNT_BY_DURATION:
      return mLoadingCtr.GetProperty(key, Find(id).get(), items);
    case PROPERTY_DEVICE_LOADING_COUNT_BY_INTERVAL:
      return GetDeviceLoadingCountByInterval(items);
    case PROPERTY_IP_LIST_RETRIES_CHANGED:
      return mIpTableCtr.GetProperty(key, Find(id).get(), items);
    default:
      ULogPrintForward(ULOG_ERROR, kTag, "GetPropertyLocal invalid key(%d)", key);
      return -1;
  }
}

int32_t CManagerActions::GetDeviceLoadingCountByInterval(AMessage& items) {
  std::unique_lock lock(mLock);
  // Working on a copy leaves mLock free while the players' own locks are taken, and its references
  // keep the contexts alive. Detached players are still in the map and count as well.
  const auto contexts = mContexts;
  lock.unlock();
  int32_t sum = 0;
  for (const auto& [id, context] : contexts) {
    // A -1 from a context without a loading part must not lower the sum: 2, -1 and 1 give 3.
    sum += std::max(
        0, mLoadingCtr.GetProperty(PROPERTY_LOADING_COUNT_BY_INTERVAL, context.get(), items));
  }
  items.setInt32(action_item::kDeviceCountByInterval, sum);
  return 0;
}
