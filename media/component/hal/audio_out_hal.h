#pragma once

#include <deque>
#include <optional>
#include <span>

#include "media/component/hal/output_hal.h"
#include "media/platform/audio_queue.h"
#include "media/platform/stereo_converter.h"
#include "media/rezav/utils/u_queue.h"

Owned<IAudioOutputHAL> AudioOutHalOSAL_Create(ZudGeneralConfig* creator);

// Plays decoded sound through an audio queue, in chunks of 50 ms at most. The first five go
// straight into its buffers; a tenth of a second more waits here, and refills the buffers as they
// come back. While none waits, silence is played. It is silent, too, until it is given a volume.
class CiOSAudioQueueOutHAL : public CHAL, public IAudioOutputHAL {
 public:
  using CHAL::CHAL;
  ~CiOSAudioQueueOutHAL() override { Close(); }

  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return "CiOSAudioQueueOutHAL"; }

  int32_t OpenDevice(const AudioCodecInfo* description) override;
  // ME_MORE when no room came free within 15 ms: offer the buffer again. A closed output drops it.
  int32_t OutputBuffer(CGBuffer& buffer) override;
  int32_t Stop() override;
  int32_t Pause() override;
  int32_t Resume() override;
  // Drops the chunks that wait; those in the five buffers are still played.
  int32_t Flush() override;
  int64_t GetLatency() override;
  int64_t GetTimeToEnd() override;
  std::optional<int64_t> GetHeardTime(double speed, int64_t next) override;
  void ProcessOnce(CGBuffer& buffer) override;
  int32_t GetHalParam(HalParamKind kind, HalParam* param) override;

  int32_t SetMuted(bool muted) override;
  void SetVolume(float volume) override;
  // -1 while it is closed.
  float GetVolume() override;
  SoundLevel GetSoundLevel() override;

 private:
  static constexpr int32_t kSlots = 5;
  static constexpr int32_t kMostPieces = 100;  // of one frame
  static constexpr int32_t kNodes = 2 * kMostPieces;

  // What the converter was prepared for.
  struct Format {
    int32_t sampleRate;
    int32_t sampleFormat;
    int32_t channels;
    uint64_t channelMask;
    bool operator==(const Format&) const = default;
  };

  struct Chunk {
    int64_t pts;
    int64_t frames;

    // Of the film, by where the next chunk begins. Around a jump of the time stamps `speed` tells.
    int64_t Ticks(const Chunk& next, double speed, int32_t rate) const;
  };

  // Under the lock.
  void Close();
  void DropChunks();
  bool CreateQueue();
  AudioQueuePtr ReplaceQueue(AudioQueuePtr queue);
  bool ChangeQueueRate(int32_t sampleRate);
  bool HasRoom() const;
  bool Prepare(const AVFrame& frame);
  std::optional<std::span<const uint8_t>> MakeChunk(const AVFrame& frame);
  int32_t PlayInPieces(std::span<const uint8_t> chunk, int32_t samples);
  int32_t EnqueueDirectly(std::span<const uint8_t> chunk, int32_t samples);
  int32_t LeaveForCallback(std::span<const uint8_t> chunk, int32_t samples);

  // On the audio queue's thread, which takes no lock of ours: Stop holds it and waits for them.
  void RefillBuffer(AudioQueue* queue, AudioQueueBuffer* buffer);
  UNode* AwaitChunk();

  UQueue mFreeNodes{UQUEUE_TYPE_PACKET, kNodes, UQUEUE_TYPE_PCM};
  UQueue mChunks{UQUEUE_TYPE_PCM, 0, UQUEUE_TYPE_UNKNOWN};
  std::atomic<int64_t> mRenderedSamples{0};  // handed to the queue since it was opened
  std::atomic<int64_t> mWaitingBytes{0};     // of the chunks on their way to the queue
  CCondition mRoom;

  CMutex mLock;          // guards the rest, also while the device opens, which takes long
  AudioQueuePtr mQueue;  // there is one while the device is open
  int32_t mQueueRate = 44100;
  int32_t mUsedSlots = 0;
  bool mbPaused = false;
  std::optional<Format> mFormat;
  std::unique_ptr<StereoConverter> mpConverter;  // null while frames fit as they are
  int32_t mMsPerChunk = 0;
  std::deque<Chunk> mLatestChunks;  // as many as can be on their way, the last one first
  std::vector<uint8_t> mSilence;

  // Guards the level, and each change of mQueue: the viewer's thread must not wait for the device.
  CMutex mLevelLock;
  SoundLevel mLevel;
};
