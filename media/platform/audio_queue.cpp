#include "media/platform/audio_queue.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <list>
#include <mutex>
#include <thread>
#include <utility>

#include "media/platform/sound_card.h"
#include "media/platform/sound_file.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int32_t kMaxSampleRate = 768000;
constexpr size_t kMaxBufferBytes = 64 << 20;
constexpr int64_t kMicrosecondsPerSecond = 1000000;
constexpr std::chrono::seconds kCardInterval{2};

struct Destination {
  bool useCard = true;
  SoundListener listener{};
};

std::mutex gDestinationLock;
Destination gDestination;

Destination GetDestination() {
  const std::scoped_lock lock(gDestinationLock);
  return gDestination;
}

void SetDestination(Destination destination) {
  const std::scoped_lock lock(gDestinationLock);
  std::swap(gDestination, destination);
}

void ApplyVolume(std::span<int16_t> samples, float volume) {
  if (volume == 1) return;
  for (int16_t& sample : samples) sample = static_cast<int16_t>(sample * volume);
}

}  // namespace

// The card's thread only copies. Used-up buffers go to the worker, whose callback may wait.
class AudioQueue {
 public:
  AudioQueue(int32_t sampleRate, AudioQueueCallback callback, void* user, Destination destination)
      : mSampleRate(sampleRate), mCallback(callback), mUser(user), mListener(destination.listener) {
    if (destination.useCard) mCard = OpenCard();
    mWorker = std::thread([this] { Work(); });
  }
  ~AudioQueue() { Stop(); }

  AudioQueueBuffer* Allocate(size_t capacity) {
    const std::scoped_lock lock(mLock);
    return &mBuffers.emplace_back(AudioQueueBuffer{std::vector<uint8_t>(capacity)});
  }

  void Free(AudioQueueBuffer* buffer) {
    const std::scoped_lock lock(mLock);
    mBuffers.remove_if([buffer](const AudioQueueBuffer& own) { return &own == buffer; });
  }

  AudioQueueStatus Enqueue(AudioQueueBuffer* buffer) {
    const std::scoped_lock lock(mLock);
    if (mbStopped) return kAudioQueueStopped;
    PlayByClock();
    if (mPlayList.empty()) RestartClock();
    mPlayList.push_back(buffer);
    return kAudioQueueOk;
  }

  int64_t FramesAhead() {
    const std::scoped_lock lock(mLock);
    PlayByClock();
    int64_t bytes = 0;
    for (const AudioQueueBuffer* buffer : mPlayList) bytes += buffer->byteSize;
    return bytes == 0 ? 0 : (bytes - mPlayedBytes) / kStereoFrameBytes;
  }

  AudioQueueStatus SetRunning(bool running) {
    {
      const std::scoped_lock lock(mLock);
      if (mbStopped) return kAudioQueueStopped;
      PlayByClock();
      if (running && !mbRunning) RestartClock();
      mbRunning = running;
    }
    const std::scoped_lock card(mCardLock);
    if (mCard) mCard->SetPaused(!running);
    return kAudioQueueOk;
  }

  void Stop() {
    {
      const std::scoped_lock lock(mLock);
      if (std::exchange(mbStopped, true)) return;
      PlayByClock();
      mPlayList.clear();
    }
    mChanged.notify_one();
    mWorker.join();
    mCard.reset();
    if (mListener) mListener(mUnwritten, mSampleRate);
  }

  void SetVolume(float volume) {
    const std::scoped_lock lock(mLock);
    PlayByClock();
    mVolume = volume > 0 ? std::min(volume, 1.0f) : 0;
  }
  float GetVolume() const { return mVolume; }

 private:
  std::unique_ptr<SoundCard> OpenCard() {
    return SoundCard::Open(mSampleRate, [this](std::span<int16_t> out) { FeedCard(out); });
  }

  bool NeedsAnotherCard() {
    if (mCard && mCard->IsLost()) mbCardLost = true;
    return mbCardLost && Clock::now() >= mNextCard;
  }

  // The clock plays until another card opens. Cards open and close without the lock that feeds
  // them.
  void ReplaceCard(std::unique_lock<std::mutex>& lock) {
    lock.unlock();
    {
      const std::scoped_lock card(mCardLock);
      PutCard(nullptr);
      PutCard(OpenCard());
      if (mCard) mCard->SetPaused(!mbRunning);
    }
    lock.lock();
    mbCardLost = !mCard;
    mNextCard = Clock::now() + kCardInterval;
  }

  void PutCard(std::unique_ptr<SoundCard> card) {
    const std::scoped_lock lock(mLock);
    PlayByClock();
    mCard.swap(card);
    RestartClock();
  }

  void FeedCard(std::span<int16_t> out) {
    const std::scoped_lock lock(mLock);
    std::ranges::fill(out.subspan(Take(out)), 0);
  }

  // Moves samples off the play list and says how many it had.
  size_t Take(std::span<int16_t> out) {
    size_t taken = 0;
    while (taken < out.size() && !mPlayList.empty()) {
      AudioQueueBuffer* const buffer = mPlayList.front();
      const size_t bytes =
          std::min(out.subspan(taken).size_bytes(), buffer->byteSize - mPlayedBytes);
      memcpy(&out[taken], &buffer->data[mPlayedBytes], bytes);
      taken += bytes / sizeof(int16_t);
      mPlayedBytes += bytes;
      if (mPlayedBytes < buffer->byteSize) break;
      mPlayedBytes = 0;
      mPlayList.pop_front();
      mUsedUp.push_back(buffer);
      mChanged.notify_one();
    }
    ApplyVolume(out.first(taken), mVolume);
    return taken;
  }

