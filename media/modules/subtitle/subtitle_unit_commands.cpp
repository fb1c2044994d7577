// What a unit passes down to its modules, and up from them.

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/modules/subtitle/subtitle_common.h"
#include "media/modules/subtitle/subtitle_unit.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = kSubtitleManagerTag;

// Unlike the pipeline's own way, this tells the module's answer.
int32_t Ask(const CPipeline& pipeline, ModuleSelector place, SCmd cmd) {
  // The command is taken by value, so a caller can send the same one to two modules in turn, as
  // the shift does.
  const sp<IModule> module = pipeline.GetModule(place);
  return module ? module->SendModuleCmd(std::move(cmd), true) : ME_FAILED;
}
}  // namespace

int32_t CManagerSubtitleUnit::PostMsg(SMsg msg, int64_t) {
  // Sending and posting differ only in this mark, by which OnModuleMessage picks the way to the
  // engine. The delay plays no part.
  msg.ClearSync();
  return OnModuleMessage(std::move(msg));
}

int32_t CManagerSubtitleUnit::SendMsg(SMsg msg) {
  msg.SetSync();
  return OnModuleMessage(std::move(msg));
}

int32_t CManagerSubtitleUnit::OnModuleMessage(SMsg msg) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerSubtitleUnit, code(%d)", msg.code);
  if (msg.code == MSG_EXTRA_SUBTITLE_STAT) ZudLogPrint(LOG_INFO, kTag, "MSG_EXTRA_SUBTITLE_STAT");
  if (msg.code == MSG_SUBTITLE_CONTEXT) {
    // A context without text has nothing to show and ends here, with ME_OK so that the module does
    // not see a failure. Others get the track's number added, which the unit knows and the message
    // may lack.
    if (AString text; !msg.param.findString(kContextItem, &text) || text.empty()) return ME_OK;
    msg.param.setInt32(kTrackIndexItem, mTrackIndex);
  }
  return msg.IsSync() ? SendEngineMsg(std::move(msg)) : PostEngineMsg(std::move(msg));
}

sp<CPipeline> CManagerSubtitleUnit::Pipeline() const {
  const std::scoped_lock lock(mLock);
  // The caller gets a reference of its own. The pipeline thus outlives the call even if
  // RemoveSubtitlePipeline takes the member away meanwhile.
  return mpSubtitlePipeline;
}

sp<CPipeline> CManagerSubtitleUnit::RequirePipeline() const {
  sp<CPipeline> pipeline = Pipeline();
  if (!pipeline) ZudLogPrint(LOG_WARNING, kTag, "subtitle pipeline is null, please check.");
  return pipeline;
}

int32_t CManagerSubtitleUnit::SendToPipeline(const SCmd& cmd, int32_t selector) {
  // Fetched once and then used, so a removal between the test and the command cannot leave a null
  // pointer here.
  const sp<CPipeline> pipeline = RequirePipeline();
  return pipeline ? pipeline->SendPipelineCmd(cmd, selector) : ME_NOT_EXIST;
}

int64_t CManagerSubtitleUnit::GetPlaybackPosition() {
  ZudLogPrint(LOG_VERBOSE, kTag, "GetPlaybackPosition");
  const auto query = std::make_shared<AMessage>();
  int64_t position = 0;
  // Zero is put in first and stands as the answer if the handler sets nothing. A negative
  // position, say -1, is raised to 0, so the seeks built on it never aim before the start.
  query->setInt64("current position", position);
  Query<IParamGetHandler>(mpConfig)->GetParam(query);
  query->findInt64("current position", &position);
  if (position < 0) ZudLogPrint(LOG_INFO, kTag, "position(%ld) < 0, reset to 0", position);
  position = std::max<int64_t>(position, 0);
  ZudLogPrint(LOG_INFO, kTag, "CManagerSubtitleUnit get playback position:%ld", position);
  return position;
}

int32_t CManagerSubtitleUnit::BeginSubtitlePlayback() {
  return SendToPipeline(SCmd(CMD_BEGIN_PLAYBACK), SELECT_CONSUMER);
}

int32_t CManagerSubtitleUnit::PauseSubtitlePipeline() {
  // For an intra pipeline this leaves out the main sourcer, which would otherwise stop feeding
  // audio and video as well.
  return SendToPipeline(SCmd(CMD_MODULE_PAUSE), OwnModules());
}

