/*
 * Plays the part of a picture or sound output: it takes buffers from its input pipe, lets
 * ConsumerSync decide whether they are due, and notes each one in the film with the time it was
 * seen or heard. Work first performs a first sync, then consumes normally once CMD_BEGIN_PLAYBACK
 * has come, until CMD_RESET asks for a first sync again. Buffers that are too early wait in the
 * sync queue, and clock notifications, which arrive as commands, take them out.
 */
#include <algorithm>

#include "media/rezav/config/config.h"
#include "media/rezav/utils/time_rate_control.h"
#include "tests/fake_modules/fake_modules.h"

namespace {
using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kUnitTime{kFakeUnitTicks / kTicksPerMs};

// Notes in the film what it presents. Sound goes to a device with the configured latency.
class FakeConsumer : public FakeModule<CActiveConsumer> {
 public:
  explicit FakeConsumer(const ModuleRequest& request) : FakeModule("FakeConsumer", request) {}

  int32_t Construct() {
    if (mType == mFilm.settings.brokenConsumer) return ME_FAILED;
    DescribeModule("Fake Consumer", KIND_CONSUMER, {{mType, 1}});
    if (const int32_t error = CActiveObject::Construct()) return error;
    return CModuleConsumer::Construct();
  }

  int32_t TimeNotify(int64_t now) override {
    SCmd notify(CMD_CLOCK_NOTIFY);
    notify.param.setInt64("current_time", now);
    return PostCmd(std::move(notify));
  }

  int32_t NotifyEOS() override {
    NotifyEngineSync(Report(MSG_PLAYBACK_EOS));
    SetPending(ETYPE_PENDING_EOS);
    return ME_OK;
  }

  int32_t ConsumerSyncQueue() override {
    // Presents all that is queued, due or not. Each buffer goes back to the pipe only after it was
    // presented.
    for (CGBuffer held; PopSyncedBuffer(held) != ME_NOT_NOW; mpCurInPipe->ReleaseBuffer(held))
      Present(held);
    return ME_OK;
  }

  int32_t CleanSyncQueue() override {
    for (CGBuffer held; PopSyncedBuffer(held) != ME_NOT_NOW;) mpCurInPipe->ReleaseBuffer(held);
    return ME_OK;
  }

 private:
  SMsg Report(int32_t code) const {
    SMsg report(code);
    report.param.setInt32("media_type", mType);
    return report;
  }

  void OnStart() override { CheckFirstSyncOnRunning(); }

