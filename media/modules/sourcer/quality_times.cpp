/*
 * Adds up the seconds played in each quality and notes when playback first rose or fell to the
 * named ones. EnterSegment has Close book the elapsed time to the quality being left, less the
 * pauses gathered by Pause and Resume, and then makes the new quality current. Answer writes out
 * the sums and times together with the buffer figures that SwitchQuery asked for.
 */
#include "media/modules/sourcer/quality_times.h"

#include <utility>

#include "common/osal/zud_log.h"
#include "media/modules/sourcer/source_values.h"

namespace {
constexpr const char* kTag = "module_corvix_sourcer";
constexpr int32_t kSd = 1;
constexpr int32_t kHd = 2;
constexpr int32_t kHd3 = 4;
constexpr const char* kUpNames[] = {"hd", "hd2", "hd3"};
constexpr const char* kDownNames[] = {"sd", "hd", "hd2"};
}  // namespace

void QualityTimes::Pause(int64_t now) {
  // A second Pause keeps the first start, so the whole pause is counted.
  if (!mPauseStart) mPauseStart = now;
}

void QualityTimes::Resume(int64_t now) {
  if (mPauseStart) mPausedTime += std::max<int64_t>(now - *mPauseStart, 0);
  mPauseStart.reset();
}

void QualityTimes::Close(int64_t now) {
  if (mLastGear == -1) return;
  Resume(now);
  // With the last record at 10000, now 25000 and 4000 paused, 11 s are booked.
  mSeconds[mLastQuality] += Saturated((now - mLastRecordTime - mPausedTime) / 1000);
  mLastRecordTime = now;
  mTotalPauseTime += std::exchange(mPausedTime, 0);
}

void QualityTimes::EnterSegment(int32_t segment, int32_t gear, std::optional<int32_t> quality,
                                int64_t now) {
  const int32_t to = quality && *quality >= 0 ? std::min(*quality, kOtherQuality) : kOtherQuality;
  const int32_t from = mLastQuality;
  const bool first = mLastGear == -1;
  const bool switched = std::exchange(mLastGear, gear) != gear;
  // Has to precede Close, which uses mLastQuality as an index, and -1 is none. The time since
  // Begin thus goes to the first quality.
  if (first) mLastQuality = to;
  Close(now);
  if (first) {
    mRecordStart = now;
    mTotalPauseTime = 0;
  }
  mLastSegment = segment;
  mLastQuality = to;
  if (switched) NoteSwitch(from, to, now);
}

void QualityTimes::NoteSwitch(int32_t from, int32_t to, int64_t now) {
  const auto note = [&](const char* name, std::array<int32_t, 3>& times, int32_t type) {
    if (times[type] != -1) return;
    times[type] = Saturated((now - mRecordStart - mTotalPauseTime) / 1000);
    ZudLogPrint(LOG_INFO, kTag, "%s: type %d,time:%d,mStratRecodrdTime:%ld,mTotalPauseTime:%ld ",
                name, type, times[type], mRecordStart, mTotalPauseTime);
  };
  if (from < to && to <= kHd3) {
    // A rise passes the qualities between: from 1 to 4 notes hd3, hd2 and hd. The first segment
    // rises from -1, so a start in hd2 notes hd2 and hd at 0 s, which Answer reads as "from the
    // start". A fall notes its target alone.
    for (int32_t passed = to; passed >= kHd; --passed) note("mUpGearTime", mUpTimes, passed - kHd);
  }
  if (to < from && to >= kSd && to < kHd3) note("mDownGearTime", mDownTimes, to - kSd);
}

AMessage QualityTimes::SwitchQuery() {
  AMessage query;
  for (const std::string name : kUpNames) {
    query.setInt32(name + "upBuffer", 0);
    query.setInt32(name + "upTs", 0);
  }
  for (const std::string name : kDownNames) query.setInt32(name + "downBuffer", 0);
  return query;
}

void QualityTimes::Answer(const AMessage& switches, AMessage* query) const {
  for (size_t quality = 0; quality < mSeconds.size(); ++quality)
    query->setInt32(AString::format("gear%zu_playing_time", quality), mSeconds[quality]);
  for (size_t type = 0; type < mUpTimes.size(); ++type) {
    const std::string up = kUpNames[type];
    const std::string down = kDownNames[type];
    query->setInt32(up + "_up_time", mUpTimes[type]);
    query->setInt32(down + "_down_time", mDownTimes[type]);
    const bool fromStart = mUpTimes[type] == 0;
    query->setInt32(up + "_up_buffer", fromStart ? 0 : Int32Or(switches, up + "upBuffer"));
    query->setInt32(up + "_up_ts", fromStart ? 1 : Int32Or(switches, up + "upTs"));
    query->setInt32(down + "_down_buffer", Int32Or(switches, down + "downBuffer"));
  }
}
