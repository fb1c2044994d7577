#include "service/texts.h"

#include <json/json.h>

#include <algorithm>
#include <cstdio>
#include <sstream>

#include "common/osal/ascii_text.h"
#include "common/osal/hex_text.h"
#include "common/xo/util/md5.h"

namespace service {
namespace {

Json::Value parsed(const std::string& text) {
  Json::Value value;
  try {
    std::istringstream(text) >> value;
  } catch (const Json::Exception&) {
    return {};
  }
  return value;
}

}  // namespace

std::string md5Text(std::string_view text) {
  using xo::crypt::MD5;
  std::string digest(MD5::kDigestSize, '\0');
  MD5::digest(reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()),
              reinterpret_cast<unsigned char*>(digest.data()));
  return LowerCase(HexText(digest));
}

int32_t numberOf(std::string_view text) {
  return 1 + std::stoi(md5Text(text).substr(0, 7), nullptr, 16);
}

std::string jsonText(const Json::Value& value) {
  Json::StreamWriterBuilder style;
  style["indentation"] = "";
  style["emitUTF8"] = true;
  style["precision"] = 12;
  return Json::writeString(style, value);
}

Json::Value jsonObject(const std::string& text) {
  Json::Value value = parsed(text);
  return value.isObject() ? value : Json::objectValue;
}

void complain(std::string line) {
  std::ranges::replace_if(
      line, [](unsigned char c) { return c < ' '; }, '?');
  std::fprintf(stderr, "mirvo_service: %s\n", line.c_str());
}

}  // namespace service
