/*
 * Runs a real player and records its events, so that a test can wait for what it expects. Create()
 * registers the fixture with the player; the callbacks then come on the notify thread and go
 * through Note() into a list under a lock. The test's thread reads that list through Codes(), on
 * which Hears() and Starts() wait. A test that has to act from within an event sets mOnEvent,
 * which no lock guards, before the player can report anything.
 */
#pragma once

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

#include "media/platform/audio_queue.h"
#include "player/corvaplayer/facade/corva_player.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

// A real player, and the record of what its listeners hear.
class PlayerTest : public testing::Test,
                   corvaplayer::OnPreparedListener,
                   corvaplayer::OnInfoExtendListener,
                   corvaplayer::OnSubtitleDataListener,
                   corvaplayer::OnNotifyListener {
 protected:
  // Events count by their code, infos by their "what".
  static constexpr int32_t kOnPrepared = -1;
  struct Heard {
    int32_t id;
    int32_t code;
  };

  void SetUp() override { Create(); }
  // The player goes before any member is destroyed, those of a derived fixture included, so no
  // callback can meet a half-destroyed listener.
  void TearDown() override { mPlayer = nullptr; }

  // A second call replaces the player: the new one is made before the old one is deleted. The
  // record is not cleared, so counts go on.
  void Create() {
    mPlayer = CorvaPlayer::create();
    mPlayer->setOnPreparedListener(this);
    mPlayer->setOnInfoExtendListener(this);
    mPlayer->setOnSubtitleDataListener(this);
    mPlayer->setOnNotifyListerner(this);
  }

  // Those that are named, in their order.
  std::vector<int32_t> Codes(int32_t id, std::initializer_list<int32_t> wanted) {
    const std::scoped_lock lock(mLock);
    std::vector<int32_t> codes;
    for (const Heard& heard : mHeard) {
      if (heard.id == id && std::ranges::count(wanted, heard.code) > 0) codes.push_back(heard.code);
    }
    return codes;
  }

  // Counts from the beginning of the record, not from this call: to wait for a second event of a
  // kind, pass 2.
  [[nodiscard]] bool Hears(int32_t id, int32_t code, size_t times = 1) {
    return support::waitUntil([&] { return Codes(id, {code}).size() >= times; });
  }

  // The order matters: start() is called only once the prepare was heard. `time` holds for both
  // waits, so 2 expects a second prepare and a second beginning.
  [[nodiscard]] bool Starts(int32_t id, size_t time = 1) {
    return Hears(id, kOnPrepared, time) && mPlayer->start(id) == PLAYER_OK &&
           Hears(id, TYPE_MSG_BEGIN_PLAYBACK, time);
  }

  int64_t Position(int32_t id = -1) {
    // Stays -1 when the player writes no position.
    int64_t msec = -1;
    mPlayer->getCurrentPosition(&msec, id);
    return msec;
  }

  [[nodiscard]] bool PlaysWithin(int64_t fromMs, int64_t toMs) {
    return support::waitUntil([&] {
      const int64_t now = Position();
      return now > fromMs && now < toMs;
    });
  }

  // Declared before the player, so that the temporary home is there before it and goes after it.
  const support::TempHome mHome;
  const WithoutSoundCard mNoCard;
  std::mutex mLock;  // guards the next two
  std::vector<Heard> mHeard;
  std::vector<std::string> mTexts;
  std::function<void(CorvaPlayer&, int32_t id, int32_t event)> mOnEvent;  // set before any event
  std::atomic<int32_t> mLandedMs = -1;
  std::unique_ptr<CorvaPlayer> mPlayer;

 private:
  // Every recorded callback passes here, so each one is also checked for its thread. 16 bytes hold
  // the longest thread name that Linux allows, 15 characters and the ending zero.
  void Note(int32_t id, int32_t code) {
    char thread[16] = "";
    pthread_getname_np(pthread_self(), thread, sizeof thread);
    EXPECT_STREQ(thread, "NotifyHdlerAct") << code;
    const std::scoped_lock lock(mLock);
    mHeard.push_back({id, code});
  }

  void onPrepared(CorvaPlayer*, int32_t id) override { Note(id, kOnPrepared); }
  void onInfoExtend(CorvaPlayer*, int32_t id, int32_t what, int32_t extra, Param) override {
    // Stored before the event is noted, so a test that hears the event finds the new position.
    if (what == TYPE_MSG_FIRST_PTS_AFTER_SEEK) mLandedMs = extra;
    Note(id, what);
  }
  void onSubtitleData(CorvaPlayer*, int32_t, const SubtitleData& data) override {
    const std::scoped_lock lock(mLock);
    if (data.mText) mTexts.push_back(*data.mText);
  }
  void onNotify(CorvaPlayer* player, int32_t id, int32_t event, int32_t what, int32_t,
                Param) override {
    // onInfoExtend has noted the extended infos already; noting them here too would count them
    // twice.
    if (event != MEDIA_EVENT_INFO_EXTEND) Note(id, event == MEDIA_EVENT_INFO ? what : event);
    // Called after Note() has let go of the lock, so it may use Codes(). Trace lines, whose id is
    // -1, do not reach it.
    if (id >= 0 && mOnEvent) mOnEvent(*player, id, event);
  }
};
