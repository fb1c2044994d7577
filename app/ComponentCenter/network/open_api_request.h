#pragma once

#include "app/ComponentCenter/network/open_api_params.h"
#include "sdk/http/http_client.h"

// The HTTP request for a list that is signed already: all in the URL, no cookies, a JSON answer.
http::Request openApiRequest(const V3_Param_Helper& list, const QString& query, double timeout);

// Only a dictionary with an entry is.
bool isUsableAnswer(const QVariant& answer);
