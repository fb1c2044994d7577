/*
 * Takes decoded subtitles, shifts them by an offset, waits until the playback clock reaches them,
 * then hands them to a NativeRenderer or reports their text to the engine. OnBufferTaken sends
 * headers straight to ProcessBuffer; other data is timed first through SyncCurrentBuffer.
 * SetupContext decides between the two outputs by creating mpRenderer or leaving it null. The
 * renderer must be stopped before this object goes, because its clock calls back into it.
 */
#include "media/modules/subtitle/subtitle_consumer.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/modules/subtitle/decoded_subtitle.h"
#include "media/modules/subtitle/native_renderer.h"
#include "media/modules/subtitle/subtitle_common.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"

namespace {
constexpr const char* kTag = kSubtitleConsumerTag;
constexpr const char* kName = "Module Subtitle Consumer";
constexpr CClockedConsumer::Role kRole{.tag = kTag,
                                       .className = "CModuleSubtitleConsumer",
                                       .moduleName = kName,
                                       .threadName = "SubtitleConsum",
                                       .mediaType = MEDIA_SUBTITLE,
                                       .skipsOverdue = false};

// In ticks. A live subtitle further ahead of the clock than this is dropped instead of waited for.
constexpr int64_t kMaxLiveLead = 120 * kTicksPerSecond;
constexpr int64_t kToleratedLateness = kTicksPerSecond;

// Widened before subtracting, as both fields are unsigned 32-bit: a start of 500 with an end of 0
// gives -500, not a huge number.
int64_t DurationMs(const AVSubtitle& subtitle) {
  return int64_t{subtitle.end_display_time} - subtitle.start_display_time;
}
}  // namespace

const SModuleRegEntry CModuleSubtitleConsumer::kEntry{kName, CreateModule<CModuleSubtitleConsumer>,
                                                      ParseModule};

int32_t CModuleSubtitleConsumer::ParseModule(const ModuleRequest& request) {
  return Score(kRole, request, [](const ModuleRequest& asked) {
    return asked.upstream->GetModuleSpec()->kind == KIND_DECODER ? kScoreFits : kScoreUnfit;
  });
}

CModuleSubtitleConsumer::CModuleSubtitleConsumer(const ModuleRequest& request)
    : CClockedConsumer(kRole, request) {}

CModuleSubtitleConsumer::~CModuleSubtitleConsumer() {
  ZudLogPrint(LOG_VERBOSE, kTag, "~CModuleSubtitleConsumer done.\n");
}

int32_t CModuleSubtitleConsumer::Construct() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleSubtitleConsumer Construct!\n");
  if (const int32_t error = ConstructBases()) return error;
  mbLive = ParserHeaders(mpConfig, kTag);
  const int32_t result = SetupContext();
  if (result != ME_OK)
    ZudLogPrint(LOG_ERROR, kTag, "CModuleSubtitleConsumer Construct SetupContext failed!");
  return result;
}

// mpRenderer stays null unless the setting is exactly 1, and OutputBuffer then reports texts. In
// native mode a missing renderer or missing media info fails the construction.
int32_t CModuleSubtitleConsumer::SetupContext() {
  const int32_t native = mpConfig->GetInt32("source subtitle native render");
  const int32_t trackIndex = mpConfig->GetInt32(kTrackIndexItem);
  ZudLogPrint(LOG_INFO, kTag, "subtitle config:track4 %d nativeRender %d %p\n", trackIndex + 1,
              native, static_cast<void*>(this));
  if (native != 1) return ME_OK;
  mpRenderer = NativeRenderer::Create(mpConfig, trackIndex, [this] { return ClockTime(); });
  const sp<SMediaInfo> source = Query<IModuleDecoder>(mpUpModule.get())->GetMediaInfo();
  if (!mpRenderer || !source) return ME_FAILED;
  for (const std::string& font : source->subtitleFonts) mpRenderer->AddFont(font);
  return ME_OK;
}

void CModuleSubtitleConsumer::Delete() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleSubtitleConsumer::Delete().\n");
  if (mpRenderer) mpRenderer->Stop();  // it asks this object for the time
  DeleteBases();
}

int32_t CModuleSubtitleConsumer::ForceStop() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleSubtitleConsumer::ForceStop");
  return CClockedConsumer::ForceStop();
}

int64_t CModuleSubtitleConsumer::ClockTime() {
  const sp<CClockObserver> observer = GetClockObserver();
  return observer ? observer->GetTime() : 0;
}

void CModuleSubtitleConsumer::OnRunEnd() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleSubtitleConsumer OnRun Exit.\n");
}

