/*
 * Keeps settings in a persistent and a local JSON root; the getValue functions look in the local
 * one first. Text from callers and files is parsed, and its scalar members go into one of the
 * roots, except that decoder capabilities are merged with the stored ones. A caller's update then
 * makes sure that an H264 decoder is left, saves if asked and calls the listeners. One plain mutex
 * guards both roots, and functions that take it must not be called with it held. Listeners run
 * under a lock of their own, after that mutex is released.
 */
#include "media/configcenter/manager/config_manager_center.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "common/osal/product_folders.h"
#include "common/osal/zud_log.h"
#include "media/configcenter/manager/capability.h"
#include "media/configcenter/manager/config_json.h"
#include "media/configcenter/manager/video_decoder_capability.h"

namespace {
constexpr const char* kTag = kConfigManagerTag;
constexpr const char* kDefaultReadWritePath = "configmanager.json";
constexpr const char* kDefaultReadOnlyPath = "products_config.json";
constexpr const char* kDefaultSection = "default_Unknown";
constexpr const char* kConfiguredMark = "cc_configured";
constexpr const char* kDeviceTypeKey = "system_device_type";

struct Device {
  std::string_view model;
  const char* config;  // JSON: decoder capabilities and the device type
  const char* fallbackSection;
};
// Hardware whose decoders we know. A computer names no model, and we ship for nothing else yet.
constexpr std::array<Device, 0> kDevices{};

struct H264Default {
  const char* key;
  const char* capability;
};
constexpr H264Default kHardwareH264 = {"hw_video_dec_h264", "enable:1,width:1920,height:1080"};
constexpr H264Default kSoftwareH264 = {"sw_video_dec_h264", "enable:1,width:640,height:480"};

std::string pathOr(const char* given, const char* defaultName) {
  return given ? given : (FolderPath(ProductFolder::kConfig) / defaultName).string();
}

bool isScalar(const Json::Value& value) {
  return value.isString() || value.isBool() || value.isNumeric();
}

// A missing member reads as null and so gives an empty text, just like a member of another kind.
std::string textOf(const Json::Value& value) { return value.isString() ? value.asString() : ""; }

// Unlike the subscript of a writable value, this never adds the member.
const Json::Value& member(const Json::Value& object, const std::string& name) {
  return object[name];
}

// The value must fit the type: 5000000000 can be read as kInt64 but not as kInt32, while 2 can be
// read as either and as kFloat. Text is never converted to a number.
std::optional<ConfigValue> readAs(ConfigType type, const Json::Value& value) {
  if (type == ConfigType::kBool && value.isBool()) return value.asBool();
  if (type == ConfigType::kInt32 && value.isInt()) return value.asInt();
  if (type == ConfigType::kInt64 && value.isInt64()) return value.asInt64();
  if (type == ConfigType::kFloat && value.isNumeric()) return value.asFloat();
  if (type == ConfigType::kText && value.isString()) return value.asString();
  return std::nullopt;
}

// Integers are tested from narrow to wide, because a value that fits 32 bits passes the wider
// tests too.
void dumpMember(const char* name, const Json::Value& value) {
  if (value.isBool()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s: %s\n", name, value.asBool() ? "true" : "false");
  } else if (value.isInt()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s: %d\n", name, value.asInt());
  } else if (value.isInt64()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s: %lld\n", name, static_cast<long long>(value.asInt64()));
  } else if (value.isNumeric()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s:%fLF", name, value.asDouble());
  } else if (value.isString()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s: %s\n", name, value.asCString());
  } else {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s@#$&*~", name);
  }
}

void dumpMembers(const Json::Value& root) {
  for (const std::string& name : root.getMemberNames()) dumpMember(name.c_str(), root[name]);
}
}  // namespace

ConfigManagerCenter::ConfigManagerCenter(const char* readWritePath, const char* readOnlyPath)
    : mReadWritePath(pathOr(readWritePath, kDefaultReadWritePath)),
      mReadOnlyPath(pathOr(readOnlyPath, kDefaultReadOnlyPath)) {
  ZudLogPrint(LOG_ALWAYS, kTag, "ConfigManagerCenter::ConfigManagerCenter");
  ZudLogPrint(LOG_ERROR, kTag, "ConfigManagerCenter::ConfigManagerCenter:path=%s,path_ro=%s",
              mReadWritePath.c_str(), mReadOnlyPath.c_str());

  // A file that is missing, broken or not writable must not keep the player from starting.
  const DeviceSections sections = loadDeviceConfig();
  // The order decides who wins: this file overrides the device table, and the read-only file's
  // section overrides both. Decoder capabilities are merged instead.
  loadConfigFile(mReadWritePath);
  loadConfigFile(mReadOnlyPath, sections);
  // Comes before the save, so that a default decoder put back here reaches the file as well.
  reloadH264Capability();
  saveConfigFile();
}

