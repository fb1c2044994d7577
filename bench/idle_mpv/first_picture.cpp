#include "bench/idle_mpv/first_picture.h"

#include <mpv/client.h>
#include <mpv/render.h>

#include <memory>
#include <semaphore>
#include <stdexcept>

using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;
using Changes = std::counting_semaphore<>;

constexpr std::pair<const char*, const char*> kOptions[] = {
    {"vo", "libmpv"}, {"ao", "null"}, {"idle", "yes"}, {"ytdl", "no"}, {"load-scripts", "no"}};

void require(bool done, const char* failure) {
  if (!done) throw std::runtime_error(failure);
}

}  // namespace

std::chrono::microseconds TimeToFirstPicture(const char* address) {
  const std::unique_ptr<mpv_handle, decltype(&mpv_terminate_destroy)> player(mpv_create(),
                                                                             mpv_terminate_destroy);
  require(player != nullptr, "there is no player");
  for (const auto& [name, value] : kOptions) mpv_set_option_string(player.get(), name, value);
  require(mpv_initialize(player.get()) >= 0, "the player does not start");

  Changes changes(0);
  char software[] = MPV_RENDER_API_TYPE_SW;
  mpv_render_param parameters[] = {{MPV_RENDER_PARAM_API_TYPE, software},
                                   {MPV_RENDER_PARAM_INVALID, nullptr}};
  mpv_render_context* context = nullptr;
  require(mpv_render_context_create(&context, player.get(), parameters) >= 0, "it can't draw");
  const std::unique_ptr<mpv_render_context, decltype(&mpv_render_context_free)> window(
      context, mpv_render_context_free);
  mpv_render_context_set_update_callback(
      context, [](void* self) { static_cast<Changes*>(self)->release(); }, &changes);
  while (mpv_wait_event(player.get(), -1)->event_id != MPV_EVENT_IDLE) continue;

  const Clock::time_point start = Clock::now();
  const char* load[] = {"loadfile", address, nullptr};
  require(mpv_command_async(player.get(), 0, load) >= 0, "it does not load");
  do require(changes.try_acquire_for(20s), "no picture comes");
  while (!(mpv_render_context_update(context) & MPV_RENDER_UPDATE_FRAME));
  return std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start);
}
