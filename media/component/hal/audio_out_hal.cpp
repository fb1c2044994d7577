#include "media/component/hal/audio_out_hal.h"

extern "C" {
#include <libavutil/frame.h>
}

#include <algorithm>
#include <cmath>
#include <thread>
#include <utility>

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* kTag = "HAL Audio iOS";
constexpr size_t kMinBufferBytes = 4096;
// Sound at this rate or a lower one is converted to the rate that the queue has.
constexpr int32_t kHighestRefusedRate = 10000;
constexpr auto kWaitForRoom = 15ms;
constexpr auto kStarvationStep = 5ms;
constexpr int kStarvationSteps = 5;
// Sound may come as frames of a second, which would put off a change of speed or of volume.
constexpr int32_t kLongestChunkMs = 50;
constexpr int32_t kWaitingMs = 100;
constexpr size_t kSilenceBytes = 2048;  // at a time: late sound is to be heard soon
constexpr int64_t kMsInCard = 20;       // what a card has taken, it has yet to play
// Somewhat beyond the speeds of a film, since time stamps are rounded.
constexpr double kSlowest = 0.4;
constexpr double kFastest = 2.5;

// How much of the film these frames are at that speed.
int64_t TicksOf(int64_t frames, double speed, int32_t rate) {
  return std::llround(frames * speed * kTicksPerSecond / rate);
}

int64_t BytesOf(int32_t milliseconds, int32_t rate) {
  return int64_t{rate} * milliseconds / 1000 * int64_t{kStereoFrameBytes};
}

int FrameBytes(const AVFrame& frame) {
  return av_samples_get_buffer_size(nullptr, frame.ch_layout.nb_channels, frame.nb_samples,
                                    static_cast<AVSampleFormat>(frame.format), 1);
}

AudioQueueBuffer* AllocateFor(AudioQueue* queue, size_t bytes) {
  return AudioQueueAllocateBuffer(queue, std::max(bytes, kMinBufferBytes));
}

void Fill(AudioQueueBuffer* buffer, std::span<const uint8_t> chunk) {
  std::ranges::copy(chunk, buffer->data.begin());
  buffer->byteSize = chunk.size();
}

}  // namespace

Owned<IAudioOutputHAL> AudioOutHalOSAL_Create(ZudGeneralConfig* creator) {
  ZudLogPrint(LOG_VERBOSE, "osal_audio_out", "AudioOutHalOSAL::Create");
  return CreateObject<CiOSAudioQueueOutHAL>(creator);
}

void* CiOSAudioQueueOutHAL::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IAudioOutputHAL>(this, id);
  return answer ? answer : CHAL::QueryInterface(id);
}

int32_t CiOSAudioQueueOutHAL::OpenDevice(const AudioCodecInfo* description) {
  const std::scoped_lock lock(mLock);
  if (mbOpened) {
    ZudLogPrint(LOG_WARNING, kTag,
                "Checkme, CiOSAudioQueueOutHAL::OpenDevice already opend, savly we reopen it.");
    Close();
  }
  if (!description) {
    ZudLogPrint(LOG_ERROR, kTag, "OpenDevice failed.");
    return ME_FAILED;
  }
  mRenderedSamples = 0;
  mbPaused = false;
  if (!CreateQueue()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "AudioQueue open device Failed!");
    return ME_FAILED;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "Audio open device done!");
  return ME_OK;
}

bool CiOSAudioQueueOutHAL::CreateQueue() {
  const auto refill = [](void* self, AudioQueue* queue, AudioQueueBuffer* buffer) {
    static_cast<CiOSAudioQueueOutHAL*>(self)->RefillBuffer(queue, buffer);
  };
  AudioQueuePtr queue;
  if (const int error = AudioQueueNewOutput(mQueueRate, refill, this, &queue)) {
    ZudLogPrint(LOG_ERROR, kTag, "AudioQueueNewOutput failed with err:%d", error);
    return false;
  }
  ReplaceQueue(std::move(queue));
  if (const int error = mbPaused ? kAudioQueueOk : AudioQueueStart(mQueue.get())) {
    ZudLogPrint(LOG_ERROR, kTag, "AudioQueueStart failed with err:%d", error);
    ReplaceQueue(nullptr);
    return false;
  }
  mbOpened = true;
  return true;
}

AudioQueuePtr CiOSAudioQueueOutHAL::ReplaceQueue(AudioQueuePtr queue) {
  const std::scoped_lock lock(mLevelLock);
  if (queue) AudioQueueSetParameter(queue.get(), kAudioQueueParam_Volume, mLevel.volume);
  return std::exchange(mQueue, std::move(queue));
}

