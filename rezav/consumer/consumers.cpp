/*
 * Registers the video and audio output modules as consumers, and the factory that creates the file
 * output.
 */
#include "rezav/consumer/consumers.h"

#include "rezav/consumer/audio_consumer.h"
#include "rezav/consumer/file_out_hal.h"
#include "rezav/consumer/video_consumer.h"

void RegisterOutputConsumers() {
  RegisterModule(KIND_CONSUMER, &CModuleHALVideoConsumer::kEntry);
  RegisterModule(KIND_CONSUMER, &CModuleHALAudioConsumer::kEntry);
  RegisterFileOutHal(CFileOutHAL::Create);
}
