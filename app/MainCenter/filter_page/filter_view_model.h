#pragma once

#include "app/MainCenter/cms_data/filter_models.h"

// Turns the choices in a filter's rows into the parameters of the result request. Main thread only.
class CMSFilterViewModel {
 public:
  const QList<CMSFilterCategory>& categoryItems() const { return mCategoryItems; }
  // Also enters the first category's first choice.
  void setCategoryItems(const QList<CMSFilterCategory>& categories);

  // Null for a category that the service takes no parameter for.
  static QString paramKeyForCategoryTitle(const QString& title);
  std::optional<int> categoryIndexForTitle(const QString& title) const;
  // A null value and "全部" lift the restriction. Returns all parameters.
  QVariantMap updateRequestParams(const QString& categoryTitle, const QString& value);
  void resetRequestParams() { requestParams.clear(); }
  void fillBaseParams();

  std::optional<CMSFilterItem> selectedFilterItem;
  QString currentChannel = "";
  QVariantMap requestParams;  // texts

 private:
  void applyFirstCategoryDefault();

  QList<CMSFilterCategory> mCategoryItems;
};
