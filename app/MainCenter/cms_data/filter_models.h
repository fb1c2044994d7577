#pragma once

#include "app/MainCenter/cms_data/models.h"

// The tabs of a channel's filter, their rows and the rows' choices. They are mapped like a page.

struct CMSFilterDataItem {
  static std::optional<CMSFilterDataItem> initWithDictionary(const QVariant& json);

  QString title;
  QString type;
  std::optional<CMSActionModel> action;
  QVariantMap itemTrackInfo;
};

struct CMSFilterCategory {
  static std::optional<CMSFilterCategory> initWithDictionary(const QVariant& json);

  QString title;
  QVariantMap itemSubMapData;
  QList<CMSFilterDataItem> filterDataItems;  // those of itemSubMapData, in order
};

struct CMSFilterItem {
  static std::optional<CMSFilterItem> initWithDictionary(const QVariant& json);

  QString title = {};
  QString type = {};
  QString subtitleType = {};
  QString scm = {};
  std::optional<CMSActionModel> action = {};
  QVariantMap property = {};
  QVariantMap itemSubMap = {};
  QList<CMSFilterCategory> filterCategories = {};  // those of itemSubMap, in order
  bool isDefault = false;                          // it stands for the channel's own page
  // Copied down from the component.
  int64_t moduleId = 0;
  QString spmAB = {};
  QString componentTag = {};
  QString vType = {};
};