  bool PlaysByClock() const { return mbRunning && !mPlayList.empty() && !mCard; }
  int64_t FramesLeftInBuffer() const {
    return (mPlayList.front()->byteSize - mPlayedBytes) / kStereoFrameBytes;
  }

  void RestartClock() {
    mClockStart = Clock::now();
    mClockFrames = 0;
    mChanged.notify_one();
  }

  // Takes what a card would have taken by now. Counting from one start, it does not drift, however
  // late it is called.
  void PlayByClock() {
    const int64_t elapsed = (Clock::now() - mClockStart) / std::chrono::microseconds(1);
    const int64_t due = elapsed * mSampleRate / kMicrosecondsPerSecond;
    while (PlaysByClock() && mClockFrames < due) {
      const int64_t frames = std::min(due - mClockFrames, FramesLeftInBuffer());
      const size_t before = mListener ? mUnwritten.size() : 0;
      mUnwritten.resize(before + frames * kStereoChannels);
      Take(std::span(mUnwritten).subspan(before));
      mClockFrames += frames;
    }
  }

  Clock::time_point EndOfBuffer() const {
    const int64_t frames = mClockFrames + FramesLeftInBuffer();
    return mClockStart +
           std::chrono::microseconds(frames * kMicrosecondsPerSecond / mSampleRate + 1);
  }

  void Work() {
    pthread_setname_np(pthread_self(), "AudioQueue");
    std::unique_lock lock(mLock);
    while (!mbStopped) {
      PlayByClock();
      if (NeedsAnotherCard()) {
        ReplaceCard(lock);
      } else if (!mUsedUp.empty()) {
        HandBack(lock);
      } else if (PlaysByClock()) {
        mChanged.wait_until(lock, EndOfBuffer());
      } else {
        mChanged.wait(lock);
      }
    }
  }

  void HandBack(std::unique_lock<std::mutex>& lock) {
    AudioQueueBuffer* const buffer = mUsedUp.front();
    mUsedUp.pop_front();
    std::vector<int16_t> played;
    if (mListener) played.swap(mUnwritten);
    lock.unlock();
    if (mListener) mListener(played, mSampleRate);
    mCallback(mUser, this, buffer);
    lock.lock();
  }

  const int32_t mSampleRate;
  const AudioQueueCallback mCallback;
  void* const mUser;
  const SoundListener mListener;
  std::mutex mCardLock;              // held while the card is paused or replaced; before mLock
  std::unique_ptr<SoundCard> mCard;  // null: the clock plays. Changed with both locks held
  bool mbCardLost = false;           // this and the next: the worker's
  Clock::time_point mNextCard{};
  std::atomic<float> mVolume{1};
  std::thread mWorker;

  std::mutex mLock;  // guards the rest
  std::condition_variable mChanged;
  std::atomic<bool> mbRunning{false};
  bool mbStopped = false;
  std::list<AudioQueueBuffer> mBuffers;
  std::deque<AudioQueueBuffer*> mPlayList;
  size_t mPlayedBytes = 0;  // of the first in the play list
  std::deque<AudioQueueBuffer*> mUsedUp;
  Clock::time_point mClockStart = Clock::now();
  int64_t mClockFrames = 0;         // played since then
  std::vector<int16_t> mUnwritten;  // played by the clock, on its way to the listener
};

AudioQueueStatus AudioQueueNewOutput(int32_t sampleRate, AudioQueueCallback callback, void* user,
                                     AudioQueuePtr* queue) {
  if (sampleRate <= 0 || sampleRate > kMaxSampleRate || !callback) return kAudioQueueBadParameter;
  queue->reset(new AudioQueue(sampleRate, callback, user, GetDestination()));
  return kAudioQueueOk;
}

void AudioQueueDispose(AudioQueue* queue) { delete queue; }

AudioQueueBuffer* AudioQueueAllocateBuffer(AudioQueue* queue, size_t capacity) {
  return capacity <= kMaxBufferBytes ? queue->Allocate(capacity) : nullptr;
}

void AudioQueueFreeBuffer(AudioQueue* queue, AudioQueueBuffer* buffer) { queue->Free(buffer); }

AudioQueueStatus AudioQueueEnqueueBuffer(AudioQueue* queue, AudioQueueBuffer* buffer) {
  const size_t size = buffer->byteSize;
  if (size == 0 || size > buffer->data.size() || size % kStereoFrameBytes != 0)
    return kAudioQueueBadParameter;
  return queue->Enqueue(buffer);
}

int64_t AudioQueueGetFramesAhead(AudioQueue* queue) { return queue->FramesAhead(); }

AudioQueueStatus AudioQueueStart(AudioQueue* queue) { return queue->SetRunning(true); }
void AudioQueuePause(AudioQueue* queue) { queue->SetRunning(false); }
void AudioQueueStop(AudioQueue* queue) { queue->Stop(); }

void AudioQueueSetParameter(AudioQueue* queue, AudioQueueParameter, float value) {
  queue->SetVolume(value);
}

float AudioQueueGetParameter(const AudioQueue* queue, AudioQueueParameter) {
  return queue->GetVolume();
}

WithoutSoundCard::WithoutSoundCard(std::shared_ptr<SoundFile> file) {
  const auto write = [file](std::span<const int16_t> samples, int32_t sampleRate) {
    file->Write(samples, sampleRate);
  };
  SetDestination({false, file ? SoundListener(write) : nullptr});
}

WithoutSoundCard::WithoutSoundCard(SoundListener listener) {
  SetDestination({false, std::move(listener)});
}

WithoutSoundCard::~WithoutSoundCard() { SetDestination({}); }