// A header skips the offset and the clock. Its marker must be set before ProcessBuffer, which
// gives the buffer back, and the decoder checks the marker on release.
void CModuleSubtitleConsumer::OnBufferTaken() {
  if (HoldsHeader()) {
    mCurBuffer.SetMarker(true);  // tells the decoder that it has arrived
    ProcessBuffer();
    return;
  }
  // Saturating, and not below 0: a pts of 1 s with an offset of -3 s becomes 0.
  if (mOffset != 0) mCurBuffer.pts = std::max<int64_t>(av_sat_add64(mCurBuffer.pts, mOffset), 0);
  // Until CMD_BEGIN_PLAYBACK, data is held pending here; an empty result from ProcessNonData means
  // that the buffer is data.
  if (!mbFirstSyncDisabled && !ProcessNonData()) SetPending(ETYPE_PENDING_FIRST_SYNC);
}

// In a live stream, a pts of 200 s at clock time 50 s leads by 150 s, more than kMaxLiveLead, so
// the buffer goes back without being output.
void CModuleSubtitleConsumer::SyncCurrentBuffer() {
  const int64_t now = ClockTime();
  if (!mbLive || av_sat_sub64(mCurBuffer.pts, now) <= kMaxLiveLead)
    return CClockedConsumer::SyncCurrentBuffer();
  ZudLogPrint(LOG_WARNING, kTag, "drop live subtitle!!, subtitle pts[%ld], current time[%ld]",
              mCurBuffer.pts, now);
  ReturnBuffer();
}

// The buffer is given back whether it was output, too late or empty, and a failed output is only
// logged, so one bad subtitle does not end the stream.
int32_t CModuleSubtitleConsumer::ProcessBuffer() {
  if (const auto result = ProcessNonData()) return *result;
  const int64_t now = ClockTime();
  ZudLogPrint(LOG_VERBOSE, kTag,
              "CModuleSubtitleConsumer:ProcessBuffer,mCurTime:%ld,mCurBufferTime:%ld", now,
              mCurBuffer.pts);
  AVSubtitle* subtitle = mCurBuffer.GetContent<AVSubtitle>();
  const bool due =
      subtitle && (HoldsHeader() || FitToLateness(*subtitle, av_sat_sub64(now, mCurBuffer.pts)));
  if (due && OutputBuffer(*subtitle) != ME_OK)
    ZudLogPrint(LOG_WARNING, kTag, "%s, Output Subtitle Buffer Failed, Discard", kName);
  ReturnBuffer();
  return ME_OK;
}

// Up to a second of lateness changes nothing. Past that, the start moves to the present, counted
// from pts: a subtitle from 0 to 4000 ms that is 2.5 s late keeps 2500 to 4000, and one 4 s late
// is dropped. The cast cannot overflow, as the value is below a duration that fits 32 bits.
bool CModuleSubtitleConsumer::FitToLateness(AVSubtitle& subtitle, int64_t lateness) {
  if (lateness <= kToleratedLateness) return true;
  if (lateness / kTicksPerMs >= DurationMs(subtitle)) return false;
  subtitle.start_display_time = static_cast<uint32_t>(lateness / kTicksPerMs);
  return true;
}

int32_t CModuleSubtitleConsumer::OutputBuffer(const AVSubtitle& subtitle) {
  if (!mpRenderer) {
    const bool reported = mpConfigHAL->GetHalType(MEDIA_SUBTITLE) == HAL_TYPE_OWN;
    return ZudAssert(reported, "0") ? NotifySubtitleContext(subtitle) : ME_FAILED;
  }
  const char* text = AssTextOf(&subtitle);
  // No text means a picture, which is refused without the canvas that the decoder attached as the
  // buffer's extra.
  if (!text) {
    const auto* canvas = std::any_cast<SubtitleCanvas>(&mCurBuffer.GetExtra());
    if (!canvas) return ME_FAILED;
    mpRenderer->ShowDrawn(subtitle, *canvas, mCurBuffer.pts / kTicksPerMs, DurationMs(subtitle));
  } else if (HoldsHeader()) {
    mpRenderer->LoadHeader(text);
  } else if (mbEnabled) {
    // Texts that come while the switch is off are not added, so turning it on does not bring them
    // back. A header is loaded either way, or later events would lack its styles.
    mpRenderer->AddEvent(text, mCurBuffer.pts / kTicksPerMs + subtitle.start_display_time,
                         DurationMs(subtitle));
  }
  return ME_OK;
}

