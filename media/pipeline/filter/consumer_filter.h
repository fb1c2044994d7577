#pragma once

#include <atomic>

#include "media/pipeline/filter/general_filter.h"

// Makes the best consumer for each decoder that it is told of, and notes for the engine how far its
// consumers are: first sync, end of stream.
class CGeneralConsumerFilter : public CGeneralFilter {
 public:
  // Marks each first sync but the last consumer's.
  static constexpr const char* kOthersPendingItem = "other first syncs pending";

  static Owned<CGeneralConsumerFilter> Create(IMsgSink* engine, ZudGeneralConfig* config) {
    return CreateObject<CGeneralConsumerFilter>(engine, config);
  }
  CGeneralConsumerFilter(IMsgSink* engine, ZudGeneralConfig* config);

  // MSG_CANDOSEEK goes on with this filter, an IObject*, as "msg post filter".
  int32_t MsgProc(SMsg& msg) override;
  // The time stamp that its latest first sync named; -1 for none.
  int64_t GetFirstPts() const { return mFirstPts; }

 private:
  void OnPipeCmd() override { mState = STATE_BUFFER; }
  void ProcessKeptCmd() override { ProcessFilterCmd(); }
  int32_t ProcessOwnCmd(SCmd& cmd) override;

  int32_t ProcessFilterCmd();
  // Returns the answer for the decoder filter.
  int32_t AcceptModule();

  void OnFirstSync(SMsg& msg);
  // Has playback begin without the others when they have kept this consumer waiting, or their first
  // record is known to lie far off. False when the check comes again.
  bool CheckFirstSync(SMsg& msg);
  bool OthersAreFarOff(const SMsg& msg) const;
  bool AllConsumersSynced() const;
  bool IsAheadOfSelectedTrack(const IObject* consumer);

  std::atomic<int64_t> mFirstPts{-1};
  std::atomic<int32_t> mSyncCount{-1};  // tells a check whether a later first sync has outdated it
};
