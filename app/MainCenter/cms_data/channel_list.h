#pragma once

#include <QObject>
#include <QVariant>

#include <optional>

struct CMSChannelItemModel {
  static std::optional<CMSChannelItemModel> initWithDictionary(const QVariant& json);
  bool operator==(const CMSChannelItemModel&) const = default;
  // Whatever the item is called now.
  bool hasPageOf(const CMSChannelItemModel& other) const;

  QString subtitle;
  QString type;  // "native" with a channelId, or "H5" with a url
  QString channelId;
  QString url;
  QString vvSource;
};

using CMSChannelItems = QList<CMSChannelItemModel>;

struct CMSChannelModel {
  static std::optional<CMSChannelModel> initWithDictionary(const QVariant& json);
  bool operator==(const CMSChannelModel&) const = default;

  QString title;
  CMSChannelItems channelItmes;
};

struct CMSChannelDataModel {
  // Nothing when "data" is there but no list.
  static std::optional<CMSChannelDataModel> initWithDictionary(const QVariant& json);
  bool operator==(const CMSChannelDataModel&) const = default;

  QList<CMSChannelModel> data;
};

// The channels: those that come with the application, until the online configuration names others.
// Main thread only.
class CMSChannelViewModel : public QObject {
  Q_OBJECT

 public:
  explicit CMSChannelViewModel(QObject* parent = nullptr);

  int channelCount() const { return model ? int(model->data.size()) : 0; }
  // Empty for an index out of range, null for a channel without a title.
  QString channelTitle(int index) const;
  QString channelTitle(int index, int secondIndex) const;
  CMSChannelItems secondChannel(int index) const;
  std::optional<CMSChannelItemModel> channelItemModel(int index, int secondIndex) const;
  void refreshPrismoConfigSetting();

  std::optional<CMSChannelDataModel> model;

 signals:
  // Not for a list that is the same.
  void refreshChannelViewSubject();

 private:
  void setupNotification();
  void loadData();
};