int32_t CModuleSubtitleConsumer::NotifySubtitleContext(const AVSubtitle& subtitle) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleSubtitleConsumer::NotifySubtitleContext");
  if (!HoldsHeader() && !mbEnabled) return ME_OK;
  const char* text = AssTextOf(&subtitle);
  if (!text) return ME_FAILED;
  ZudLogPrint(LOG_VERBOSE, kTag, "NotifySubtitleContext Context[%s]", text);

  SMsg message(MSG_SUBTITLE_CONTEXT);
  message.param.setInt32("subtitle header flag", HoldsHeader());
  // For a subtitle that FitToLateness has cut, this is the lateness in milliseconds, and the
  // duration is what remains.
  message.param.setInt32("subtitle start time", static_cast<int32_t>(subtitle.start_display_time));
  message.param.setInt32("subtitle duration time", static_cast<int32_t>(DurationMs(subtitle)));
  // What the start time counts from, without the offset. The text tells only hundredths.
  message.param.setInt64("subtitle base time", av_sat_sub64(mCurBuffer.pts, mOffset) / kTicksPerMs);
  message.param.setString(kContextItem, text);
  return NotifyEngineSync(std::move(message));
}

int32_t CModuleSubtitleConsumer::NotifyEOS() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleSubtitleConsumer::NotifyEOS");
  return ReportEndOfStream();
}

// SwitchSubtitle and SetSubtitleStyle answer their commands themselves; cases that break are
// answered at the end, and other codes go to the base class.
int32_t CModuleSubtitleConsumer::ProcessOwnCmd(SCmd& cmd) {
  switch (cmd.code) {
    case CMD_SUBTITLE_SWITCH:
      return SwitchSubtitle(cmd);
    case CMD_SUBTITLE_STYLE:
      return SetSubtitleStyle(cmd);
    case CMD_SUBTITLE_OFFSET:
      DoOffsetTime(cmd);
      break;
    case CMD_BEGIN_PLAYBACK:
      // Frees a buffer that OnBufferTaken held back; the flag keeps later ones from being held.
      if (IsPending(ETYPE_PENDING_FIRST_SYNC)) ClearPending(ETYPE_PENDING_FIRST_SYNC);
      mbFirstSyncDisabled = true;
      break;
    case CMD_SEEK:
      if (mpRenderer) mpRenderer->DropEvents();
      break;
    default:
      return CClockedConsumer::ProcessOwnCmd(cmd);
  }
  return AckCmd(cmd, ME_OK);
}

void CModuleSubtitleConsumer::DoPause() {
  if (mpRenderer) mpRenderer->Pause();
  CClockedConsumer::DoPause();
}

void CModuleSubtitleConsumer::DoResume() {
  if (mpRenderer) mpRenderer->Resume();
  CClockedConsumer::DoResume();
}

// What follows a flush may bring the same events again, which would then be drawn twice.
void CModuleSubtitleConsumer::DoFlush() {
  if (mpRenderer) mpRenderer->DropEvents();
  CClockedConsumer::DoFlush();
}

void CModuleSubtitleConsumer::DoStop() {
  if (mpRenderer) mpRenderer->Stop();
  CClockedConsumer::DoStop();
}

void CModuleSubtitleConsumer::DoReset() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleSubtitleConsumer DoRest");
  CClockedConsumer::DoReset();
}

int32_t CModuleSubtitleConsumer::SwitchSubtitle(const SCmd& cmd) {
  // A command without the item leaves the switch as it is.
  int32_t on = mbEnabled;
  cmd.param.findInt32(kSwitchItem, &on);
  ZudLogPrint(LOG_INFO, kTag, "subtitle switch :%d", on);
  mbEnabled = on != 0;
  AckCmd(cmd, ME_OK);
  if (mpRenderer) mpRenderer->SetVisible(mbEnabled);
  return ME_OK;
}

int32_t CModuleSubtitleConsumer::SetSubtitleStyle(const SCmd& cmd) {
  int32_t reset = 0;
  const SubtitleStyle* given = nullptr;
  cmd.param.findInt32(kResetStyleItem, &reset);
  cmd.param.findPointer(kStyleItem, &given);
  // Copied before AckCmd, since the sender's pointer holds only until the answer.
  const auto style = given ? std::optional(*given) : std::nullopt;
  AckCmd(cmd, ME_OK);
  if (mpRenderer) mpRenderer->SetSubtitleStyle(reset, style);
  return ME_OK;
}

// The command gives the whole offset; what is held has had the one before.
void CModuleSubtitleConsumer::DoOffsetTime(const SCmd& cmd) {
  int64_t offset = mOffset;
  cmd.param.findInt64(kOffsetItem, &offset);
  ZudLogPrint(LOG_INFO, kTag, "CModuleSubtitleConsumer, DoOffsetTime:%ld", offset);
  // Going from 2 s to 5 s moves the waiting subtitles by 3 s; without the item the difference is
  // 0. Events already given to the renderer are not moved.
  const int64_t delta = offset - std::exchange(mOffset, offset);
  OffsetTimeSyncQueue(delta);
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_DATA)
    mCurBuffer.pts = std::max<int64_t>(av_sat_add64(mCurBuffer.pts, delta), 0);
}
