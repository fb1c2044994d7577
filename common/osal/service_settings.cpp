#include "common/osal/service_settings.h"

#include <arpa/inet.h>
#include <json/json.h>

#include <cstdlib>
#include <fstream>
#include <optional>

#include "common/osal/product_folders.h"

namespace {

constexpr const char* kSettingsFile = "services.json";
constexpr std::string_view kHttp = "http://";
constexpr std::string_view kHttps = "https://";

// An empty object when there is no file, nothing when there is a damaged one.
std::optional<Json::Value> ReadSettings() {
  std::ifstream file(FolderPath(ProductFolder::kConfig) / kSettingsFile);
  Json::Value settings(Json::objectValue);
  if (!file) return settings;
  try {
    file >> settings;
  } catch (const Json::Exception&) {
    return std::nullopt;
  }
  return settings.isObject() ? std::optional(settings) : std::nullopt;
}

std::optional<std::string> Setting(const Json::Value& settings, const char* group,
                                   const char* name) {
  if (!settings[group].isObject() || !settings[group][name].isString()) return std::nullopt;
  return settings[group][name].asString();
}

std::string CommonAddress() {
  const char* address = std::getenv("MIRVO_SERVICE");
  return address ? address : "";
}

// Host and port of an address that has a scheme.
std::string Authority(const std::string& url) {
  const size_t begin = url.find("://") + 3;
  return url.substr(begin, url.find_first_of("/?#", begin) - begin);
}

bool IsLoopback(const std::string& authority) {
  // Only digits count as the port: in "localhost:1@elsewhere" the first word is a user's name.
  const size_t last = authority.find_last_not_of("0123456789");
  const bool hasPort = last != authority.npos && authority[last] == ':';
  const std::string host = hasPort ? authority.substr(0, last) : authority;
  if (host == "localhost" || host == "[::1]") return true;
  in_addr address{};
  if (host.find('\0') != host.npos || inet_pton(AF_INET, host.c_str(), &address) != 1) return false;
  return ntohl(address.s_addr) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET;
}

ServiceAddress Refusal(const Service& service, const std::string& why) {
  return {"", std::string("the address of the service \"") + service.name + "\" " + why};
}

}  // namespace

ServiceAddress AddressOf(const Service& service) {
  const std::optional<Json::Value> settings = ReadSettings();
  if (!settings) return Refusal(service, std::string("is unknown: damaged ") + kSettingsFile);

  std::string base = Setting(*settings, "addresses", service.name).value_or("");
  if (base.empty()) base = CommonAddress();
  if (base.empty()) return Refusal(service, std::string("is not set in ") + kSettingsFile);

  if (base.find("://") == std::string::npos) base.insert(0, kHttps);
  if ((!base.starts_with(kHttp) && !base.starts_with(kHttps)) || Authority(base).empty()) {
    return Refusal(service, "is no http or https address");
  }
  if (service.getsUserTokens && !IsSafeForTokens(base)) {
    return Refusal(service, "must be https, as it is handed the user's tokens");
  }
  base.erase(base.find_last_not_of('/') + 1);
  return {base, ""};
}

std::string ValueOf(const ServiceKey& key) {
  const std::optional<Json::Value> settings = ReadSettings();
  return settings ? Setting(*settings, "keys", key.name).value_or(key.builtIn) : key.builtIn;
}

bool AreServiceSettingsDamaged() { return !ReadSettings(); }

bool IsSafeForTokens(const std::string& url) {
  return url.starts_with(kHttps) || (url.starts_with(kHttp) && IsLoopback(Authority(url)));
}