ConfigManagerCenter::DeviceSections ConfigManagerCenter::loadDeviceConfig() {
  const std::string model = ZudGetProperty("ro.product.model").value_or("");
  const std::string dolby = ZudGetProperty("ro.media.dolby_enable").value_or("");
  const std::string dts = ZudGetProperty("ro.media.dts_enable").value_or("");
  ZudLogPrint(LOG_VERBOSE, kTag, "Deviceflag:model=%s,dolby=%s,dts=%s,device_name=%s",
              model.c_str(), dolby.c_str(), dts.c_str(), model.c_str());

  const auto device = std::ranges::find(kDevices, model, &Device::model);
  // The table is empty, so this exit is always taken: the model's own section is tried first, then
  // "default_Unknown".
  if (device == kDevices.end()) return {model, kDefaultSection};
  applyConfigText(device->config);
  return {model, device->fallbackSection};
}

int ConfigManagerCenter::applyConfigText(const std::string& json) {
  const std::optional<Json::Value> update = parseConfigText(json);
  if (!update) return -1;
  updateConfigValue(*update, true);
  return 0;
}

int ConfigManagerCenter::loadConfigFile(const std::string& path) {
  Json::Value file;
  // kConfigOk is 0, so the condition holds for errors alone, and a failed read changes no setting.
  if (const int error = readConfigFile(path, &file)) return error;
  return updateConfigValue(file, true);
}

int ConfigManagerCenter::loadConfigFile(const std::string& path, const DeviceSections& sections) {
  Json::Value file;
  if (const int error = readConfigFile(path, &file)) return error;
  // An array parses too, but jsoncpp allows looking up names in an object only.
  if (!file.isObject()) return kConfigNotParsed;
  // The mark means that an earlier start has used this file. Applying it again would undo changes
  // that were saved to the read-write file since.
  if (file.isMember(kConfiguredMark)) return kConfigOk;

  file[kConfiguredMark] = true;
  // The mark is written before a section is looked for, so a file with no suitable section isn't
  // searched again either. If the write fails, the section is still applied now, and again at the
  // next start.
  const int saved = saveJsonFile(path, file);
  for (const std::string& name : {sections.own, sections.fallback}) {
    const Json::Value& section = member(file, name);
    // The first section that is an object wins and the other is not read. A failed write of the
    // mark stays in the answer beside the section's own errors.
    if (section.isObject()) return saved | updateConfigValue(section, true);
  }
  return saved | kConfigNotParsed;
}

int ConfigManagerCenter::saveConfigFile() {
  // Held during the write too, so two saves can't overlap and the file shows one consistent state.
  const std::scoped_lock lock(mConfigLock);
  ZudLogPrint(LOG_VERBOSE, kTag, "save config file enter");
  if (const int error = writeConfigFile(mReadWritePath, mPersistentRoot)) return error;
  ZudLogPrint(LOG_VERBOSE, kTag, "save config file leave");
  return kConfigOk;
}

int ConfigManagerCenter::saveJsonFile(const std::string& path, const Json::Value& value) {
  ZudLogPrint(LOG_VERBOSE, kTag, "save json file enter");
  if (const int error = writeConfigFile(path, value)) return error;
  ZudLogPrint(LOG_VERBOSE, kTag, "save json file leave");
  return kConfigOk;
}

int ConfigManagerCenter::updateConfig(const std::string& json, bool persist) {
  ZudLogPrint(LOG_VERBOSE, kTag, "ConfigManagerCenter::updateConfig (%s), persistance(%d).",
              json.c_str(), persist);
  if (json.empty()) return kConfigOk;
  const std::optional<Json::Value> update = parseConfigText(json);
  if (!update) return kConfigNotParsed;

  // Each of these steps takes and releases the config lock itself. It is not recursive, so holding
  // it across them would deadlock.
  int errors = updateConfigValue(*update, persist);
  errors |= reloadH264Capability();
  // Decoder capabilities change the persistent root even without `persist`. Such a change reaches
  // the file with the next save.
  if (persist) errors |= saveConfigFile();
  // No config lock is held here, so a listener may read or update settings. An update made by a
  // listener comes back to this line and runs the listeners again, so one that updates on every
  // call would never end.
  callListeners();
  ZudLogPrint(LOG_VERBOSE, kTag, "updateConfig(string) leave:err=%d", errors);
  return errors;
}

