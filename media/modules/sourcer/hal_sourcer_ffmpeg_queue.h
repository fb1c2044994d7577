#pragma once

#include <map>

#include "media/modules/sourcer/hal_sourcer_queue.h"

struct AVFormatContext;
struct AVStream;

// The packet queue over an input that FFmpeg reads.
class CHalSourcerFFMpegQueue : public CHalSourcerQueue {
 public:
  static Owned<CHalSourcerFFMpegQueue> Create(CModuleSourcer* owner, ZudGeneralConfig* config,
                                              const AMessage& options);
  CHalSourcerFFMpegQueue(CModuleSourcer* owner, ZudGeneralConfig* config, const AMessage& options);
  using CHalSourcerQueue::Construct;

  // From Start until Stop nobody else may use the context.
  int32_t SetSource(AVFormatContext* source);
  int32_t GetParameter(AMessage* query) override;

 private:
  static const Kind kKind;

  int32_t ReadSample() override;
  int32_t DoSeekOutOfBuffer(int64_t position) override;
  std::optional<int32_t> ProcessOwnCmd(const SCmd& cmd) override;
  bool DoSeekInBuffer(int64_t position) override;
  void InterruptForSeek() override;
  bool DataQueueIsHungry() const override;
  int32_t GetRecentBitrate() const override;
  void OnSampleQueued() override;
  TrackSpan SpanOfTrack(MediaType type) const override;

  static TrackSpan SpanOf(const AVStream& stream);
  int ReadPacket(AVPacket* packet);
  void DiscardOtherVariants();
  void QueuePacket(sp<AVPacket> packet);
  sp<AVCodecContext> CodecOf(const AVStream& stream);
  int32_t OnReadFailure(int32_t result);
  int32_t HiddenError(int32_t result) const;
  int32_t EndStream(int32_t result);
  void LearnBegin(int32_t identity);
  // Film time in ticks. Each question has the reading thread look again, in a while.
  int64_t GetLength();
  int32_t FollowGrowth();
  void RaiseLength(int64_t micros);
  int SeekSoundBeforePictures(int64_t target);
  int SeekStreams(int64_t target);
  int32_t SeekContext(int64_t position);
  void FinishSeek(int64_t position);  // with the lock held

  AVFormatContext* mpSource = nullptr;
  int64_t mLastPts = 0;                                   // the reading thread's; microseconds
  std::map<const AVStream*, sp<AVCodecContext>> mCodecs;  // the reading thread's
  std::atomic<int32_t> mSliceIndex{-1};
  std::atomic<int64_t> mLength{0};                  // microseconds
  std::atomic<int64_t> mNextGrowthLook{INT64_MAX};  // while one is due: never
  int64_t mSize = 0;                                // this and the next: the reading thread's
  bool mbGrows = false;
  bool mbFirstPacketPending = false;  // under the lock
  std::vector<TrackSpan> mSpans;      // of all streams
};
