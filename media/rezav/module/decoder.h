#pragma once

#include <atomic>

#include "media/rezav/module/module.h"

// How consumers see the decoder before them.
class IModuleDecoder : public ICodecInfoSource {
 public:
  static constexpr InterfaceId kId = interface_id::kModuleDecoder;

  virtual int32_t ConsumeByProcesser(CGBuffer& buffer) = 0;
  // By how many ticks a record has missed its time at the consumer; below 0 it came early. Any
  // thread may call.
  virtual void NoteLateness(int64_t ticks) = 0;
  // The time stamp of the latest record that it has made. Any thread may call.
  virtual int64_t GetNewestPts() const = 0;
};

// Passes the codec descriptions of its sourcer on to the next module.
class CModuleDecoder : public CModule, public IModuleDecoder {
 public:
  using CModule::CModule;

  void* QueryInterface(const InterfaceId& id) override;

  sp<SMediaInfo> GetMediaInfo() override;
  AudioTrackInfo* GetCurAudioInfo() override;
  VideoTrackInfo* GetCurVideoInfo() override;
  SubtitleCodecInfo* GetCurSubtitleInfo() override;
  int32_t ConsumeByProcesser(CGBuffer& buffer) override;
  void NoteLateness(int64_t ticks) override { mLateTicks = ticks; }
  int64_t GetNewestPts() const override { return mNewestPts; }

 protected:
  std::atomic<int64_t> mLateTicks{0};  // of the latest record
  std::atomic<int64_t> mNewestPts{0};
  // Written by the decoder's thread; the quality monitor reads them through GetModuleParam.
  std::atomic<bool> mbCodecOpened{false};
  std::atomic<int32_t> mDecodedFrames{0};
  std::atomic<int32_t> mTakenPackets{0};
};