int ConfigManagerCenter::updateConfigValue(const Json::Value& update, bool persist) {
  ZudLogPrint(LOG_VERBOSE, kTag, "updateConfig json value enter");
  // An array as root has no names: it changes nothing and is no error.
  if (!update.isObject()) return kConfigOk;

  int errors = kConfigOk;
  {
    // One lock for the whole object, so getConfig can't see half of an update.
    const std::scoped_lock lock(mConfigLock);
    for (const std::string& name : update.getMemberNames()) {
      // Error bits add up, and a refused member doesn't stop those after it.
      errors |= updateMember(name, update[name], persist);
    }
    dumpConfigLocked();
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "updateConfig json value leave:err=%d", errors);
  return errors;
}

int ConfigManagerCenter::updateMember(const std::string& name, const Json::Value& value,
                                      bool persist) {
  // Null, arrays and objects are passed over without an error, so the roots hold scalars only.
  if (!isScalar(value)) return kConfigOk;
  if (isVideoDecoderKey(name)) return updateVideoCapability(name, value);

  // A persistent update leaves a local value of the same name in place, and that value goes on
  // hiding it. Removing the local one brings the persistent one back into view.
  Json::Value& root = persist ? mPersistentRoot : mLocalRoot;
  if (value.isString() && value.asString().empty()) {
    root.removeMember(name, nullptr);
  } else {
    root[name] = value;
  }
  return kConfigOk;
}

int ConfigManagerCenter::updateVideoCapability(const std::string& key, const Json::Value& value) {
  const std::string stored = textOf(member(mPersistentRoot, key));
  const std::string update = textOf(value);
  const MergedVideoCapability merged = mergeVideoCapability(stored, update);
  // The merge worked on copies, so a refusal has nothing to undo.
  if (merged.refusal != kConfigOk) {
    ZudLogPrint(LOG_WARNING, kTag,
                "VideoCapability is not updated!key=%s,old_value=%s,new_value=%s", key.c_str(),
                stored.c_str(), update.c_str());
    return merged.refusal;
  }
  mPersistentRoot[key] = merged.text;
  return kConfigOk;
}

// Puts a default back when neither H264 decoder is usable. With "TV" as device type and both keys
// absent, "hw_video_dec_h264" becomes "enable:1,width:1920,height:1080" and the answer is 8.
int ConfigManagerCenter::reloadH264Capability() {
  const std::scoped_lock lock(mConfigLock);
  for (const char* key : {kHardwareH264.key, kSoftwareH264.key}) {
    if (isUsableVideoCapability(textOf(member(mPersistentRoot, key)))) return kConfigOk;
  }

  const std::string deviceType = textOf(member(mPersistentRoot, kDeviceTypeKey));
  // A device type that is missing or no text counts as no television and gets the smaller software
  // default.
  const bool isTelevision = deviceType == "OTT" || deviceType == "TV";
  const H264Default& decoder = isTelevision ? kHardwareH264 : kSoftwareH264;
  mPersistentRoot[decoder.key] = decoder.capability;
  ZudLogPrint(LOG_WARNING, kTag, "H264 is reloade. %s:%s", decoder.key, decoder.capability);
  return kConfigH264Reinstated;
}

std::optional<std::string> ConfigManagerCenter::getConfig(const char* request) {
  if (!request) {
    const std::scoped_lock lock(mConfigLock);
    return renderConfig(mPersistentRoot);
  }

  // The request itself becomes the answer, so its values serve as defaults:
  // {"skin":"light","rate":1} with just "rate" set to 2 keeps "light" and gets 2.
  std::optional<Json::Value> answer = parseConfigText(request);
  if (!answer || !answer->isObject()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "getConfig[%s] parse null.", request);
    return std::nullopt;
  }
  {
    const std::scoped_lock lock(mConfigLock);
    for (const std::string& name : answer->getMemberNames()) {
      // Presence alone picks the root here, whatever the kind of the value. The getValue functions
      // choose by kind as well.
      const Json::Value& root = mLocalRoot.isMember(name) ? mLocalRoot : mPersistentRoot;
      if (root.isMember(name)) (*answer)[name] = root[name];
    }
  }
  // The answer is a copy by now, so it is rendered without the lock.
  std::string text = renderConfig(*answer);
  ZudLogPrint(LOG_VERBOSE, kTag, "getConfig[%s] : [%s].", request, text.c_str());
  return text;
}

