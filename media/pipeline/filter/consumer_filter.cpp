/*
 * Puts a consumer behind each decoder that a filter pipe names, and takes note of what the
 * consumers report before it goes on to the engine. A request is kept by OnPipeCmd and carried out
 * by AcceptModule, whose result returns to the waiting decoder filter. A first sync sets a flag
 * and posts a delayed check, which posts itself again until all consumers have synced, a later
 * first sync has outdated it, or playback has to begin without the others.
 */
#include "media/pipeline/filter/consumer_filter.h"

#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"
#include "media/rezav/utils/component_utils.h"

namespace {
constexpr CGeneralFilter::Role kRole{"CGeneralConsumerFilter", "GenConsuFilter", KIND_CONSUMER,
                                     MEDIA_NONE};
constexpr int32_t kIdleCmd = 105;
constexpr int32_t kTestMsg = 14;
// A look comes 50 ms after the one before at the earliest, so the 30th at the latest finds 1500 ms
// gone and forces playback.
constexpr int64_t kFirstSyncPatienceMs = 1500;
constexpr int32_t kFirstSyncStepMs = 50;  // at least: delayed messages go out ten times a second
constexpr const char* kSinceItem = "first sync since";
}  // namespace

CGeneralConsumerFilter::CGeneralConsumerFilter(IMsgSink* engine, ZudGeneralConfig* config)
    : CGeneralFilter(kRole, engine, config) {}

int32_t CGeneralConsumerFilter::ProcessOwnCmd(SCmd& cmd) {
  if (cmd.code == kIdleCmd) return ME_OK;
  if (cmd.code != CMD_CLEAR_EOS) return CGeneralFilter::ProcessOwnCmd(cmd);
  mpManagerFilters->ClearFilterFlag(this, EFLAG_FILTER_EOS);
  return ME_OK;
}

// The reply goes out in both cases, since the decoder filter waits in SendAccept until it comes.
// The outcome is in that reply; ME_OK here only means that the command was dealt with.
int32_t CGeneralConsumerFilter::ProcessFilterCmd() {
  const bool known = ZudCheck(mFilterCmd.code == FILTER_CMD_ACCEPT_MODULE, "Should not be here.");
  if (!known) ZudLogPrint(LOG_ERROR, mTag, "Wrong Filter cmd:%s", "mFilterCmd.code");
  ReplyToSender(known ? AcceptModule() : kAcceptRefused);
  return ME_OK;
}

int32_t CGeneralConsumerFilter::AcceptModule() {
  const ModuleRequest request = RequestOfFilterCmd();
  if (!request.upstream) return kAcceptRefused;
  ZudLogPrint(LOG_INFO, mTag, "Create Consumer Module To Accept Module:%s\n",
              request.upstream->GetModuleName());
  const SModuleRegEntry* best = ChooseModule(RegisteredModules(KIND_CONSUMER), request);
  if (!best) {
    ZudLogPrint(LOG_ERROR, mTag, "No Find Consumer\n");
    return kAcceptRefused;
  }

  ZudLogPrint(LOG_INFO, mTag, "Find Consumer:%s\n", best->name);
  const sp<IModule> consumer = best->Create(request);
  if (!consumer) {
    ZudLogPrint(LOG_ERROR, mTag, "Create Module Failed. %s", best->name);
    return kAcceptRefused;
  }
  if (const int32_t error = mpManagerModules->AddModule(this, consumer)) return error;
  return mpManagerModules->ConnectModule(consumer.get(), request.upstream.get(), request.mediaType);
}

int32_t CGeneralConsumerFilter::MsgProc(SMsg& msg) {
  switch (msg.code) {
    case MSG_PLAYBACK_EOS:
      if (IsAheadOfSelectedTrack(msg.sender)) return ME_OK;
      mpManagerFilters->SetFilterFlag(this, EFLAG_FILTER_EOS);
      break;
    case MSG_BEGIN_PLAYBACK:
      OnFirstSync(msg);
      break;
    case MSG_CHECK_FIRST_SYNC:
      // CheckFirstSync has moved the message back into the queue by now, so there is nothing left
      // to pass on.
      if (!CheckFirstSync(msg)) return ME_OK;
      break;
    case MSG_CANDOSEEK:
      ZudLogPrint(LOG_INFO, mTag, "Filter set can do seek!");
      msg.param.setPointer<IObject>("msg post filter", this);
      break;
    case MSG_PLAYBACK_ERROR:
      ZudLogPrint(LOG_INFO, mTag, "Filter receive MSG_PLAYBACK_ERROR.");
      break;
    case kTestMsg:
      ZudLogPrint(LOG_INFO, mTag, "Receive msg_test, test time post, curr time:%ld", GetTimeMs());
      break;
  }
  return CMsgActiveFilter::MsgProc(msg);
}

