#pragma once

#include <atomic>
#include <mutex>
#include <string_view>

#include "media/rezav/base/records.h"

class ZudGeneralConfig;

// The reports about one playback, collected until the engine posts them. Any thread may call.
class StatisticsMessages {
 public:
  // A report in place, locked while this lives. Use it within one expression:
  //   statistics->GetErrorReport()->param.setString("statis error source", url);
  class Report {
   public:
    Report(CMutex& lock, SMsg& message) : mLock(lock), mMessage(message) {}
    SMsg* operator->() const { return &mMessage; }

   private:
    const std::scoped_lock<CMutex> mLock;
    SMsg& mMessage;
  };

  explicit StatisticsMessages(ZudGeneralConfig* owner) : mpOwner(owner) {}

  ZudGeneralConfig* GetOwner() const { return mpOwner; }

  Report GetPreparedReport() { return {mLock, mPrepared}; }
  Report GetStopReport() { return {mLock, mStop}; }
  Report GetErrorReport() { return {mLock, mError}; }
  Report GetNetworkReport() { return {mLock, mNetwork}; }
  Report GetSubtitleReport() { return {mLock, mSubtitle}; }

  // Each hands its items out once; the report then starts empty again.
  SMsg TakePreparedReport() { return Take(mPrepared); }
  SMsg TakeStopReport() { return Take(mStop); }
  SMsg TakeErrorReport() { return Take(mError); }
  SMsg TakeSubtitleReport() { return Take(mSubtitle); }

 private:
  SMsg Take(SMsg& report);

  ZudGeneralConfig* const mpOwner;
  CMutex mLock{true};  // guards the rest
  SMsg mPrepared{MSG_STATISTICS_PREPARED};
  SMsg mStop{MSG_STATISTICS_STOPED};
  SMsg mError{MSG_STATISTICS_ERROR};
  SMsg mNetwork{MSG_STATISTICS_NETWORK};
  SMsg mSubtitle{MSG_STATISTICS_SUBTITLE};
};

// Counts and describes the tracks in the prepared report.
int32_t RecordTrackStatistics(StatisticsMessages* statistics, const SMediaInfo& tracks);
// The same for the subtitle tracks in the subtitle report.
int32_t RecordSubtitleTrackStatistics(StatisticsMessages* statistics, const SMediaInfo& tracks);
// Asks the modules for the stop report: call it while they are still there.
int32_t RecordStopStatistics(StatisticsMessages* statistics);
// Adds to a text of the prepared report, with " + " between.
int32_t AppendStatisticString(StatisticsMessages* statistics, std::string_view key,
                              const AString& text);

// The buffers of one stream that a module has received and handed on. Any thread may read.
class CStreamStat {
 public:
  void Reset() {
    mOutCount = 0;
    mInCount = 0;
  }
  int32_t IncreaseOutCount() {
    ++mOutCount;
    return ME_OK;
  }
  int32_t IncreaseInCount() {
    ++mInCount;
    return ME_OK;
  }
  int32_t GetOutCount() const { return mOutCount; }
  int32_t GetInCount() const { return mInCount; }

 private:
  std::atomic<int32_t> mOutCount{0};
  std::atomic<int32_t> mInCount{0};
};