void ConfigManagerCenter::getKeyValue(const std::string& name, ConfigType type,
                                      const ConfigValue& fallback, ConfigValue* value) {
  const std::scoped_lock lock(mConfigLock);
  // Checked first, because readAs gives the same empty result for an absent name as for a value of
  // the wrong kind, and only the latter takes the fallback.
  if (!mPersistentRoot.isMember(name)) return;
  ZudLogPrint(LOG_VERBOSE, kTag, "getKeyValue by (%s)", name.c_str());
  *value = readAs(type, member(mPersistentRoot, name)).value_or(fallback);
}

// `T` must be the alternative that readAs produces for `type`; with another one std::get would
// throw.
template <typename T>
bool ConfigManagerCenter::getValue(const char* operation, const std::string& name, ConfigType type,
                                   T* value) {
  ZudLogPrint(LOG_VERBOSE, kTag, "%s by (%s)", operation, name.c_str());
  const std::scoped_lock lock(mConfigLock);
  // A local value of the wrong kind doesn't end the search: with a local text "2" and a persistent
  // number 3, getValueInt answers 3.
  for (const Json::Value* root : {&mLocalRoot, &mPersistentRoot}) {
    if (const std::optional<ConfigValue> found = readAs(type, member(*root, name))) {
      *value = std::get<T>(*found);
      return true;
    }
  }
  return false;
}

bool ConfigManagerCenter::getValueBool(const std::string& name, bool* value) {
  return getValue(__func__, name, ConfigType::kBool, value);
}

bool ConfigManagerCenter::getValueInt(const std::string& name, int32_t* value) {
  return getValue(__func__, name, ConfigType::kInt32, value);
}

bool ConfigManagerCenter::getValueInt64(const std::string& name, int64_t* value) {
  return getValue(__func__, name, ConfigType::kInt64, value);
}

// Reads in float precision despite the name, so the integer 16777217 comes back as 16777216. Whole
// numbers are accepted as well as fractions.
bool ConfigManagerCenter::getValueDouble(const std::string& name, float* value) {
  return getValue(__func__, name, ConfigType::kFloat, value);
}

bool ConfigManagerCenter::getValueString(const std::string& name, std::string* value) {
  return getValue(__func__, name, ConfigType::kText, value);
}

bool ConfigManagerCenter::QueryCapability(ICapability& capability, void* argument) {
  // Called without the config lock, since a query reads its settings through the getters, which
  // take it.
  return capability.Query(*this, argument);
}

void ConfigManagerCenter::addUpdateListener(UpdateListener listener) {
  const std::scoped_lock lock(mListenerLock);
  // Duplicates are kept: a listener added twice runs twice per update, and one removal takes out
  // both.
  mListeners.push_back(listener);
}

void ConfigManagerCenter::removeUpdateListener(UpdateListener listener) {
  // Waits while another thread is running the listeners, so the caller can rely on the removed one
  // having finished.
  const std::scoped_lock lock(mListenerLock);
  std::erase(mListeners, listener);
}

void ConfigManagerCenter::callListeners() {
  const std::scoped_lock lock(mListenerLock);
  // Adding or removing a listener from inside one would invalidate this loop's iterators, and the
  // recursive lock wouldn't prevent it.
  for (const UpdateListener listener : mListeners) {
    if (listener) listener();
  }
}

void ConfigManagerCenter::dumpConfig() {
  const std::scoped_lock lock(mConfigLock);
  dumpConfigLocked();
}

// Apart from dumpConfig because updateConfigValue calls it with the lock already held.
void ConfigManagerCenter::dumpConfigLocked() const {
  ZudLogPrint(LOG_VERBOSE, kTag, "============================\n");
  dumpMembers(mPersistentRoot);
  ZudLogPrint(LOG_VERBOSE, kTag, ">>>localConfig:\n");
  dumpMembers(mLocalRoot);
  ZudLogPrint(LOG_VERBOSE, kTag, "============================\n");
}
