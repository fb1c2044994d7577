/*
 * Turns the filter part of a channel's JSON into models, from tab to row to choice. A value that
 * is no object gives nothing, and modelsOf leaves it out of the list above it, so one bad entry
 * does not cost its siblings.
 */
#include "app/MainCenter/cms_data/filter_models.h"

#include "app/MainCenter/cms_data/members.h"

std::optional<CMSFilterDataItem> CMSFilterDataItem::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  return CMSFilterDataItem{in.text("title"), in.text("type"),
                           CMSActionModel::initWithDictionary(in["action"].json),
                           in.map("itemTrackInfo")};
}

std::optional<CMSFilterCategory> CMSFilterCategory::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  return CMSFilterCategory{in.text("title"), in.map("itemSubMapData"),
                           modelsOf<CMSFilterDataItem>(in.numbered("itemSubMapData"))};
}

std::optional<CMSFilterItem> CMSFilterItem::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  // The members of itemSubMap are kept raw as well as mapped into filterCategories. moduleId,
  // spmAB, componentTag and vType are not read here and keep their defaults.
  return CMSFilterItem{
      .title = in.text("title"),
      .type = in.text("type"),
      .subtitleType = in.text("subtitleType"),
      .scm = in.text("scm"),
      .action = CMSActionModel::initWithDictionary(in["action"].json),
      .property = in.map("property"),
      .itemSubMap = in.map("itemSubMap"),
      .filterCategories = modelsOf<CMSFilterCategory>(in.numbered("itemSubMap")),
      .isDefault = in.flag("isDefault"),
  };
}
