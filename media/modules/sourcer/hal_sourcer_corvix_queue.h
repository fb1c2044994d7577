/*
 * Declares the queue that reads an adaptive stream through its extractor. The base class owns the
 * thread and the samples and calls the private overrides for reading, seeking and monitoring. The
 * public setters bind the two borrowed collaborators, the extractor and the bitrate controller.
 */
#pragma once

#include "media/modules/sourcer/hal_sourcer_queue.h"

class CExtractor;

// The packet queue over the extractor of an adaptive stream.
class CHalSourcerCorvixQueue : public CHalSourcerQueue {
 public:
  static Owned<CHalSourcerCorvixQueue> Create(CModuleSourcer* owner, ZudGeneralConfig* config,
                                              const AMessage& options);
  CHalSourcerCorvixQueue(CModuleSourcer* owner, ZudGeneralConfig* config, const AMessage& options);
  int32_t Construct();

  // Before Start. The extractor outlives the queue.
  int32_t SetSource(CExtractor* source);
  void Stop() override;
  int32_t GetParameter(AMessage* query) override;

  int32_t UpdateSourceParam(const AMessage& options) override;
  int32_t SetZeruvidController(IBitrateController* controller) override;
  int32_t SetPlayingSegmentPTS(int64_t pts) override;
  int32_t GetPlayingSegmentProperty(int32_t* gear, int32_t* bandwidth, int64_t* bitrate) override;

 private:
  static const Kind kKind;

  int32_t ReadSample() override;
  int32_t DoSeekOutOfBuffer(int64_t position) override;
  bool DoSeekInBuffer(int64_t position) override;
  bool DataQueueIsHungry() const override;
  int32_t GetRecentBitrate() const override;
  void OnMonitorRun() override;
  void OnStateReport() override;
  void OnLoading() override;
  void ConfigOwn(const AMessage& settings) override;

  void RebuildWhenPreloadIsRead();
  bool AnswerLimits(AMessage* query) const;
  bool HasController(const char* operation) const;

  CExtractor* mpSource = nullptr;
  // Null until SetZeruvidController is called, so each use has to check it.
  IBitrateController* mpZeruvidController = nullptr;

  // The reading thread's.
  std::optional<int32_t> mPreloadDuration;
  // Never reset, which limits the rebuild request to one.
  bool mbRebuildSent = false;

  // Under the lock.
  BufferHistory mBufferHistory;
  // Above 0 it replaces the rate that GetRecentBitrate would measure from the queue.
  int32_t mRecentSliceBitrate = 0;
};
