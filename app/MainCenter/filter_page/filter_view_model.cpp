/*
 * Keeps the parameters of the result request in step with the choices in a filter's rows. A
 * category's title is looked up in a fixed table for its parameter key, and the chosen value goes
 * into requestParams under that key. updateRequestParams then adds the entries that do not depend
 * on the rows and returns the whole map, so earlier choices stay in it until it is reset.
 */
#include "app/MainCenter/filter_page/filter_view_model.h"

#include "app/UserCenter/session/user_manager.h"
#include "common/xo/util/support_helpers.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"

void CMSFilterViewModel::setCategoryItems(const QList<CMSFilterCategory>& categories) {
  mCategoryItems = categories;
  applyFirstCategoryDefault();
}

void CMSFilterViewModel::applyFirstCategoryDefault() {
  // value(0) gives a default category for an empty list, where first() would not be allowed.
  const CMSFilterCategory first = mCategoryItems.value(0);
  const QString key = paramKeyForCategoryTitle(first.title);
  if (!key.isNull()) MVHD_safeSetObject(requestParams, first.filterDataItems.value(0).title, key);
}

QString CMSFilterViewModel::paramKeyForCategoryTitle(const QString& title) {
  static const QHash<QString, QString> categoryKeyMap = {
      {"排序", "orderby"},      {"类型", "genre"},         {"年份", "release_year"},
      {"资费", "paid"},         {"清晰度", "streamtypes"}, {"地区", "area"},
      {"演唱", "singer"},       {"风格", "musicStyle"},    {"语言", "lang"},
      {"版本", "animeEdition"}, {"年龄", "animeAgegroup"}, {"出品", "production"},
  };
  // A title outside the table yields a null key, which both callers test before they store
  // anything.
  return categoryKeyMap.value(title);
}

std::optional<int> CMSFilterViewModel::categoryIndexForTitle(const QString& title) const {
  for (int index = 0; index < mCategoryItems.size(); ++index) {
    // Qt counts a null text equal to an empty one, so without the null test a search for "" would
    // find a category that has no title.
    if (!mCategoryItems[index].title.isNull() && mCategoryItems[index].title == title) return index;
  }
  return std::nullopt;
}

QVariantMap CMSFilterViewModel::updateRequestParams(const QString& categoryTitle,
                                                    const QString& value) {
  const QString key = paramKeyForCategoryTitle(categoryTitle);
  // "地区" with "全部" passes a null text for "area", just as a null value would.
  if (!key.isNull()) MVHD_safeSetObject(requestParams, value == "全部" ? QString() : value, key);
  fillBaseParams();
  return requestParams;
}

void CMSFilterViewModel::fillBaseParams() {
  // Until an item is selected the map holds no more than the choices themselves.
  if (!selectedFilterItem) return;
  const std::pair<const char*, QString> entries[] = {
      {"moduleId", QString::number(selectedFilterItem->moduleId)},
      {"spmAB", selectedFilterItem->spmAB},
      {"tag", selectedFilterItem->componentTag},
      {"pageName", selectedFilterItem->title},
      {"vtype", selectedFilterItem->vType},
      {"category", presentText(currentChannel)},
      {"cid", "nuv"},
      {"data", "openapi"},
      {"device", "mvmac"},
      {"guid", QString::fromStdString(SystemInfor::peerid())},
      {"os", QString::fromStdString(SystemInfor::osType())},
      {"osVer", QString::fromStdString(SystemInfor::osVersion())},
      {"uid", UserManager::sharedInstance()->access_my_info.userid},
      {"ztdid", ZTDevice::ztdid()},
      {"ver", QString::fromStdString(SystemInfor::appVersion())},
      {"rid", QString::fromStdString(SystemInfor::randomID())},
      {"count", "42"},
  };
  for (const auto& [key, value] : entries) MVHD_safeSetObject(requestParams, value, key);
}
