#include "player/playercore/native/native_listener.h"

#include <QStringDecoder>

#include <algorithm>

#include "player/playercore/native/software_utility.h"
#include "sdk/values/safe_value.h"

namespace {

// What holds where the service names no value of its own.
constexpr struct {
  const char* group;
  const char* key;
  const char* value;
} kDefaults[] = {
    {"network_retry_config", "enable_accurate_seek", "1"},
    {"network_retry_config", "enable_accurate_seek_duration", "2147483647"},  // every film
    {"player_engine_buffer", "buffertime_before_play", kBufferTimeBeforePlay},
};

}  // namespace

MXCoreSoftwarePlayerNotify::Target MXCoreSoftwarePlayerNotify::target() const {
  const std::scoped_lock lock(mLock);
  return mTarget;
}

void MXCoreSoftwarePlayerNotify::clearTarget() {
  Target last;  // goes after the lock
  const std::scoped_lock lock(mLock);
  last.swap(mTarget);
}

void MXCoreSoftwarePlayerNotify::notify(int what, int ext1, int ext2, const std::string& info) {
  const Target receiver = target();
  if (!receiver) return;
  QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
  const QString text = utf8(QByteArrayView(info));
  receiver->notifyCallback(what, ext1, ext2, text.isEmpty() || utf8.hasError() ? QString() : text);
}

void MXCoreSoftwarePlayerNotify::displaySubtitle(const SubtitleData* subtitle) {
  if (const Target receiver = target()) receiver->displaySubtitle(subtitle);
}

std::map<std::string, std::string> MXCoreSoftwarePlayerNotify::getConfigs(
    const std::string& group) {
  const QVariantMap switches = mSwitches.corvaCoreConfigsForGroup(group.c_str()).toMap();
  std::map<std::string, std::string> texts;
  for (const auto& [key, value] : switches.asKeyValueRange()) {
    if (const QString text = textOf(value); !text.isNull()) {
      texts.emplace(key.toStdString(), text.toStdString());
    }
  }
  for (const auto& row : kDefaults) {
    if (group == row.group) texts.emplace(row.key, row.value);
  }
  return texts;
}

std::string MXCoreSoftwarePlayerNotify::getInfo(const std::string& type, const std::string& key) {
  if (!type.starts_with("internal")) {
    const QVariant value = mSwitches.corvaCoreValueForKey(key.c_str(), type.c_str());
    if (value.isValid()) return MVHD_asString(value).toStdString();
    const auto* const row = std::ranges::find_if(
        kDefaults, [&](const auto& r) { return type == r.group && key == r.key; });
    return row != std::end(kDefaults) ? row->value : "";
  }
  if (!key.starts_with("total_memory_size")) return {};
  return std::to_string(MXCoreSoftwareUtility::getTotalMemorySize());
}
