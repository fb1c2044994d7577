/*
 * Runs all registrations behind one once_flag: later calls do nothing, and a call that comes while
 * the first is still at work waits for it, so on return everything is registered.
 */
#include "media/modules/playback/media_modules.h"

#include <mutex>

#include "media/component/actions/manager_actions_client.h"
#include "media/component/speed/audio_speed_component.h"
#include "media/modules/consumer/consumers.h"
#include "media/modules/decoder/decoders.h"
#include "media/modules/sourcer/sourcers.h"
#include "media/modules/subtitle/subtitle_manager.h"
#include "media/streams/setup/register_all.h"

void RegisterMediaModules() {
  static std::once_flag registered;
  std::call_once(registered, [] {
    streams::av_register_all();
    RegisterSourcers();
    RegisterDecoders();
    RegisterOutputConsumers();
    RegisterAudioSpeedComponent();
    RegisterSubtitles();
    CManagerActionsClient::Install();
  });
}
