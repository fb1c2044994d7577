#include "app/ComponentCenter/network/service_call.h"

#include "sdk/values/safe_value.h"

QString serviceUrl(const Service& service, const QString& path) {
  const ServiceAddress address = AddressOf(service);
  if (!address) qWarning("%s", address.error.c_str());
  return QString::fromStdString(address.base) + path;
}

QString serviceKey(const ServiceKey& key) { return QString::fromStdString(ValueOf(key)); }

std::chrono::milliseconds timeoutOf(double seconds) {
  return std::chrono::milliseconds(MVHD_asInt(seconds * 1000));
}

void logFailure(const char* name, const ServiceError& error) {
  if (error) qInfo("%s failure:%s", name, qUtf8Printable(error->description()));
}

OnlineConfigSource* OnlineConfigSource::sharedInstance() {
  static auto* source = new OnlineConfigSource;
  return source;
}
