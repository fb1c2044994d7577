/*
 * Registers the playback consumers, the snapshot consumer once for pictures and once for sound,
 * and the maker of file outputs. Entries go in by address, so they must stay alive.
 */
#include "media/modules/consumer/consumers.h"

#include "media/modules/consumer/audio_consumer.h"
#include "media/modules/consumer/file_out_hal.h"
#include "media/modules/consumer/snapshot_consumer.h"
#include "media/modules/consumer/video_consumer.h"

void RegisterOutputConsumers() {
  RegisterModule(KIND_CONSUMER, &CModuleHALVideoConsumer::kEntry);
  RegisterModule(KIND_CONSUMER, &CModuleHALAudioConsumer::kEntry);
  RegisterModule(KIND_CONSUMER, &CModuleSnapshotConsumer::kVideoEntry);
  RegisterModule(KIND_CONSUMER, &CModuleSnapshotConsumer::kAudioEntry);
  RegisterFileOutHal(CFileOutHAL::Create);
}
