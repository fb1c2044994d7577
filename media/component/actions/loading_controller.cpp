/*
 * Works out how many milliseconds must be buffered before a loading ends, and records the
 * loadings. LoadingStart opens a record, GetLoadingEndTimeMs is polled while it is open, and
 * LoadingEnd moves it to the history, from which the stalls are counted. bufferHigh outlives a
 * single loading: quiet time can lower it when the next stall starts, and the end of a stall
 * raises it up to a limit. curBuffer and its waiting time start afresh with each loading. All this
 * state is in the context's LoadingPart, whose lock guards it.
 */
#include "media/component/actions/loading_controller.h"

#include <ranges>

#include "common/osal/number_text.h"
#include "media/rezav/utils/u_log.h"

namespace {

using List = std::vector<int32_t>;

bool IsStall(const LoadingRecord& record) { return record.kind == kLoadingKindStall; }

// The history has only ended loadings, so a stall under way isn't counted, and 0 during a stall
// means that it is the player's first.
int32_t CountStalls(const LoadingPart& part) {
  return static_cast<int32_t>(std::ranges::count_if(part.history, IsStall));
}

// A setting below `least` leaves the member as it is, so -1 keeps the present value; with a
// `least` of 1, so does 0.
void TakeFrom(int32_t least, int32_t setting, int32_t& member) {
  if (setting >= least) member = setting;
}

// An empty text keeps the present list. Empty pieces are skipped: "500,,800" gives 500 and 800.
void TakeList(std::string_view text, int32_t fallback, List& list) {
  if (text.empty()) return;
  list.clear();
  for (const auto piece : std::views::split(text, ','))
    if (!piece.empty()) list.push_back(LeadingInt32({piece.begin(), piece.end()}));
  // A text such as "," has no numbers. ChooseDecrease reads the first or last entry without asking
  // for the size, so the list must not end up empty.
  if (list.empty()) list.push_back(fallback);
}

void ResetStage1(LoadingPart& part) {
  part.curBuffer = part.s1BufferTimeInit;
  part.mS1BufferTimeChange = part.s1WaitTimeoutInit;
}

void TakeSettings(const LoadingControlConfig& settings, LoadingPart& part) {
  constexpr int32_t kDecrease = LoadingPart::kDefaultDecrease;
  constexpr int32_t kInterval = LoadingPart::kDefaultInterval;

  TakeFrom(0, settings.s1TimeoutInit, part.s1WaitTimeoutInit);
  part.mS1BufferTimeChange = part.s1WaitTimeoutInit;
  TakeFrom(0, settings.s1TimeoutIncrease, part.s1WaitTimeoutInc);
  TakeFrom(1, settings.s1PlayBufferInit, part.s1BufferTimeInit);
  TakeFrom(0, settings.s1PlayBufferDecrease, part.s1BufferTimeDec);
  TakeFrom(1, settings.s1PlayBufferMin, part.s1BufferTimeMin);

  TakeFrom(0, settings.s2Enable, part.s2Enable);
  TakeFrom(0, settings.s2PlayerBufferMax, part.s2BufferTimeMax);
  TakeFrom(0, settings.s2PlayerBufferMin, part.s2BufferTimeMin);
  TakeFrom(0, settings.s2PlayerBufferIncrease, part.s2BufferTimeInc);
  TakeList(settings.s2PlayerBufferDecrease, kDecrease, part.mS2BufferTimeDec);
  TakeList(settings.s2DecreaseTimeInterval, kInterval, part.mS2DecTimeInterval);
  TakeFrom(0, settings.s2EnableFirst, part.s2EnableFirst);
  TakeFrom(0, settings.s2FirstPlayerBufferMin, part.s2FirstBufferTimeMin);
  TakeList(settings.s2FirstPlayerBufferDecrease, kDecrease, part.mS2FirstBufferTimeDec);
  TakeList(settings.s2FirstDecreaseTimeInterval, kInterval, part.s2FirstDecTimeInterval);

  TakeFrom(0, settings.s3EnableFuse, part.s3EnableFuse);
  TakeFrom(0, settings.s3FuseWaitTimeout, part.s3FuseWaitTimeOut);
  TakeFrom(0, settings.s3FuseBufferTime, part.s3FuseBufferTime);
}

// What a time without stalls takes off the target.
struct Decrease {
  // `amount` is a double, so a large product can't overflow before it is clamped. The floor holds
  // even for an amount of 0: a target of 1000 with a `least` of 2000 becomes 2000.
  int32_t From(int32_t target, int32_t least) const {
    return std::max(SaturatedInt32(target - amount), least);
  }

