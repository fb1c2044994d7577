#include "media/rezav/config/playback_config_xml.h"

#include <algorithm>
#include <optional>

#include "common/osal/zud_log.h"

namespace {

using List = CPlaybackConfigXML::List;

// Nothing when one of them has no value or is not among `allowed`.
std::optional<List> ReadAttributes(const char* const* attributes,
                                   std::initializer_list<std::string_view> allowed) {
  List values;
  for (; attributes && attributes[0]; attributes += 2) {
    if (!attributes[1] || std::ranges::count(allowed, attributes[0]) == 0) return std::nullopt;
    values[attributes[0]] = attributes[1];
  }
  return values;
}

bool SetLogLevel(std::string ZudLogConfig::*level, const char* const* attributes) {
  const auto values = ReadAttributes(attributes, {"name"});
  if (!values || values->empty()) return false;
  ZudLogChangeConfig([&](ZudLogConfig& config) { config.*level = values->at("name"); });
  return true;
}

bool AddLogTag(const char* const* attributes) {
  const auto values = ReadAttributes(attributes, {"name", "name2", "name3"});
  if (!values) return false;
  std::vector<std::string> group;
  for (const auto& [name, value] : *values) group.push_back(value);
  ZudLogChangeConfig([&](ZudLogConfig& config) { config.moduleTags.push_back(group); });
  return true;
}

bool AddEntry(List& list, const char* const* attributes) {
  const auto values = ReadAttributes(attributes, {"name", "value"});
  if (!values || values->size() != 2) return false;
  const std::string& name = values->at("name");
  const std::string& value = values->at("value");
  if (const auto old = list.find(name); old != list.end()) {
    ZudLogPrint(LOG_INFO, kNoTag, "FuncConfig name=%s, old value=%s replaced by new value=%s",
                name.c_str(), old->second.c_str(), value.c_str());
  }
  list[name] = value;
  return true;
}

void DumpLogConfig() {
  const ZudLogConfig config = ZudLogGetConfig();
  ZudLogPrint(LOG_VERBOSE, kNoTag, "gLogConfigGobal, level:%s", config.level.c_str());
  ZudLogPrint(LOG_VERBOSE, kNoTag, "gLogConfigModule, level:%s", config.moduleLevel.c_str());
  ZudLogPrint(LOG_VERBOSE, kNoTag, "gLogConfigComponent, value:%d", config.components);
  for (int index = 0; const auto& group : config.moduleTags) {
    ZudLogPrint(LOG_VERBOSE, kNoTag, "gLogConfigModule, Item:%d", index++);
    for (const std::string& tag : group)
      ZudLogPrint(LOG_VERBOSE, kNoTag, "gLogConfigModule, logtag:%s", tag.c_str());
  }
}

void DumpList(LogLevel level, const char* title, const List& list) {
  for (int index = 0; const auto& [name, value] : list) {
    ZudLogPrint(level, kNoTag, "%s(%d), name=%s, value=%s", title, index++, name.c_str(),
                value.c_str());
  }
}

void SetFileLoaded(bool loaded) {
  ZudLogChangeConfig([&](ZudLogConfig& config) { config.fileLoaded = loaded; });
}

bool IsFileWanted() {
  const auto value = ZudGetProperty("debug.didozeviz.open.pbxml");
  if (!value) {
    ZudLogPrint(LOG_INFO, kNoTag, "Prop debug.didozeviz.open.pbxml not set.");
    return false;
  }
  ZudLogPrint(LOG_INFO, kNoTag, "Get prop debug.didozeviz.open.pbxml: %s.", value->c_str());
  return *value == "1";
}

}  // namespace

const CPlaybackConfigXML::Section CPlaybackConfigXML::kSections[] = {
    {State::kTop, "LogConfig", State::kLog},
    {State::kTop, "FuncConfig", State::kFunc},
    {State::kTop, "PriConfig", State::kPri},
    {State::kTop, "ParamConfig", State::kParam},
    {State::kTop, "MiscConfig", State::kMisc},
    {State::kLog, "LogConfigModule", State::kLogModule},
    {State::kLog, "LogConfigGobal", State::kLogGlobal},
};

