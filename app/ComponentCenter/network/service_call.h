#pragma once

#include <QVariant>

#include <functional>
#include <optional>

#include "common/osal/service_settings.h"
#include "sdk/http/http_client.h"

// What the service clients share. Their callbacks run on the main loop, and may be empty. An
// argument is absent when it is the null text; an empty one is present.

using ServiceError = std::optional<http::Error>;
// Some failures come without an error.
using ServiceFailure = std::function<void(const ServiceError& error)>;
using DictionarySuccess = std::function<void(const QVariantMap& answer)>;

// Without an address that is logged, and a request for the URL fails.
QString serviceUrl(const Service& service, const QString& path = {});
QString serviceKey(const ServiceKey& key);
std::chrono::milliseconds timeoutOf(double seconds);

// Logs "NAME failure:ERROR", if there is an error.
void logFailure(const char* name, const ServiceError& error);

// The online configuration belongs to the application's shell, which fills this in at start-up.
// Until then nothing is known. Main thread only.
struct OnlineConfigSource {
  static OnlineConfigSource* sharedInstance();

  std::function<QVariant(const QString& key)> configWithKey = [](auto&) { return QVariant(); };
  std::function<QVariant()> priAsn = [] { return QVariant(); };
  std::function<QVariant()> priLoc = [] { return QVariant(); };
};
