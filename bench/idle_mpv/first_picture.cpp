/*
 * Drives libmpv directly for two timings: from loading an address to the first frame that is
 * ready, and from an exact seek until playback restarts. Each starts a player of its own with the
 * same options but another video output. The timed commands are sent asynchronously, and the wait
 * is for events or for the render context's update callback. A step that fails throws, and the
 * owning pointers then end the player.
 */
#include "bench/idle_mpv/first_picture.h"

#include <mpv/client.h>
#include <mpv/render.h>

#include <algorithm>
#include <memory>
#include <semaphore>
#include <stdexcept>
#include <thread>

using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;
using Changes = std::counting_semaphore<>;

// With idle the player stays alive without a file, which TimeToFirstPicture relies on when it
// waits for the idle event.
constexpr std::pair<const char*, const char*> kOptions[] = {
    {"ao", "null"}, {"idle", "yes"}, {"ytdl", "no"}, {"load-scripts", "no"}};

void require(bool done, const char* failure) {
  if (!done) throw std::runtime_error(failure);
}

using Player = std::unique_ptr<mpv_handle, decltype(&mpv_terminate_destroy)>;

Player StartPlayer(const char* videoOutput) {
  Player player(mpv_create(), mpv_terminate_destroy);
  require(player != nullptr, "there is no player");
  for (const auto& [name, value] : kOptions) mpv_set_option_string(player.get(), name, value);
  mpv_set_option_string(player.get(), "vo", videoOutput);
  require(mpv_initialize(player.get()) >= 0, "the player does not start");
  return player;
}

void awaitEvent(const Player& player, mpv_event_id awaited) {
  for (;;) {
    // After 20 s without an event mpv_wait_event returns MPV_EVENT_NONE, so the limit holds
    // between two events and not for the whole wait.
    const mpv_event_id event = mpv_wait_event(player.get(), 20)->event_id;
    require(event != MPV_EVENT_NONE && event != MPV_EVENT_SHUTDOWN, "an event does not come");
    if (event == awaited) return;
  }
}

}  // namespace

std::chrono::microseconds TimeToFirstPicture(const char* address) {
  const Player player = StartPlayer("libmpv");

  Changes changes(0);
  char software[] = MPV_RENDER_API_TYPE_SW;
  mpv_render_param parameters[] = {{MPV_RENDER_PARAM_API_TYPE, software},
                                   {MPV_RENDER_PARAM_INVALID, nullptr}};
  mpv_render_context* context = nullptr;
  require(mpv_render_context_create(&context, player.get(), parameters) >= 0, "it can't draw");
  // Declared after the player and the semaphore, so it is freed before both: libmpv wants the
  // context gone before its core, and the callback uses the semaphore.
  const std::unique_ptr<mpv_render_context, decltype(&mpv_render_context_free)> window(
      context, mpv_render_context_free);
  // The callback may come on a thread of libmpv and must not call its API, so it only releases the
  // semaphore.
  mpv_render_context_set_update_callback(
      context, [](void* self) { static_cast<Changes*>(self)->release(); }, &changes);
  awaitEvent(player, MPV_EVENT_IDLE);

  const Clock::time_point start = Clock::now();
  const char* load[] = {"loadfile", address, nullptr};
  require(mpv_command_async(player.get(), 0, load) >= 0, "it does not load");
  // An update need not bring a frame, so the flag decides; each round has its own 20 s.
  do require(changes.try_acquire_for(20s), "no picture comes");
  while (!(mpv_render_context_update(context) & MPV_RENDER_UPDATE_FRAME));
  return std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start);
}

std::chrono::microseconds TimeToSeek(const char* address, const std::vector<std::string>& seconds) {
  const Player player = StartPlayer("null");
  const char* load[] = {"loadfile", address, nullptr};
  require(mpv_command(player.get(), load) >= 0, "it does not load");
  // Loading ends with this event too. It has to be consumed here, or the first seek would seem to
  // be over at once.
  awaitEvent(player, MPV_EVENT_PLAYBACK_RESTART);
  std::vector<std::chrono::microseconds> times;
  for (const std::string& target : seconds) {
    std::this_thread::sleep_for(300ms);
    const Clock::time_point start = Clock::now();
    const char* seek[] = {"seek", target.c_str(), "absolute+exact", nullptr};
    require(mpv_command_async(player.get(), 0, seek) >= 0, "it does not seek");
    awaitEvent(player, MPV_EVENT_PLAYBACK_RESTART);
    times.push_back(std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start));
  }
  std::ranges::sort(times);
  // For an even number this is the upper of the two middle ones, index 2 of 4. The list of seconds
  // must not be empty, or at throws.
  return times.at(times.size() / 2);
}