int32_t CManagerSubtitleUnit::ResumeSubtitlePipeline() {
  return SendToPipeline(SCmd(CMD_MODULE_RESUME), OwnModules());
}

int32_t CManagerSubtitleUnit::FlushSubtitlePipeline() {
  const sp<CPipeline> pipeline = RequirePipeline();
  return pipeline ? pipeline->FlushPipeline(OwnModules()) : ME_NOT_EXIST;
}

int32_t CManagerSubtitleUnit::RefreshSubtitlePipeline() {
  return SendToPipeline(SCmd(CMD_RESET), OwnModules());
}

int32_t CManagerSubtitleUnit::SeekSubtitlePipeline(int64_t target) {
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", target);
  // The main sourcer seeks with the playback.
  return SendToPipeline(seek, mbExtra ? SELECT_SOURCER | SELECT_CONSUMER : 0);
}

int32_t CManagerSubtitleUnit::SwitchSubtitle(int32_t on) {
  SCmd cmd(CMD_SUBTITLE_SWITCH);
  cmd.param.setInt32(kSwitchItem, on);
  return SendToPipeline(cmd, SELECT_CONSUMER);
}

int32_t CManagerSubtitleUnit::SetSubtitleStyle(int32_t reset, const SubtitleStyle* style) {
  SCmd cmd(CMD_SUBTITLE_STYLE);
  cmd.param.setInt32(kResetStyleItem, reset);
  cmd.param.setPointer(kStyleItem, style);
  return SendToPipeline(cmd, SELECT_CONSUMER);
}

int32_t CManagerSubtitleUnit::LoadSubtitleUrl(const char* url) {
  const sp<CPipeline> pipeline = RequirePipeline();
  if (!pipeline) return ME_NOT_EXIST;
  // The address replaces that of an extra sourcer. The main sourcer must not be given it, so an
  // intra pipeline ignores the call and answers ME_OK.
  if (!mbExtra) return ME_OK;
  SCmd change(CMD_SUBTITLE_SOURCE);
  change.param.setString(kUrlItem, url);
  change.param.setInt64("position", GetPlaybackPosition());

  // Decoder and consumer still hold subtitles of the old file, and perhaps its end. They are
  // flushed while the sourcer holds the new ones back; running on, it only fills its pipe.
  pipeline->PausePipeline(SELECT_SOURCER);
  const int32_t result = Ask(*pipeline, SELECT_SOURCER, std::move(change));
  // If the sourcer refuses the new address, the old subtitles are still good and are kept. The
  // sourcer is resumed in either case, or it would stay paused after a failure.
  if (result == ME_OK) {
    Ask(*pipeline, SELECT_DECODER, SCmd(CMD_FLUSH));
    Ask(*pipeline, SELECT_CONSUMER, SCmd(CMD_FLUSH));
  }
  pipeline->ResumePipeline(SELECT_SOURCER);
  return result;
}

int32_t CManagerSubtitleUnit::OffsetSubtitleShifting(int64_t offset) {
  // Before the start there is no need to pass a shift down: StartSubtitlePipeline reads the one in
  // the config and calls this itself.
  if (!mbStarted) return ME_NOT_NOW;
  const sp<CPipeline> pipeline = Pipeline();
  if (!pipeline) {
    ZudLogPrint(LOG_WARNING, kTag, "subtitle pipeline is null, can't do offset shifting !");
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, kTag, "OffsetSubtitleShifting,in:%ld", offset);
  SCmd shift(CMD_SUBTITLE_OFFSET);
  shift.param.setInt64(kOffsetItem, offset);
  // The consumer comes first, and if it refuses, the sourcer is not told. If the sourcer then
  // fails, the consumer keeps the new shift and the caller gets the error.
  if (const int32_t error = Ask(*pipeline, SELECT_CONSUMER, shift)) {
    ZudLogPrint(LOG_ERROR, kTag, "subtitle Offset consumer failed!");
    return error;
  }
  const int32_t result = Ask(*pipeline, SELECT_SOURCER, shift);
  if (result != ME_OK) ZudLogPrint(LOG_ERROR, kTag, "subtitle Offset source failed!");
  return result;
}
