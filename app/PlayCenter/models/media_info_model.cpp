/*
 * Tells whether a video is a trial, and picks the stream that comes nearest to a wanted quality
 * and language.
 */
#include "app/PlayCenter/models/media_info_model.h"

#include "app/PlayCenter/video_tools/quality_tool.h"
#include "sdk/values/safe_value.h"

bool UpsMediaInfoModel::isTrial() const { return MVHD_asDouble(trialTime) > 0; }

QVariantMap chooseStream(const QVariantList& streams, const QString& qualityParam,
                         const QString& langCode) {
  QVariant chosen = streams.value(0);
  for (const QVariant& stream : streams) {
    const QString type = MVHD_stringValueForKey(stream, "stream_type");
    // A later match replaces an earlier one until the language fits too, hence the last of the
    // quality remains.
    if (type.isNull() || VideoQualityTool::stream2QualityParam(type) != qualityParam) continue;
    chosen = stream;
    const QString language = MVHD_stringValueForKey(stream, "audio_lang");
    if (!language.isNull() && language == langCode) break;
  }
  return chosen.toMap();
}
