/*
 * Checks the queue against the steady clock rather than a sound card. One test fills a paused
 * queue, starts it, and compares the time taken and the samples written to a file with what went
 * in. Another disposes of a queue while its callback is still enqueueing, and the last one
 * provokes errors of the sound file.
 */
#include "media/platform/audio_queue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>

#include "common/osal/whole_file.h"
#include "media/platform/sound_file.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {

using namespace std::chrono_literals;

constexpr int32_t kRate = 48000;
constexpr size_t kBytesOf50Ms = kRate / 20 * kStereoFrameBytes;

void Enqueue(AudioQueue* queue, uint8_t value) {
  AudioQueueBuffer* buffer = AudioQueueAllocateBuffer(queue, kBytesOf50Ms);
  memset(buffer->data.data(), value, buffer->byteSize = kBytesOf50Ms);
  ASSERT_EQ(AudioQueueEnqueueBuffer(queue, buffer), kAudioQueueOk);
}

TEST(AudioQueue, PlaysInOrderAndNoFasterThanACardOnceStarted) {
  const support::TempFolder folder;
  const auto file = SoundFile::Create(folder / "sound.wav");
  const WithoutSoundCard withoutCard(file);
  std::atomic<int> returned = 0;
  const auto count = [](void* counter, AudioQueue*, AudioQueueBuffer*) {
    ++*static_cast<std::atomic<int>*>(counter);
  };
  AudioQueuePtr queue;
  ASSERT_EQ(AudioQueueNewOutput(kRate, count, &returned, &queue), kAudioQueueOk);
  for (const char value : {'a', 'b', 'c'}) Enqueue(queue.get(), value);
  // The queue is still paused. Running, it would have used up the first buffer of 50 ms within
  // these 80 ms.
  EXPECT_FALSE(support::waitUntil([&] { return returned > 0; }, 80ms));

  const auto start = std::chrono::steady_clock::now();
  AudioQueueStart(queue.get());
  ASSERT_TRUE(support::waitUntil([&] { return returned == 3; }));
  EXPECT_GE(std::chrono::steady_clock::now() - start, 150ms);
  queue.reset();

  ASSERT_TRUE(file->Finish());
  const auto run = [](char value) { return std::string(kBytesOf50Ms, value); };
  // The samples follow the 44 bytes of the WAV header.
  EXPECT_TRUE(ReadWholeFile(folder / "sound.wav")->substr(44) == run('a') + run('b') + run('c'));
}

TEST(AudioQueue, IsDisposedOnlyOnceItsCallbackHasEnded) {
  // One of the library's stand-ins for a card: the queue must keep time itself.
  const support::ScopedVariable driver("SDL_AUDIODRIVER", "dummy");
  std::atomic<AudioQueueStatus> status = kAudioQueueBadParameter;
  const auto holdOn = [](void* last, AudioQueue* queue, AudioQueueBuffer*) {
    auto& seen = *static_cast<std::atomic<AudioQueueStatus>*>(last);
    AudioQueueBuffer* frame = nullptr;
    // Keeps the callback busy until the queue refuses a frame, so that the disposal below begins
    // while it runs.
    do {
      frame = AudioQueueAllocateBuffer(queue, kStereoFrameBytes);
      frame->byteSize = kStereoFrameBytes;
      std::this_thread::sleep_for(1ms);
    } while ((seen = AudioQueueEnqueueBuffer(queue, frame)) == kAudioQueueOk);
  };
  AudioQueuePtr queue;
  ASSERT_EQ(AudioQueueNewOutput(kRate, holdOn, &status, &queue), kAudioQueueOk);
  AudioQueueStart(queue.get());
  Enqueue(queue.get(), 0);
  ASSERT_TRUE(support::waitUntil([&] { return status == kAudioQueueOk; }));
  queue.reset();
  // The refusal is the callback's last store, so it is sure to be seen here only if the disposal
  // waited for the callback to end.
  EXPECT_EQ(status, kAudioQueueStopped);
}

TEST(SoundFile, TellsWhenItCouldNotBeWritten) {
  EXPECT_EQ(SoundFile::Create("missing/sound.wav"), nullptr);
  // Opening this device works, but each write to it fails for want of space, so the error shows in
  // Finish.
  EXPECT_FALSE(SoundFile::Create("/dev/full")->Finish());
}

}  // namespace
