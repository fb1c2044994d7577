/*
 * Connects the streaming parts to each other and to FFmpeg, once per process. A once flag guards
 * three steps that run in order: ZudFFMpegSetUp, then the makers, then the input drivers and the
 * ds protocol.
 */
#include "media/streams/setup/register_all.h"
#include "media/rezav/utils/ffmpeg_glue.h"

#include <mutex>

#include "media/streams/bitrate/zeruvid_controller.h"
#include "media/streams/bitrate_model/ai_bitrate_controller.h"
#include "media/streams/datasource/data_source_registry.h"
#include "media/streams/datasource/ds_protocol.h"
#include "media/streams/extractor/hls_extractor.h"
#include "media/streams/hls/hls_driver.h"
#include "media/streams/hls/live_ass_driver.h"
#include "media/streams/interfaces/stream_makers.h"
#include "media/streams/slices/slice_playlist_driver.h"
#include "media/streams/speed/speed_limiter.h"

namespace streams {
namespace {

void NameMakers() {
  // Never destroyed: the cache's threads may report to it while the process ends.
  static auto* const dataSources =
      new DataSourceRegistry({{"CPeriodDataSource", CPeriodSource::create, CPeriodSource::guess}});
  StreamMakers makers;
  makers.dataSources = dataSources;
  makers.extractor = HlsExtractor::Create;
  makers.heuristicController = CZeruvidController::create;
  makers.modelController = CAIBitRateController::create;
  // SpeedLimiter is built by its constructor, so a lambda stands where the others name a create
  // function.
  makers.adaptiveSpeed = [](IDataSourceListener* port, ZudGeneralConfig* config,
                            IBufferQuery* buffer) {
    return std::make_unique<SpeedLimiter>(port, config, buffer);
  };
  SetStreamMakers(std::move(makers));
}

void RegisterFormats() {
  RegisterInputDriver(&kSlicePlaylistDriver);
  RegisterInputDriver(&kHlsDriver);
  RegisterInputDriver(&kLiveAssDriver);
  ffurl_register_protocol(&kDsProtocol);
}
}  // namespace

void av_register_all() {
  static std::once_flag registered;
  // A thread that comes while the first is still at work waits here until all three steps are
  // done, so whoever returns finds everything registered.
  std::call_once(registered, [] {
    ZudFFMpegSetUp();
    NameMakers();
    RegisterFormats();
  });
}

}  // namespace streams