void CiOSAudioQueueOutHAL::Close() {
  mbOpened = false;
  if (mQueue) AudioQueueStop(mQueue.get());
  ReplaceQueue(nullptr);
  // Only now is there no callback that could hold a node.
  DropChunks();
  mUsedSlots = 0;
  mRoom.SignalAll();
}

void CiOSAudioQueueOutHAL::DropChunks() {
  while (UNode* const node = mChunks.flush_get(false)) {
    mWaitingBytes -= node->size;
    mFreeNodes.put(node);
  }
  mLatestChunks.clear();
}

int32_t CiOSAudioQueueOutHAL::OutputBuffer(CGBuffer& buffer) {
  ZudAssert(buffer.GetDataType() == ETYPE_BUFFER_DATA_FFMPEGFRM,
            "buffer.GetDataType() == ETYPE_BUFFER_DATA_FFMPEGFRM");
  ProcessOnce(buffer);
  const AVFrame* frame = buffer.GetContent<AVFrame>();
  if (!frame) return ME_FAILED;
  if (FrameBytes(*frame) < 1 || frame->sample_rate < 1 || !frame->data[0]) {
    ZudLogPrint(LOG_ERROR, kTag, "CiOSAudioQueueOutHAL::OutputBuffer invalid audio frame!");
    return ME_FAILED;
  }

  // Room first: a frame that is offered again must not have passed the converter before.
  CCondition::Lock lock(mLock);
  if (mRoom.WaitRelative(lock, kWaitForRoom, [this] { return HasRoom(); }) != ME_OK) {
    ZudLogPrintId(LOG_VERBOSE, kTag, GetId(), "CiOSAudioQueueOutHAL::not enough slot buffer");
    return ME_MORE;
  }
  if (!mbOpened) return ME_OK;
  if (!Prepare(*frame)) {
    ZudLogPrint(LOG_ERROR, kTag, " !!!!! INIT RESAMPLE FAIL !!!!!!!");
    return ME_FAILED;
  }
  // The longest: the first one is often cut short, and the film would end before its sound.
  const int64_t frameMs = int64_t{frame->nb_samples} * 1000 / frame->sample_rate;
  mMsPerChunk = std::max<int32_t>(mMsPerChunk, std::min<int64_t>(frameMs, kLongestChunkMs));
  ZudLogPrint(LOG_VERBOSE, kTag, "CIosAudioQueueOutHAL:write audio data");
  const auto chunk = MakeChunk(*frame);
  if (!chunk) return ME_FAILED;
  if (chunk->empty()) return ME_OK;
  mLatestChunks.push_front({buffer.pts, std::ssize(*chunk) / int64_t{kStereoFrameBytes}});
  if (mLatestChunks.size() > kSlots + kNodes) mLatestChunks.pop_back();
  return PlayInPieces(*chunk, frame->nb_samples);
}

bool CiOSAudioQueueOutHAL::HasRoom() const {
  return mUsedSlots < kSlots ||
         (mWaitingBytes < BytesOf(kWaitingMs, mQueueRate) && mFreeNodes.size() >= kMostPieces);
}

int32_t CiOSAudioQueueOutHAL::PlayInPieces(std::span<const uint8_t> chunk, int32_t samples) {
  const int64_t frames = std::ssize(chunk) / int64_t{kStereoFrameBytes};
  const int64_t longest = int64_t{mQueueRate} * kLongestChunkMs / 1000;
  const int64_t pieces = std::clamp<int64_t>((frames + longest - 1) / longest, 1, kMostPieces);
  int32_t result = ME_OK;
  for (int64_t piece = 0; piece < pieces && result == ME_OK; ++piece) {
    const auto part = [=](int64_t total) {
      return total * (piece + 1) / pieces - total * piece / pieces;
    };
    const auto bytes = chunk.subspan(frames * piece / pieces * kStereoFrameBytes,
                                     part(frames) * kStereoFrameBytes);
    result = mUsedSlots < kSlots ? EnqueueDirectly(bytes, part(samples))
                                 : LeaveForCallback(bytes, part(samples));
  }
  return result;
}

void CiOSAudioQueueOutHAL::ProcessOnce(CGBuffer& buffer) {
  if (buffer.GetMarker()) return;
  IAudioProcessor* processor = mpCreator->GetManager<IAudioProcessor>();
  if (!processor) return;
  processor->ProcessAudio(buffer);
  buffer.SetMarker(true);
}

