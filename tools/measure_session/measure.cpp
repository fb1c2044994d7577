/*
 * Plays films in real viewings and prints what it measures of their start, memory, switch of
 * quality, seeks and stalls. The measurements wrap an address into a playlist with a single entry,
 * play it, and then wait for events in the viewing's record or for pictures. If something awaited
 * does not come, the whole process ends with 1, so the code after a wait can rely on it.
 */
#include "tools/measure_session/measure.h"

#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <iostream>
#include <thread>

#include "common/osal/clock_time.h"
#include "common/osal/number_text.h"
#include "tests/session_rig/real_viewing.h"
#include "tests/support/wait_until.h"

namespace {

using namespace MirvoPlayerNS;

constexpr int kViewings = 50;

void need(bool happened, const char* what) {
  if (happened) return;
  std::cerr << "did not come: " << what << std::endl;
  // Runs no destructors, so a viewing that hangs can't delay the end.
  std::_Exit(1);
}

double residentMegabytes() {
  double pages = 0;
  // The first number is the total size and is overwritten by the second, the resident pages. With
  // pages of 4096 bytes, 25600 of them give 100.
  std::ifstream("/proc/self/statm") >> pages >> pages;
  return pages * static_cast<double>(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

std::string playlist(const std::string& url, int seconds) {
  return rig::playlistHead(seconds) + "#EXTINF:" + std::to_string(seconds) + "\n" + url + "\n";
}

void begin(rig::RealViewing& viewing, const std::string& text) {
  // Without this, the events of an earlier film would satisfy the waits below at once.
  viewing.heard->clear();
  need(viewing.play(text) && viewing.heard->await(MEDIA_INFO_VIDEO_START), "the start");
  need(viewing.heard->await(MEDIA_INFO_CURRENT_POSITION_UPDATE), "a position");
}

void measureSwitch(rig::RealViewing& viewing, const std::string& from, const std::string& to) {
  begin(viewing, from);
  const int height = viewing.pictures().back().height;
  viewing.session.switchDataSource(to.c_str(), {});
  need(viewing.heard->await(MEDIA_INFO_SWITCH_FINISH), "the switch");
  // Lets pictures of the new quality gather, so that a gap soon after the switch counts too.
  std::this_thread::sleep_for(std::chrono::seconds(1));
  const auto pictures = viewing.pictures();
  const auto first = std::ranges::find_if(pictures, [&](auto& p) { return p.height != height; });
  need(first != pictures.end(), "the other quality");
  int64_t gapUs = 0;
  for (auto picture = first; picture != pictures.end(); ++picture) {
    // Each picture is compared with the one before it, and the first of the new quality with the
    // last of the old. If these were shown at 140 and 240 ms and the next at 280, the gap is 100
    // ms.
    gapUs = std::max(gapUs, picture->shownUs - picture[-1].shownUs);
  }
  std::cout << "switch_gap_ms " << gapUs / 1000 << "\nswitch_jump_ms "
            << first->timeMs - first[-1].timeMs << '\n';
}

}  // namespace

void showFirstPicture(const std::string& url, int seconds) {
  rig::RealViewing viewing;
  // Taken before the source is set, so the preparation is part of the time.
  const int64_t start = SteadyUs();
  need(viewing.play(playlist(url, seconds)), "the preparation");
  need(support::waitUntil([&] { return !viewing.pictures().empty(); }), "a picture");
  const int64_t took = viewing.pictures().front().shownUs - start;
  std::cout << "picture_shown " + std::to_string(took / 1000) + "\n" << std::flush;
}

void measureSession(const std::string& low, const std::string& high, int seconds) {
  rig::RealViewing viewing;
  // All viewings share one session, and memory is read after a stop both times, so the two figures
  // differ by what the viewings in between left behind.
  for (int i = 1; i <= kViewings; ++i) {
    begin(viewing, playlist(low, seconds));
    viewing.session.stop(false);
    if (i == 1) std::cout << "memory_first_mb " << residentMegabytes() << '\n';
  }
  std::cout << "memory_last_mb " << residentMegabytes() << '\n';
  measureSwitch(viewing, playlist(low, seconds), playlist(high, seconds));
}

void measureSeeks(const std::string& url, int seconds, std::span<const char* const> targets) {
  constexpr int64_t kPictureMs = 50;
  rig::RealViewing viewing;
  viewing.heard->switches = {{"enable_accurate_seek", "1"},
                             {"enable_accurate_seek_duration", std::to_string(seconds)}};
  begin(viewing, playlist(url, seconds));
  std::vector<int64_t> times;
  for (const char* target : targets) {
    const int64_t targetMs = LeadingInt32(target) * int64_t{1000};
    const int64_t start = SteadyUs();
    viewing.session.seekTo(static_cast<int>(targetMs));
    // The newest picture may lie up to 50 ms before the target and less than 500 ms after it: for
    // second 60, from 59950 to 60499 ms.
    need(support::waitUntil([&] {
           const int64_t past = viewing.pictures().back().timeMs - targetMs;
           return past >= -kPictureMs && past < 10 * kPictureMs;
         }),
         "the picture of a seek's target");
    const auto pictures = viewing.pictures();
    // The wait sees just the newest picture, so the record is searched for the first one near the
    // target. Those shown before the seek don't count, as they may be near it too.
    const auto first = std::ranges::find_if(pictures, [&](const auto& picture) {
      return picture.shownUs > start && std::abs(picture.timeMs - targetMs) < 10 * kPictureMs;
    });
    times.push_back((first->shownUs - start) / 1000);
    // The record is not cleared between seeks, so the number asked for grows with them: the third
    // seek asks for 3.
    need(viewing.heard->await(MEDIA_SEEK_COMPLETE, times.size()), "the end of a seek");
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
  }
  std::ranges::sort(times);
  // With an even number this is the upper of the middle two: 120 for 80, 90, 120 and 200.
  std::cout << "seek_ms " << times.at(times.size() / 2) << '\n';
}

void proveStalls(const std::string& url, int seconds, int server) {
  constexpr std::chrono::seconds kLimit{120};
  rig::RealViewing viewing;
  auto& heard = *viewing.heard;
  // Clears the record, so that just events since the stall count, and freezes the server until one
  // of the codes comes or the limit passes. The server is woken in both cases, so a failure does
  // not leave it frozen.
  const auto stallUntil = [&](const std::set<int>& codes) {
    heard.clear();
    kill(server, SIGSTOP);
    const bool came = support::waitUntil([&] { return !heard.order(codes).empty(); }, kLimit);
    kill(server, SIGCONT);
    return came;
  };
  const std::set<int> errors = {MEDIA_INFO_LOADING_TIMEOUT, MEDIA_INFO_PLAYING_NET_ERROR,
                                MEDIA_INFO_MOVIE_HTTP_ERROR};
  // Attempts that are long enough for the first stall.
  heard.switches = {{"cdn_timeout", "10,10"}, {"cdn_read_timeout", "10"}};
  begin(viewing, playlist(url, seconds));
  need(stallUntil({MEDIA_LOADING_TIME_10}), "the long loading");
  // Loading must have started once, not again and again, in the time since the stall began.
  need(heard.count(MirvoPlayerNS::MEDIA_INFO_BUFFERING_START) == 1, "one start of the loading");
  need(heard.await(MirvoPlayerNS::MEDIA_INFO_BUFFERING_END), "the end of the loading");
  need(heard.order(errors).empty(), "the film without an error");
  std::cout << "a stall of ten seconds: 1003, 503, 1004" << std::endl;
  need(stallUntil(errors), "an error");
  std::cout << "a stall for good: " << heard.order(errors).front() << std::endl;
}