  double amount = 0;
  int32_t bufDec = 0;  // the entry that was chosen,
  int32_t decNum = 0;  // or how often the only one counts
};

// Turns the time without a stall into a decrease: in proportion when there is one interval, by
// steps when there are several. Both lists need at least one entry.
Decrease ChooseDecrease(int64_t quietTime, const List& intervals, const List& decreases) {
  if (intervals.size() == 1) {
    if (intervals[0] <= 0) return {};
    // Each whole interval counts once: 25000 with an interval of 10000 and a decrease of 500 gives
    // 2 times, so 1000. Further decreases in the list are ignored.
    const int32_t times = SaturatedInt32(quietTime / intervals[0]);
    return {.amount = static_cast<double>(decreases[0]) * times, .decNum = times};
  }
  // The search starts at the last interval, so they must be in rising order for the longest one
  // exceeded to win. With 10000,30000 and decreases 200,500, a quiet time of 30000 takes 200 and
  // 30001 takes 500.
  for (size_t index = intervals.size(); index-- > 0;) {
    if (quietTime <= intervals[index]) continue;
    // When there are fewer decreases than intervals, the last decrease serves the rest.
    const int32_t decrease = decreases[std::min(index, decreases.size() - 1)];
    return {.amount = static_cast<double>(decrease), .bufDec = decrease};
  }
  return {};
}

}  // namespace

CPlaybackLoadingController::CPlaybackLoadingController(ActionServices services)
    : CActionControllerBase(std::move(services)) {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackLoadingController construct enter!");
}

CPlaybackLoadingController::~CPlaybackLoadingController() {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackLoadingController release enter!");
}

void CPlaybackLoadingController::Attach(ActionContext* context, ZudGeneralConfig* config,
                                        const AMessage&) {
  LoadingPart* part = PartOf(context, &ActionContext::loading, "Attach invalid config!");
  const IConfigEnvContext* environment = part ? EnvironmentOf(config) : nullptr;
  if (!environment) return;
  const LoadingControlConfig settings = environment->GetLoadingControlConfig();
  const int32_t loadingSeconds = environment->GetHalLoadingBufferDuration();

  const std::scoped_lock lock(part->lock);
  // A negative duration leaves bufferHigh alone. The product is a double, so a huge duration is
  // clamped and doesn't wrap.
  if (loadingSeconds >= 0) part->bufferHigh = SaturatedInt32(loadingSeconds * 1000.0);
  TakeSettings(settings, *part);
  ULogPrint(ULOG_INFO, GetName(), "Attach new instance id(%d)!", context->id);
  LogSettings(settings, *part);
}

