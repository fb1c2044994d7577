#pragma once

#include <QVariantMap>

#include <optional>

// A content page as the service sends it: modules hold components, and those hold items.
//
// Each `initWithDictionary` maps any object and nothing else. A member that is missing or of
// another kind stays empty, which for a text is null; an element that is no object is left out of
// its list.

struct CMSActionExtraModel {
  QString value;  // an in-app link or a web address
};

struct CMSActionReportExtendModel {
  QString spm;
};

struct CMSActionModel {
  static std::optional<CMSActionModel> initWithDictionary(const QVariant& json);
  QVariantMap toDictionary() const;

  QString type;
  QString img;
  CMSActionExtraModel extra;
  CMSActionReportExtendModel reportExtend;
};

struct CMSItemModel {
  static std::optional<CMSItemModel> initWithDictionary(const QVariant& json);

  QString title;
  QString subtitle;
  QString subtitleType;
  QString summary;
  QString summaryType;
  QString img;
  QString gifImg;
  QString type;
  QString scm;
  std::optional<CMSActionModel> action;
  QVariantMap markExtend;
  QVariantMap extraProperty;
  std::optional<QVariantMap> itemTrackInfo;
  QVariantMap itemData;
  QList<CMSItemModel> itemModels;  // those of itemData, in order
  QString pageName;
};

struct ComponentTemplateModel {
  QString tag;
  bool dynamic = false;
  QVariantList config;
  QString version;
  bool enableLumetra = false;
  QString url;
};

struct CMSComponentModel {
  static std::optional<CMSComponentModel> initWithDictionary(const QVariant& json);

  ComponentTemplateModel componentTemplate;
  int64_t componentId = 0;
  int64_t line = 0;  // the most lines shown
  QVariantMap itemMap;
  QList<CMSItemModel> itemArray;  // those of itemMap, in order
  QString title;
  int64_t itemNum = 0;  // the rankings shown at a time
  QVariantMap extraExtend;
  QString changeText;
  QString changeTextSpm;
  QString recommendDrawerName;
  QVariantMap showListExtra;  // titles by show id
  // Copied down from the module.
  QString pageName;
  QString pageSpm;
  int64_t moduleId = 0;
};

struct CMSModuleModel {
  static std::optional<CMSModuleModel> initWithDictionary(const QVariant& json);

  QList<CMSComponentModel> components;
  int64_t moduleId = 0;
  QString type;
  QString title;
  // Copied down from the page.
  QString pageName;
  QString pageSpm;
};

struct CMSDataModel {
  static std::optional<CMSDataModel> initWithDictionary(const QVariant& json);

  QList<CMSModuleModel> moduleList;
  bool hasNext = false;
  QString pageName;
  QString pageSpm;
};

struct CMSModel {
  static std::optional<CMSModel> initWithDictionary(const QVariant& json);

  bool success = false;
  QString code;
  std::optional<CMSDataModel> data;
};

// The models of those elements that can be mapped.
template <class Model>
QList<Model> modelsOf(const QVariantList& elements) {
  QList<Model> models;
  for (const QVariant& element : elements) {
    if (auto model = Model::initWithDictionary(element)) models.append(std::move(*model));
  }
  return models;
}
