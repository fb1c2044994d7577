#include "media/configcenter/manager/config_json.h"

#include <json/reader.h>
#include <json/writer.h>

#include "common/osal/whole_file.h"
#include "media/configcenter/manager/config_manager_center_interface.h"

// The successor of Json::Reader refuses duplicate names in strict mode; our callers may send them.
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

namespace {
std::optional<Json::Value> parse(const std::string& text, const Json::Features& features) {
  // Comments would travel with their values into the saved file, which must stay plain JSON.
  constexpr bool kKeepComments = false;
  try {
    Json::Value value;
    if (!Json::Reader(features).parse(text, value, kKeepComments)) return std::nullopt;
    return value;
  } catch (const Json::Exception&) {  // nested too deeply
    return std::nullopt;
  }
}
}  // namespace

std::optional<Json::Value> parseConfigText(const std::string& text) {
  return parse(text, Json::Features::strictMode());
}

std::string renderConfig(const Json::Value& value) { return Json::StyledWriter().write(value); }

int readConfigFile(const std::string& path, Json::Value* value) {
  const std::optional<std::string> text = ReadWholeFile(path);
  if (!text) return kConfigNotReadable;
  std::optional<Json::Value> parsed = parse(*text, Json::Features::all());
  if (!parsed) return kConfigNotParsed;
  *value = std::move(*parsed);
  return kConfigOk;
}

int writeConfigFile(const std::string& path, const Json::Value& value) {
  return WriteWholeFile(path, renderConfig(value)) ? kConfigOk : kConfigNotWritable;
}