// The single numbers are logged as they came, even those that TakeFrom refused, but the lists as
// they were taken over, fallback included.
void CPlaybackLoadingController::LogSettings(const LoadingControlConfig& settings,
                                             const LoadingPart& part) const {
  const auto dump = [this](const char* title, const List& list) {
    ULogPrint(ULOG_INFO, GetName(), "dump %s", title);
    for (int index = 0; const int32_t value : list)
      ULogPrint(ULOG_INFO, GetName(), "\tindex[%d]:%d", index++, value);
  };
  ULogPrint(ULOG_INFO, GetName(),
            "s1WaitTimeoutInit(%d), s1WaitTimeoutInc(%d), s1BufferTimeInit(%d), "
            "s1BufferTimeDec(%d), s1BufferTimeMin(%d)!",
            settings.s1TimeoutInit, settings.s1TimeoutIncrease, settings.s1PlayBufferInit,
            settings.s1PlayBufferDecrease, settings.s1PlayBufferMin);
  ULogPrint(ULOG_INFO, GetName(),
            "s2Enable(%d), s2BufferTimeMax(%d), s2BufferTimeMin(%d), s2BufferTimeInc(%d)!",
            settings.s2Enable, settings.s2PlayerBufferMax, settings.s2PlayerBufferMin,
            settings.s2PlayerBufferIncrease);
  dump("mS2BufferTimeDec:", part.mS2BufferTimeDec);
  dump("mS2DecTimeInterval", part.mS2DecTimeInterval);
  ULogPrint(ULOG_INFO, GetName(), "s2EnableFirst(%d), s2FirstBufferTimeMin(%d)!",
            settings.s2EnableFirst, settings.s2FirstPlayerBufferMin);
  dump("mS2FirstBufferTimeDec", part.mS2FirstBufferTimeDec);
  dump("s2FirstDecTimeInterval", part.s2FirstDecTimeInterval);
  ULogPrint(ULOG_INFO, GetName(), "s3EnableFuse(%d), s3FuseWaitTimeOut(%d), s3FuseBufferTime(%d)!",
            settings.s3EnableFuse, settings.s3FuseWaitTimeout, settings.s3FuseBufferTime);
}

// Runs from the context's deleter, when nobody holds the context any more, so it needs no lock;
// the lock goes with the part.
void CPlaybackLoadingController::ReleaseContext(ActionContext* context) {
  if (context) context->loading.reset();
}

// Opens a record for every kind of loading, as GetLoadingEndTimeMs serves them all, but only a
// stall can get a target at once. A record still open is overwritten and never reaches the
// history.
int32_t CPlaybackLoadingController::LoadingStart(ActionContext* context, int32_t kind) {
  if (!Expect(context && context->loading, "LoadingStart GetContext failed!")) return -1;
  LoadingPart& part = *context->loading;
  const std::scoped_lock lock(part.lock);
  part.current = LoadingRecord{.kind = kind, .startTime = Now()};
  ResetStage1(part);
  if (kind != kLoadingKindStall) {
    ULogPrint(ULOG_INFO, GetName(), "its a seek or start loading, just ignore!");
    return -1;
  }
  const int32_t target = StallTarget(*context, part);
  // Stage 1 must not ask for more than the target just given: with a target of 3000 and a first
  // size of 5000, polling starts at 3000.
  if (target >= 0) part.curBuffer = std::min(target, part.curBuffer);
  ULogPrint(ULOG_INFO, GetName(), "start loading, curBufferHigh(%d), mS1BufferTimeChange(%ld)!",
            target, part.mS1BufferTimeChange);
  return target;
}

int32_t CPlaybackLoadingController::StallTarget(const ActionContext& context,
                                                LoadingPart& part) const {
  if (const int32_t state = context.state; state != CONTEXT_ATTACHED) {
    ULogPrintForward(ULOG_ERROR, GetName(), "context state(%d) is invalid", state);
    return -1;
  }
  if (part.s2Enable == 0) {
    ULogPrint(ULOG_INFO, GetName(), "single VV loading buffer inc is disabled!");
    return -1;
  }
  const int32_t stalls = CountStalls(part);
  return stalls == 0 ? DoFirstTimeLoading(part, context.mFirstFrameTime)
                     : DoMuiltTimesLoading(part, stalls);
}

