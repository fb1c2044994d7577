/*
 * Holds the channels and their second-level items, first from a JSON resource and then from the
 * online configuration if that has a usable list. The parsers return nullopt for data of the wrong
 * shape, so a bad configuration leaves the current list in place. refreshChannelViewSubject is
 * emitted only if a refresh brings a different list. The views read by index, and the lookups
 * answer an index out of range with an empty value.
 */
#include "app/MainCenter/cms_data/channel_list.h"

#include <QFile>

#include "app/ComponentCenter/network/service_call.h"
#include "app/MainCenter/cms_data/members.h"
#include "app/MainCenter/cms_data/models.h"
#include "app/NUVNotification/commands.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr char kMappingError[] = "no list of channels";

}  // namespace

std::optional<CMSChannelItemModel> CMSChannelItemModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  return CMSChannelItemModel{in.text("subtitle"), in.text("type"), in.text("channelId"),
                             in.text("url"), in.text("vvSource")};
}

// Compares only what decides the page: the address for H5, the channel id for other types. Entries
// that differ just in subtitle or vvSource count as the same page.
bool CMSChannelItemModel::hasPageOf(const CMSChannelItemModel& other) const {
  return type == other.type && (type == "H5" ? url == other.url : channelId == other.channelId);
}

std::optional<CMSChannelModel> CMSChannelModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  return CMSChannelModel{in.text("title"), modelsOf<CMSChannelItemModel>(in.list("channelItmes"))};
}

std::optional<CMSChannelDataModel> CMSChannelDataModel::initWithDictionary(const QVariant& json) {
  const QVariant data = MVHD_safeObjectForKey(json, "data");
  // Invalid data, unlike data of another kind than an array, is accepted and gives a list without
  // channels.
  if (!isDictionary(json) || (data.isValid() && !isArray(data))) return std::nullopt;
  return CMSChannelDataModel{modelsOf<CMSChannelModel>(data.toList())};
}

CMSChannelViewModel::CMSChannelViewModel(QObject* parent) : QObject(parent) {
  setupNotification();
  // Has to run before the refresh, since it overwrites the model and would replace an online list
  // with the built-in one.
  loadData();
  refreshPrismoConfigSetting();  // After a start by file the configuration has come long before.
}

void CMSChannelViewModel::setupNotification() {
  kit::Notifications::observe(commands::kPrismoRefresh, this,
                              [this](auto&) { refreshPrismoConfigSetting(); });
}

void CMSChannelViewModel::loadData() {
  QFile file(":/ChannelInfo.json");
  // If the file can't be opened, the empty text goes through the same parsing, so there is only
  // one place that logs a failure.
  const QString text = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
  model = CMSChannelDataModel::initWithDictionary(toDictionary(text));
  if (!model) qInfo("ChannelInfo load error: %s", kMappingError);
}

void CMSChannelViewModel::refreshPrismoConfigSetting() {
  const QVariant value = OnlineConfigSource::sharedInstance()->configWithKey("mvmac_channel");
  // Without a configuration the current list stays, and nothing is logged.
  if (value.toMap().isEmpty()) return;
  auto list = CMSChannelDataModel::initWithDictionary(value);
  if (!list) return qInfo("refreshPrismoConfigSetting ChannelInfo load error: %s", kMappingError);
  // Stores the new list and compares the former one with it. The argument is copied, not moved, so
  // it can still be compared afterwards.
  if (std::exchange(model, list) == list) return;
  emit refreshChannelViewSubject();
}

QString CMSChannelViewModel::channelTitle(int index) const {
  // Relies on channelCount() being 0 while there is no model, as the model is dereferenced here.
  return index >= 0 && index < channelCount() ? model->data[index].title : "";
}

QString CMSChannelViewModel::channelTitle(int index, int secondIndex) const {
  return presentText(secondChannel(index).value(secondIndex).subtitle);
}

CMSChannelItems CMSChannelViewModel::secondChannel(int index) const {
  return model ? model->data.value(index).channelItmes : CMSChannelItems();
}

std::optional<CMSChannelItemModel> CMSChannelViewModel::channelItemModel(int index,
                                                                         int secondIndex) const {
  const CMSChannelItems items = secondChannel(index);
  // Returns nullopt instead of a default item, so that the caller can tell a missing entry from an
  // empty one.
  if (secondIndex < 0 || secondIndex >= items.size()) return std::nullopt;
  return items[secondIndex];
}
