/*
 * Frees FFmpeg codec contexts for their smart pointer and tells from the source's options whether
 * playback is live.
 */
#include "media/modules/subtitle/subtitle_common.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

void CodecContextDeleter::operator()(AVCodecContext* context) const {
  avcodec_free_context(&context);
}

bool ParserHeaders(ZudGeneralConfig* config, const char* tag) {
  const AMessage& options = Query<IConfigEnvContext>(config)->GetSourceContext()->options;
  // Stays 0, which means not live, when the option is missing.
  int32_t liveType = 0;
  if (options.findInt32("datasource_live_type", &liveType))
    ZudLogPrint(LOG_VERBOSE, tag, "ParserHeaders: source live type is %d.", liveType);
  return liveType > 0;
}