// No stall has ended yet, so the quiet time runs from the first frame. The lowered target stays in
// bufferHigh, as the base for later stalls.
int32_t CPlaybackLoadingController::DoFirstTimeLoading(LoadingPart& part,
                                                       int64_t firstFrameTime) const {
  if (part.s2EnableFirst == 0) {
    ULogPrint(ULOG_INFO, GetName(), "DoFirstTimeLoading disable first loading!");
    return -1;
  }
  // Without a first frame the interval is 0, and bufferHigh is returned untouched: not even the
  // floor applies.
  const int64_t interval = firstFrameTime > 0 ? Now() - firstFrameTime : 0;
  const int32_t before = part.bufferHigh;
  Decrease decrease;
  if (interval > 0) {
    decrease = ChooseDecrease(interval, part.s2FirstDecTimeInterval, part.mS2FirstBufferTimeDec);
    part.bufferHigh = decrease.From(before, part.s2FirstBufferTimeMin);
  }
  ULogPrint(ULOG_INFO, GetName(),
            "DoFirstTimeLoading interval(%ld), bufDec(%d), decNum(%d), bufferHighOld(%d), "
            "bufferHigh(%d)!",
            interval, decrease.bufDec, decrease.decNum, before, part.bufferHigh);
  return part.bufferHigh;
}

// Measures the quiet time from the end of the last stall. LoadingEnd raised bufferHigh then, so
// stalls in quick succession push the target up, and long quiet times bring it down again.
int32_t CPlaybackLoadingController::DoMuiltTimesLoading(LoadingPart& part, int32_t stalls) const {
  // The caller has counted at least one stall, so the search finds one and can be dereferenced.
  const auto lastStall = std::find_if(part.history.rbegin(), part.history.rend(), IsStall);
  const int64_t interval = Now() - lastStall->endTime;
  const int32_t before = part.bufferHigh;
  const Decrease decrease =
      ChooseDecrease(interval, part.mS2DecTimeInterval, part.mS2BufferTimeDec);
  part.bufferHigh = decrease.From(before, part.s2BufferTimeMin);
  ULogPrint(ULOG_INFO, GetName(),
            "DoMuiltTimesLoading count(%d), interval(%ld), bufDec(%d), decNum(%d), "
            "bufferHighOld(%d), bufferHigh(%d)!",
            stalls, interval, decrease.bufDec, decrease.decNum, before, part.bufferHigh);
  return part.bufferHigh;
}

// Not a plain getter: a poll past the waiting time moves stage 1 on, by one step per call.
int32_t CPlaybackLoadingController::GetLoadingEndTimeMs(ActionContext* context) {
  if (!Expect(context && context->loading, "GetLoadingEndTimeMs GetContext failed!")) return -1;
  LoadingPart& part = *context->loading;
  const std::scoped_lock lock(part.lock);
  if (!part.current) return -1;

  const int64_t elapsed = Now() - part.current->startTime;
  int32_t required = -1;
  // The answer is the size before the step. With a wait of 5000 growing by 2000 and a size of 4000
  // falling by 1000, a poll at 5001 gives 4000, polls up to 7000 give -1, and the next one gives
  // 3000.
  if (elapsed > part.mS1BufferTimeChange) {
    required = part.curBuffer;
    part.mS1BufferTimeChange += part.s1WaitTimeoutInc;
    part.curBuffer = std::max(part.curBuffer - part.s1BufferTimeDec, part.s1BufferTimeMin);
    ULogPrint(ULOG_INFO, GetName(), "GetLoadingEndTime curBuffer(%d), mS1BufferTimeChange(%ld)!",
              part.curBuffer, part.mS1BufferTimeChange);
  }
  // Comes last so that the fuse overrides stage 1, and answers on each poll from then on.
  // s3EnableFuse must be exactly 1, while any s2Enable but 0 turns stage 2 on.
  if (part.s3EnableFuse == 1 && elapsed >= part.s3FuseWaitTimeOut) {
    required = part.s3FuseBufferTime;
    ULogPrint(ULOG_INFO, GetName(), "get fuse point  mS1BufferTimeChange(%ld)!",
              part.mS1BufferTimeChange);
  }
  return required;
}