bool CiOSAudioQueueOutHAL::Prepare(const AVFrame& frame) {
  const AVChannelLayout& layout = frame.ch_layout;
  const Format format{frame.sample_rate, frame.format, layout.nb_channels,
                      layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0};
  if (format == mFormat) return true;
  mFormat.reset();
  mpConverter.reset();
  if (format.sampleRate > kHighestRefusedRate && format.sampleRate != mQueueRate &&
      !ChangeQueueRate(format.sampleRate))
    return false;

  mMsPerChunk = 0;
  if (format.channels != kStereoChannels || format.sampleFormat != AV_SAMPLE_FMT_S16 ||
      format.sampleRate != mQueueRate) {
    mpConverter = StereoConverter::Create(layout, frame.format, format.sampleRate, mQueueRate);
    if (!mpConverter) return false;
  }
  mFormat = format;
  return true;
}

// A rate that no queue plays must not cost the sound that follows it.
bool CiOSAudioQueueOutHAL::ChangeQueueRate(int32_t sampleRate) {
  Close();
  const int32_t before = std::exchange(mQueueRate, sampleRate);
  if (CreateQueue()) return true;
  mQueueRate = before;
  return CreateQueue();
}

std::optional<std::span<const uint8_t>> CiOSAudioQueueOutHAL::MakeChunk(const AVFrame& frame) {
  std::span<const uint8_t> chunk(frame.data[0],
                                 static_cast<size_t>(frame.nb_samples) * kStereoFrameBytes);
  if (mpConverter) {
    const auto samples = mpConverter->Convert(frame.extended_data, frame.nb_samples);
    if (!samples) {
      ZudLogPrint(LOG_ERROR, kTag, "Error while converting");
      return std::nullopt;
    }
    chunk = {reinterpret_cast<const uint8_t*>(samples->data()), samples->size_bytes()};
  }
  if (!GetSoundLevel().muted) return chunk;
  mSilence.resize(chunk.size());
  return mSilence;
}

int32_t CiOSAudioQueueOutHAL::EnqueueDirectly(std::span<const uint8_t> chunk, int32_t samples) {
  AudioQueueBuffer* buffer = AllocateFor(mQueue.get(), chunk.size());
  if (!buffer) {
    ZudLogPrint(LOG_ERROR, kTag, "CIosAudioQueueOutHAL:AudioQueueAllocateBuffer Failed");
    return ME_FAILED;
  }
  Fill(buffer, chunk);
  AudioQueueEnqueueBuffer(mQueue.get(), buffer);
  ++mUsedSlots;
  mRenderedSamples += samples;
  return ME_OK;
}

int32_t CiOSAudioQueueOutHAL::LeaveForCallback(std::span<const uint8_t> chunk, int32_t samples) {
  UNode* node = mFreeNodes.flush_get(false);
  if (!node) return ME_MORE;
  node->data = chunk.data();
  node->size = static_cast<int32_t>(chunk.size());
  node->value = samples;
  mWaitingBytes += node->size;
  mChunks.put(node);
  return ME_OK;
}

void CiOSAudioQueueOutHAL::RefillBuffer(AudioQueue* queue, AudioQueueBuffer* buffer) {
  if (!mbOpened) return;
  UNode* node = AwaitChunk();
  if (!node) {
    buffer->byteSize = std::min(buffer->byteSize, kSilenceBytes);
    std::fill_n(buffer->data.begin(), buffer->byteSize, 0);
    AudioQueueEnqueueBuffer(queue, buffer);
    return;
  }

  const std::span chunk(node->data, node->size);
  if (buffer->data.size() < chunk.size()) {
    AudioQueueFreeBuffer(queue, buffer);
    buffer = AllocateFor(queue, chunk.size());
  }
  if (buffer) {
    Fill(buffer, chunk);
    mRenderedSamples += node->value;
    AudioQueueEnqueueBuffer(queue, buffer);
  } else {
    ZudLogPrint(LOG_ERROR, kTag, "CIosAudioQueueOutHAL:AudioQueueAllocateBuffer ReAlloc Failed");
  }
  mWaitingBytes -= node->size;
  mFreeNodes.put(node);
  mRoom.Signal();  // without the lock it may be missed, which costs no more than the rest of a wait
}

UNode* CiOSAudioQueueOutHAL::AwaitChunk() {
  for (int step = 0;; ++step) {
    UNode* node = mChunks.flush_get(false);
    if (node || step == kStarvationSteps || !mbOpened) return node;
    std::this_thread::sleep_for(kStarvationStep);
  }
}

int32_t CiOSAudioQueueOutHAL::Stop() {
  const std::scoped_lock lock(mLock);
  Close();
  return ME_OK;
}

int32_t CiOSAudioQueueOutHAL::Pause() {
  const std::scoped_lock lock(mLock);
  mbPaused = true;
  if (mQueue) AudioQueuePause(mQueue.get());
  return ME_OK;
}