// A track that was switched away from keeps its consumer, which gets the end of the stream at once.
bool CGeneralConsumerFilter::IsAheadOfSelectedTrack(const IObject* consumer) {
  if (GetModules().size() < 2) return false;
  const sp<IModule> sourcer = mpManagerModules->FindModule(KIND_SOURCER, mSpec.mediaType);
  const sp<CPipeline> selected = mpConfig->GetManager<CManagerPipelines>()->FindSiblingPipeline(
      sourcer.get(), mSpec.mediaType);
  if (!selected) return false;
  // An empty one may have been made after the sourcer's end, and would never report its own.
  const PipelineInfo info = selected->GetInfo();
  // The end is held back only while the selected track still has records to play: 3 in the source
  // pipe and 0 in the decoder pipe hold it back, 0 and 0 let it through.
  return info.consumer_module.lock().get() != consumer &&
         CountRecords(info.source_pipe) + CountRecords(info.decoder_pipe) > 0;
}

bool CGeneralConsumerFilter::AllConsumersSynced() const {
  return mpManagerFilters->QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_FIRST_SYNC);
}

// The flag is set before AllConsumersSynced is asked, so the last consumer to sync counts itself
// and posts no check. mSyncCount starts at -1, which makes the first report number 0 and the next
// number 1.
void CGeneralConsumerFilter::OnFirstSync(SMsg& msg) {
  int32_t type = MEDIA_NONE;
  msg.param.findInt32("media_type", &type);
  ZudLogPrint(LOG_INFO, mTag, "%s Set filter state flag firstsync!",
              MediaTypeName(static_cast<MediaType>(type)));
  int64_t firstPts = 0;
  // -1 tells a missing time stamp from a first one of 0.
  mFirstPts = msg.param.findInt64("first pts", &firstPts) ? firstPts : -1;
  mpManagerFilters->SetFilterFlag(this, EFLAG_FILTER_FIRST_SYNC);
  const int32_t count = ++mSyncCount;
  if (AllConsumersSynced()) return;

  msg.param.setInt32(kOthersPendingItem, 1);
  ZudLogPrint(LOG_INFO, mTag, "post MSG_CHECK_FIRST_SYNC");
  SMsg check(MSG_CHECK_FIRST_SYNC);
  check.param.setInt64("first pts", firstPts);
  check.param.setInt32("first sync count", count);
  // The starting time travels with the message, so that the wait is measured from the first sync
  // and not from the latest look.
  check.param.setInt64(kSinceItem, SteadyMs());
  PostMsg(std::move(check), kFirstSyncStepMs);
}

bool CGeneralConsumerFilter::OthersAreFarOff(const SMsg& msg) const {
  int64_t firstPts = 0;
  if (!msg.param.findInt64("first pts", &firstPts)) return false;
  const MediaType other = mSpec.mediaType == MEDIA_VIDEO ? MEDIA_AUDIO : MEDIA_VIDEO;
  const sp<IModule> module = mpManagerModules->FindModule(KIND_SOURCER, mSpec.mediaType);
  auto* sourcer = Query<IModuleSourcer>(module.get());
  return sourcer && sourcer->HasNothingNear(other, firstPts);
}

// True lets the check go on to the engine, and "Force First Sync" is added only when playback is
// to begin without the others. After two first syncs mSyncCount is 1: check 0 is outdated and ends
// without the item, while check 1 goes on waiting.
bool CGeneralConsumerFilter::CheckFirstSync(SMsg& msg) {
  ZudLogPrint(LOG_INFO, mTag, "Filter receive MSG_CHECK_FIRST_SYNC");
  uint32_t flags = 0;
  mpManagerFilters->GetFilterFlags(this, &flags);
  if ((flags & EFLAG_FILTER_FIRST_SYNC) == 0 || AllConsumersSynced()) return true;

  int32_t count = -1;
  msg.param.findInt32("first sync count", &count);
  const int32_t latest = mSyncCount;
  ZudLogPrint(LOG_INFO, mTag, "checking first sync count(%d) mSyncCount(%d).", count, latest);
  if (count != latest) return true;

  int64_t since = 0;
  msg.param.findInt64(kSinceItem, &since);
  const bool farOff = OthersAreFarOff(msg);
  if (SteadyMs() - since < kFirstSyncPatienceMs && !farOff) {
    PostMsg(std::move(msg), kFirstSyncStepMs);
    return false;
  }
  ZudLogPrint(LOG_WARNING, mTag, "%s still wait the firstsync, force begin playback",
              farOff ? "Others far off," : "After 1.5s");
  msg.param.setInt32("Force First Sync", 1);
  return true;
}