Owned<CPlaybackConfigXML> CPlaybackConfigXML::Create() {
  SetFileLoaded(false);
  return Owned<CPlaybackConfigXML>(new (std::nothrow) CPlaybackConfigXML);
}

int32_t CPlaybackConfigXML::Init() {
  mParseError = ME_OK;
  ZudLogLoadProperties();
  return ME_OK;
}

void CPlaybackConfigXML::Dump() {
  ZudLogPrint(LOG_VERBOSE, kNoTag, "CPlaybackConfigXML::Dump");
  DumpLogConfig();
  DumpList(LOG_VERBOSE, "mFuncConfig", mFuncConfig);
  ZudLogPrint(LOG_ALWAYS, kNoTag, "DidOzeviz PriConfig for codec:");
  DumpList(LOG_ALWAYS, "mPriConfig", mPriConfig);
  DumpList(LOG_VERBOSE, "mParamConfig", mParamConfig);
  DumpList(LOG_VERBOSE, "mMiscConfig", mMiscConfig);
}

CPlaybackConfigXML::File CPlaybackConfigXML::OpenConfigFile() {
  static constexpr struct {
    const char* path;
    const char* origin;
  } kPlaces[] = {
      {"/data/data/com.ostrel.didozeviz.service/files/pb.xml", "release service"},
      {"/data/data/com.ostrel.didozeviz.debugservice/files/pb.xml", "debug service"},
      {"pb.xml", "sdcard"},
  };
  if (!IsFileWanted()) return {nullptr, fclose};
  for (const auto& [path, origin] : kPlaces) {
    File file(fopen(path, "re"), fclose);
    if (!file) continue;
    ZudLogPrint(LOG_VERBOSE, kNoTag, "Succssfully open pb configuration xml file from %s.", origin);
    SetFileLoaded(true);
    return file;
  }
  ZudLogPrint(LOG_WARNING, kNoTag, "Unable to open pb configuration xml file.");
  return {nullptr, fclose};
}

void CPlaybackConfigXML::OnStartElement(std::string_view element, const char* const* attributes) {
  if (mParseError != ME_OK) return;
  ++mDepth;
  for (const Section& section : kSections) {
    if (section.outer != mState || section.element != element) continue;
    mState = section.inner;
    return;
  }
  if (!ReadElement(element, attributes)) mParseError = ME_MALFORMED;
}

void CPlaybackConfigXML::OnEndElement(std::string_view element) {
  if (mParseError != ME_OK) return;
  --mDepth;
  for (const Section& section : kSections) {
    if (section.inner != mState || section.element != element) continue;
    mState = section.outer;
    return;
  }
}

bool CPlaybackConfigXML::ReadElement(std::string_view element, const char* const* attributes) {
  const auto is = [&](State state, std::string_view name) {
    return mState == state && element == name;
  };
  if (is(State::kLogModule, "LogLevel")) return SetLogLevel(&ZudLogConfig::moduleLevel, attributes);
  if (is(State::kLogModule, "LogTag")) return AddLogTag(attributes);
  if (is(State::kLogGlobal, "LogLevel")) {
    ZudLogPrint(LOG_VERBOSE, kNoTag, "DoAddLogConfigGobalLevel");
    return SetLogLevel(&ZudLogConfig::level, attributes);
  }
  if (is(State::kFunc, "FuncConfigTag")) return AddEntry(mFuncConfig, attributes);
  if (is(State::kPri, "PriConfigTag")) return AddEntry(mPriConfig, attributes);
  if (is(State::kParam, "ParamConfigTag")) return AddEntry(mParamConfig, attributes);
  if (is(State::kMisc, "MiscConfigTag")) return AddEntry(mMiscConfig, attributes);
  return true;
}