  bool Work(SCmd& cmd) override {
    if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_NONE && WaitInputBuffer(cmd) != QUEUE_DATA)
      return true;
    if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_EOS) {
      // The queued units come before the end-of-stream report, so the last of the film is on
      // record when the engine hears of the end.
      ConsumerSyncQueue();
      ReturnCurrentBuffer(mpCurInPipe);
      NotifyEOS();
    } else if (mbFirstSyncDisabled) {
      Consume();
    } else {
      PerformFirstSync();
    }
    return false;
  }

  // The first picture is shown at once; the first sound waits for the begin.
  void PerformFirstSync() {
    // The report is filled in before the buffer is returned, while its pts can still be read. A
    // sound buffer is not returned here: it stays in mCurBuffer, and Consume takes it after the
    // begin.
    SMsg ready = Report(MSG_BEGIN_PLAYBACK);
    ready.param.setInt64("first pts", mCurBuffer.pts);
    if (mType == MEDIA_VIDEO) {
      mFilm.Present(mType, {mCurBuffer.identify, mCurBuffer.count, Clock::now()});
      ReturnCurrentBuffer(mpCurInPipe);
    }
    SetPending(ETYPE_PENDING_FIRST_SYNC);
    // The exchange clears all flags, so a track switch silences these reports for one first sync
    // only.
    if (mSpec.flags.exchange(0) & EFLAG_MODULE_TRACK_SWITCH) return;
    // One module reports the first frame: the picture's, or the sound's when the film has no
    // pictures.
    if (mType == MEDIA_VIDEO || !mFilm.settings.video) NotifyEngine(SMsg(MSG_FIRST_FRAME));
    NotifyEngine(std::move(ready));
  }

  void Consume() {
    const int32_t verdict = ConsumerSync(mCurBuffer);
    if (verdict == ME_NOT_NOW || verdict == ME_PENDING) {
      // The sync queue has the buffer now, so it is only let go here; it returns to the pipe when
      // it leaves that queue.
      mCurBuffer.Reset();
      if (verdict == ME_PENDING) SetPending(ETYPE_PENDING_SYNC_QUEUE);
      return;
    }
    // Older units that still wait go first, which keeps them in order.
    ConsumerSyncQueue();
    Present(mCurBuffer);
    ReturnCurrentBuffer(mpCurInPipe);
  }

  void Present(const CGBuffer& buffer) {
    const auto observer = GetClockObserver();
    const bool paced = mFilm.settings.paced && observer;
    if (paced && mType == MEDIA_AUDIO) return PlaySound(buffer);
    if (paced) mpRateControl->GetReport(observer->GetTime(), buffer.pts, mbMainConsumer);
    mFilm.Present(mType, {buffer.identify, buffer.count, Clock::now()});
  }

  // Returns when the device wants the next block.
  void PlaySound(const CGBuffer& buffer) {
    const std::chrono::milliseconds latency(mpConfigHAL->GetAudioLatency());
    // The device has run dry, or was never fed or was paused. The next block is then heard a full
    // latency from now, and the main consumer has to sync anew to that.
    if (mQueuedUntil < Clock::now()) {
      mQueuedUntil = Clock::now() + latency;
      if (mbMainConsumer) {
        mbResync = true;
        ConsumerSync(buffer);
      }
    }
    mFilm.Present(mType, {buffer.identify, buffer.count, mQueuedUntil});
    mQueuedUntil += kUnitTime;
    // With a latency of 100 ms, a block given to an idle device at 0 is heard at 100 and lasts
    // until 140, so this sleeps 40 ms. The next is heard at 140. A late thread gets zero, not a
    // negative time.
    CThread::Sleep(std::max<Clock::duration>(mQueuedUntil - latency - Clock::now(), {}));
  }

  void OnClockNotify(const SCmd& cmd) {
    int64_t now = 0;
    cmd.param.findInt64("current_time", &now);
    CGBuffer due;
    for (int32_t taken = ME_MORE; taken == ME_MORE;) {
      taken = RemoveFromSyncQueue(due, now);
      // ME_NOT_NOW brings no buffer. Any other answer does, and unless it is ME_MORE, that buffer
      // is the last one of this round.
      if (taken == ME_NOT_NOW) break;
      Present(due);
      mpCurInPipe->ReleaseBuffer(due);
    }
    // Work with new buffers was held off by Consume; it may go on once two or fewer are left.
    if (GetSyncQueueSize() <= 2 && IsPending(ETYPE_PENDING_SYNC_QUEUE))
      ClearPending(ETYPE_PENDING_SYNC_QUEUE);
  }

  int32_t Obey(const SCmd& cmd) override {
    switch (cmd.code) {
      case CMD_MODULE_PAUSE:
        // An empty time lies in the past, so the first sound after a pause counts as given to an
        // idle device.
        mQueuedUntil = {};
        break;
      case CMD_CLOCK_NOTIFY:
        OnClockNotify(cmd);
        break;
      case CMD_RESET:
        mbResync = true;
        mbFirstSyncDisabled = false;
        mLastMainTime = -1;
        // The next first sync is that of a seek, and playback begins with its report.
        mSpec.flags &= ~uint32_t{EFLAG_MODULE_TRACK_SWITCH};
        mpRateControl->Restart();
        break;
      case CMD_BEGIN_PLAYBACK:
        mbFirstSyncDisabled = true;
        ClearPending(ETYPE_PENDING_FIRST_SYNC);
        NotifyEngine(SMsg(MSG_CANDOSEEK));
        break;
    }
    return FakeModule::Obey(cmd);
  }

  void Flush() override {
    ClearClockNotify();
    // The queued buffers go back to the pipe unpresented, before the base class flushes.
    CleanSyncQueue();
    FakeModule::Flush();
  }

  Clock::time_point mQueuedUntil{};  // when the device will have played all that it was given
};

int32_t Score(const ModuleRequest& request) { return FilmOf(request) ? 90 : -100; }
}  // namespace

const SModuleRegEntry kFakeConsumer{"Fake Consumer", CreateModule<FakeConsumer>, Score};
