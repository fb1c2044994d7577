#pragma once

#include <QDateTime>

#include "sdk/http/http_client.h"

// How things stand in a diagnosis. These are forms in which secrets can be found and blanked.

// The local wall-clock time, written as if it were UTC; empty for an invalid date.
QString dateText(const QDateTime& date);
// "Name: value" lines.
QString headerText(const QMap<QString, QString>& headers);
// Empty for a request that was never made, and for a response that never came.
QString requestText(const http::Request& request);
QString responseText(const http::Response& response);
QString withoutSecrets(const QString& text);
