#pragma once

#include "app/PlayCenter/cast_support/client_object.h"

// What renderers are told about a video, by the casting switches.

// The end of a tagged URL. It fills the renderer's encodeManufacture.
QString castUrlTag(MXCoreMultiScreenDevice& renderer, const QString& appVersion, int32_t sequence);

// One line of DIDL-Lite. `video` is the engine's videoInfoDic. Nothing is escaped here: the control
// point sees to the ampersands.
QString castMetadata(const MXCoreMultiScreenDevice& renderer, const QString& url,
                     const QString& title, const QVariantMap& video, const QString& appVersion);
