#pragma once

// Plays buffers of 16-bit stereo in the order in which they were enqueued, and hands each back when
// it is used up. Without a sound card they are used up at the same pace, by the steady clock. In
// place of a card that is lost while it plays, the next one that opens is taken.
// Any thread may call, but only one at a time starts, pauses and stops a queue, and never from its
// callback.

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

class AudioQueue;
class SoundFile;

// It belongs to its queue. Leave it alone from enqueueing until it comes back.
struct AudioQueueBuffer {
  std::vector<uint8_t> data;  // its size is the capacity
  size_t byteSize = 0;
};

// On the queue's own thread, one buffer after the other. It may wait, while the buffers that are
// enqueued play on.
using AudioQueueCallback = void (*)(void* user, AudioQueue* queue, AudioQueueBuffer* buffer);

enum AudioQueueStatus : int32_t {
  kAudioQueueOk = 0,
  kAudioQueueBadParameter = -50,
  kAudioQueueStopped = -66632,
};

enum AudioQueueParameter { kAudioQueueParam_Volume };  // from 0 to 1; 1 at first

// Stops the queue and frees it with its buffers.
void AudioQueueDispose(AudioQueue* queue);

struct AudioQueueDisposer {
  void operator()(AudioQueue* queue) const { AudioQueueDispose(queue); }
};
using AudioQueuePtr = std::unique_ptr<AudioQueue, AudioQueueDisposer>;

// The queue is paused at first.
AudioQueueStatus AudioQueueNewOutput(int32_t sampleRate, AudioQueueCallback callback, void* user,
                                     AudioQueuePtr* queue);

// Null for a capacity that no chunk of sound needs.
AudioQueueBuffer* AudioQueueAllocateBuffer(AudioQueue* queue, size_t capacity);
void AudioQueueFreeBuffer(AudioQueue* queue, AudioQueueBuffer* buffer);
// The buffer holds whole frames, at least one.
AudioQueueStatus AudioQueueEnqueueBuffer(AudioQueue* queue, AudioQueueBuffer* buffer);
// How many frames are enqueued and not played yet.
int64_t AudioQueueGetFramesAhead(AudioQueue* queue);

AudioQueueStatus AudioQueueStart(AudioQueue* queue);
void AudioQueuePause(AudioQueue* queue);
// Discards nothing: what is enqueued is played as it is, and nothing is held back.
inline void AudioQueueFlush(AudioQueue*) {}
// At once and for good. Buffers don't come back, and no callback runs when it returns.
void AudioQueueStop(AudioQueue* queue);

void AudioQueueSetParameter(AudioQueue* queue, AudioQueueParameter parameter, float value);
float AudioQueueGetParameter(const AudioQueue* queue, AudioQueueParameter parameter);

// Gets the sound that has just been played, on the queue's thread or the one that stops it.
using SoundListener = std::function<void(std::span<const int16_t> samples, int32_t sampleRate)>;

// For tests and measurements: queues that are made while one of these lives leave the sound card
// alone, and write what they play to `file`, if there is one. One at a time.
class WithoutSoundCard {
 public:
  explicit WithoutSoundCard(std::shared_ptr<SoundFile> file = nullptr);
  explicit WithoutSoundCard(SoundListener listener);
  ~WithoutSoundCard();
  WithoutSoundCard(const WithoutSoundCard&) = delete;
  WithoutSoundCard& operator=(const WithoutSoundCard&) = delete;
};