void CPlaybackLoadingController::LoadingEnd(ActionContext* context) {
  if (!Expect(context && context->loading, "LoadingEnd GetContext failed!")) return;
  LoadingPart& part = *context->loading;
  const std::scoped_lock lock(part.lock);
  // Taking the record out lets a second call, such as the one from Detach, find nothing to record
  // and no reason to raise the target again.
  if (auto ended = std::exchange(part.current, std::nullopt)) {
    ended->endTime = Now();
    part.history.push_back(*ended);
    ULogPrint(ULOG_INFO, GetName(), "LoadingEnd time(%ld)!", ended->endTime);
    // Added in 64 bits, as the sum can leave the range of int32_t before it is capped. 5000 with
    // an increase of 1000 and a maximum of 5500 ends at 5500.
    const int64_t raised = int64_t{part.bufferHigh} + part.s2BufferTimeInc;
    if (IsStall(*ended)) part.bufferHigh = std::min(part.s2BufferTimeMax, SaturatedInt32(raised));
  }
  ResetStage1(part);
  ULogPrint(ULOG_INFO, GetName(), "LoadingEnd enter for id(%d)!", context->id);
}

int32_t CPlaybackLoadingController::GetProperty(int32_t key, ActionContext* context,
                                                AMessage& items) {
  if (!Expect(context && context->loading, "GetProperty invalid context!")) return -1;
  LoadingPart& part = *context->loading;
  const std::scoped_lock lock(part.lock);
  int32_t time = 0;
  switch (key) {
    case PROPERTY_LOADING_COUNT_BY_FLAG:
      items.setInt32(action_item::kCountByFlag, CountStalls(part));
      return 0;
    case PROPERTY_LOADING_COUNT_BY_DURATION:
      items.findInt32(action_item::kDuration, &time);
      items.setInt32(action_item::kCountByDuration, CountLongStalls(part, time));
      return 0;
    case PROPERTY_LOADING_COUNT_BY_INTERVAL:
      items.findInt32(action_item::kInterval, &time);
      // Returned and not stored, as the manager adds up the results of several players over one
      // `items`.
      return CountRecentStalls(part, time);
    default:
      ULogPrintForward(ULOG_ERROR, GetName(), "GetProperty invalid key(%d)!", key);
      return -1;
  }
}

int32_t CPlaybackLoadingController::CountLongStalls(const LoadingPart& part,
                                                    int32_t duration) const {
  if (duration <= 0) return 0;
  int32_t count = 0;
  for (const LoadingRecord& record : part.history) {
    const int64_t lasted = record.endTime - record.startTime;
    if (!IsStall(record) || lasted < duration) continue;
    // The counting is done by ++count in the arguments, so this call is more than a log line and
    // has to stay.
    ULogPrint(ULOG_INFO, GetName(), "get one loading duration(%ld), count(%d), need duration(%d)",
              lasted, ++count, duration);
  }
  return count;
}

// Goes by the end of a stall: one that began before the interval but ended within it counts. One
// that is still going on does not.
int32_t CPlaybackLoadingController::CountRecentStalls(const LoadingPart& part,
                                                      int32_t interval) const {
  if (interval <= 0) return 0;
  const int64_t now = Now();
  int32_t count = 0;
  for (const LoadingRecord& record : part.history) {
    const int64_t ago = now - record.endTime;
    if (!IsStall(record) || ago > interval) continue;
    ULogPrint(ULOG_INFO, GetName(),
              "get one loading currentInterval(%ld), count(%d), need interval(%d)", ago, ++count,
              interval);
  }
  return count;
}

// This controller holds the records itself and gives the counts through GetProperty. A call of
// this method or the next is the caller's mistake, answered with 0 whatever the history holds.
int32_t CPlaybackLoadingController::GetVVLoadingCountByFlag(int32_t) {
  ULogPrintForward(ULOG_ERROR, GetName(),
                   "ERROR happened, wrong to run GetVVLoadingCountByFlag for loading self!");
  return 0;
}

int32_t CPlaybackLoadingController::GetVVLoadingCountByDuration(int32_t, int32_t) {
  ULogPrintForward(ULOG_ERROR, GetName(),
                   "ERROR happened, wrong to run GetVVLoadingCountByDuration for loading self!");
  return 0;
}
