/*
 * Registers the parts that playback is built from, at most once per process however often it is
 * called.
 */
#include "rezav/playback/media_modules.h"

#include <mutex>

#include "component/actions/manager_actions_client.h"
#include "component/speed/audio_speed_component.h"
#include "rezav/consumer/consumers.h"
#include "rezav/decoder/decoders.h"
#include "rezav/sourcer/sourcers.h"
#include "rezav/subtitle/subtitle_manager.h"

void RegisterMediaModules() {
  static std::once_flag registered;
  // Callers that arrive during the first run wait here, so each returns with everything
  // registered.
  std::call_once(registered, [] {
    RegisterSourcers();
    RegisterDecoders();
    RegisterOutputConsumers();
    RegisterAudioSpeedComponent();
    RegisterSubtitles();
    CManagerActionsClient::Install();
  });
}