int32_t CiOSAudioQueueOutHAL::Resume() {
  const std::scoped_lock lock(mLock);
  mbPaused = false;
  if (mQueue) AudioQueueStart(mQueue.get());
  return ME_OK;
}

int32_t CiOSAudioQueueOutHAL::Flush() {
  const std::scoped_lock lock(mLock);
  if (!mQueue) return ME_OK;
  ZudLogPrint(LOG_VERBOSE, kTag, "CiOSAudioQueueOutHAL : FlushPCMQueue enter");
  DropChunks();
  AudioQueueFlush(mQueue.get());
  return ME_OK;
}

int64_t CiOSAudioQueueOutHAL::GetLatency() {
  const std::scoped_lock lock(mLock);
  return int64_t{mMsPerChunk} * (mChunks.size() + kSlots);
}

int64_t CiOSAudioQueueOutHAL::GetTimeToEnd() {
  const std::scoped_lock lock(mLock);
  if (!mQueue) return 0;
  const int64_t frames =
      AudioQueueGetFramesAhead(mQueue.get()) + mWaitingBytes / int64_t{kStereoFrameBytes};
  return frames * 1000 / mQueueRate + kMsInCard;
}

std::optional<int64_t> CiOSAudioQueueOutHAL::GetHeardTime(double speed, int64_t next) {
  const std::scoped_lock lock(mLock);
  Chunk later = mLatestChunks.empty() ? Chunk{next, 0} : mLatestChunks.front();
  if (later.pts == AV_NOPTS_VALUE) return std::nullopt;
  const int64_t enqueued = mQueue ? AudioQueueGetFramesAhead(mQueue.get()) : 0;
  int64_t ahead = enqueued + mWaitingBytes / int64_t{kStereoFrameBytes} - later.frames;
  int64_t heard = later.pts;
  // Sound that was made before the speed has changed still plays at the speed before.
  for (size_t i = 1; i < mLatestChunks.size() && ahead >= mLatestChunks[i].frames; ++i) {
    const Chunk& chunk = mLatestChunks[i];
    heard = av_sat_sub64(heard, chunk.Ticks(later, speed, mQueueRate));
    ahead -= chunk.frames;
    later = chunk;
  }
  return av_sat_sub64(heard, TicksOf(ahead, speed, mQueueRate));
}

int64_t CiOSAudioQueueOutHAL::Chunk::Ticks(const Chunk& next, double speed, int32_t rate) const {
  const int64_t stamped = av_sat_sub64(next.pts, pts);
  const bool credible =
      stamped > TicksOf(frames, kSlowest, rate) && stamped < TicksOf(frames, kFastest, rate);
  return credible ? stamped : TicksOf(frames, speed, rate);
}

int32_t CiOSAudioQueueOutHAL::GetHalParam(HalParamKind kind, HalParam* param) {
  if (kind != HAL_PARAM_AUDIO_RENDER) return ME_FAILED;
  param->renderedSamples = mRenderedSamples;
  return ME_OK;
}

int32_t CiOSAudioQueueOutHAL::SetMuted(bool muted) {
  ZudLogPrint(LOG_ALWAYS, kTag, "~~~ CiOSAudioQueueOutHAL : setMuted ~~~~");
  const std::scoped_lock lock(mLevelLock);
  mLevel.muted = muted;
  return ME_OK;
}

void CiOSAudioQueueOutHAL::SetVolume(float volume) {
  ZudLogPrint(LOG_ALWAYS, kTag, "~~~ CiOSAudioQueueOutHAL : SetVolume: %f~~~~", volume);
  const std::scoped_lock lock(mLevelLock);
  mLevel.volume = volume;
  if (mQueue) return AudioQueueSetParameter(mQueue.get(), kAudioQueueParam_Volume, volume);
  ZudLogPrint(LOG_ERROR, kTag, "CiOSAudioQueueOutHAL::SetVolume device not open");
}

float CiOSAudioQueueOutHAL::GetVolume() {
  ZudLogPrint(LOG_ALWAYS, kTag, "~~~ CiOSAudioQueueOutHAL : GetVolume ~~~~");
  const std::scoped_lock lock(mLevelLock);
  if (mQueue) return AudioQueueGetParameter(mQueue.get(), kAudioQueueParam_Volume);
  ZudLogPrint(LOG_ERROR, kTag, "CiOSAudioQueueOutHAL::GetVolume device not open");
  return -1;
}

SoundLevel CiOSAudioQueueOutHAL::GetSoundLevel() {
  const std::scoped_lock lock(mLevelLock);
  return mLevel;
}
