#include "player/playerengine/playinfo/play_service.h"

#include "common/osal/clock_time.h"
#include "common/osal/product_folders.h"
#include "common/osal/service_settings.h"
#include "common/osal/whole_file.h"
#include "common/xo/util/client_key.h"
#include "common/xo/util/host_identity.h"
#include "common/xo/util/paths.h"
#include "common/xo/util/support_helpers.h"
#include "player/playerengine/base/engine_codes.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kClientCode[] = "03020101";

std::string clientKey(const xo::utils::signed_values& values) {
  const std::filesystem::path program = xo::utils::get_executable_image_full_name();
  const std::string key = xo::utils::make_client_key(program.parent_path(), values);
  if (xo::utils::is_client_key(key)) return key;
  // The next start finds this file, and reports the library's failure.
  if (key != xo::utils::kNoSigningLibrary) {
    std::ignore = WriteWholeFile(FolderPath(ProductFolder::kData) / "UCSF", "");
  }
  return ValueOf(service_keys::kFallbackClientKey);
}

QVariantMap parametersOf(const HLPPlayService::Query& query) {
  const xo::utils::signed_values values{.clientCode = kClientCode,
                                        .clientIp = xo::utils::get_local_ip(),
                                        .timeStamp = std::to_string(WallMs() / 1000),
                                        .deviceId = SystemInfor::peerid(),
                                        .vid = query.id.toStdString()};
  const std::pair<const char*, std::string> fields[] = {
      {query.sequence.isNull() ? "vid" : "showid", values.vid},
      {"ccode", values.clientCode},
      {"client_ip", values.clientIp},
      {"client_ts", values.timeStamp},
      {"ztid", values.deviceId},
      {"ckey", clientKey(values)},
      {"mac", SystemInfor::address()},
      {"app_ver", SystemInfor::appVersion()},
      {"os_ver", SystemInfor::sysVersion()},
      {"rid", SystemInfor::randomID()},
      {"pid", "MirvoOfficial"}};
  QVariantMap parameters;
  for (const auto& [name, value] : fields) parameters[name] = QString::fromStdString(value);
  if (!query.sequence.isNull()) parameters["sequence"] = query.sequence;
  if (!query.password.isEmpty()) parameters["password"] = md5Digest(query.password);
  return parameters;
}

http::Error unreadableAnswer() {
  return {HLPPlayService::kCannotParseResponse, "The answer holds no play information"};
}

int refusalIn(const QVariant& answer, const QVariant& data) {
  const int code = MVHD_intValueForKey(MVHD_safeObjectForKey(data, "error"), "code");
  if (code != 0) return code > 0 ? -code : code;
  const int outerCode = MVHD_intValueForKey(MVHD_safeObjectForKey(answer, "e"), "code");
  if (outerCode < 0) return outerCode;
  const bool cannot =
      MVHD_stringValueForKey(MVHD_safeObjectForKey(data, "trial"), "type") == "cannot";
  return cannot ? kEndMustBeBought : 0;
}

}  // namespace

void HLPPlayService::readAnswer(const QVariant& answer, PlayInfoExchange& exchange) {
  const QVariant data = MVHD_dictionaryValueForKey(answer, "data");
  exchange.data = data.toMap();
  exchange.refusal = refusalIn(answer, data);
  if (!data.isValid() && exchange.refusal == 0) exchange.error = unreadableAnswer();
}

http::Operation HLPPlayService::request(const Query& query,
                                        std::function<void(PlayInfoExchange)> done) {
  PlayInfoExchange asked;
  asked.vid = query.id;
  const ServiceAddress address = AddressOf(services::kPlayInfo);
  if (query.id.isEmpty() || !address) {
    asked.error = {http::kBadUrl, address ? "No video id" : QString::fromStdString(address.error)};
    const http::Operation operation;
    kit::postToMain([operation, asked, done] {
      if (!operation.isCancelled()) done(asked);
    });
    return operation;
  }

  const QString url = QString::fromStdString(address.base) + "/ups/get.json";
  asked.request = {.url = http::withQuery(url, parametersOf(query)),
                   .timeout = longestSilence,
                   .usesCookies = true,
                   .decodesJson = true};
  const auto finish = [asked, done, start = SteadyMs()](const http::Error* error,
                                                        const http::Response& response) {
    PlayInfoExchange exchange = asked;
    exchange.response = response;
    exchange.milliseconds = SteadyMs() - start;
    if (error) {
      exchange.error = error->code == http::kNotJson ? unreadableAnswer() : *error;
    } else {
      readAnswer(response.json, exchange);
    }
    done(std::move(exchange));
  };
  return http::send(
      asked.request, [finish](const http::Response& response) { finish(nullptr, response); },
      [finish](const http::Error& error, const http::Response& response) {
        finish(&error, response);
      });
}
