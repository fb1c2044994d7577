#pragma once

#include "sdk/http/http_client.h"

// How content pages are asked for. Main thread only.

// Whether the setting "CMSPre" is a true number.
bool usesPreReleaseContent();
QString contentServiceUrl();
// Who asks, as JSON text: the parameter "systemInfo".
QString contentServiceClient();
http::Request contentRequest(const QVariantMap& parameters);
