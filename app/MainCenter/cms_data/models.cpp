/*
 * Maps the JSON of a content page to structs, from the page through modules and components down to
 * items, and an action back to JSON. Members does the reading, so a missing or mistyped member
 * ends up empty and does not stop the mapping. Lists go through modelsOf, which calls the element
 * type's own initWithDictionary and skips what that refuses. No state is shared, so a model can be
 * mapped by itself at any level.
 */
#include "app/MainCenter/cms_data/models.h"

#include "app/MainCenter/cms_data/members.h"

std::optional<CMSActionModel> CMSActionModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  // Indexing gives an empty reader where "extra" or "reportExtend" is no object, so reading on
  // from it yields a null text.
  return CMSActionModel{in.text("type"),
                        in.text("img"),
                        {in["extra"].text("value")},
                        {in["reportExtend"].text("spm")}};
}

QVariantMap CMSActionModel::toDictionary() const {
  QVariantMap json;
  MVHD_setObject(json, type, "type");
  MVHD_setObject(json, img, "img");
  // A null text leaves out the whole nested object, so the result holds no object around nothing.
  // A text that is empty but not null is kept.
  if (!extra.value.isNull()) json.insert("extra", QVariantMap{{"value", extra.value}});
  if (!reportExtend.spm.isNull())
    json.insert("reportExtend", QVariantMap{{"spm", reportExtend.spm}});
  return json;
}

std::optional<CMSItemModel> CMSItemModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  // A missing object is kept apart from an empty one: an itemTrackInfo of {} gives a map without
  // members, a number gives nullopt.
  const QVariant track = in["itemTrackInfo"].json;
  // The values of itemData are mapped by this same function, so items nest as deep as the JSON
  // does.
  return CMSItemModel{
      .title = in.text("title"),
      .subtitle = in.text("subtitle"),
      .subtitleType = in.text("subtitleType"),
      .summary = in.text("summary"),
      .summaryType = in.text("summaryType"),
      .img = in.text("img"),
      .gifImg = in.text("gifImg"),
      .type = in.text("type"),
      .scm = in.text("scm"),
      .action = CMSActionModel::initWithDictionary(in["action"].json),
      .markExtend = in.map("markExtend"),
      .extraProperty = in.map("property"),
      .itemTrackInfo = track.isValid() ? std::optional(track.toMap()) : std::nullopt,
      .itemData = in.map("itemData"),
      .itemModels = modelsOf<CMSItemModel>(in.numbered("itemData")),
      .pageName = in.text("pageName"),
  };
}

std::optional<CMSComponentModel> CMSComponentModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  const Members pattern = in["template"];
  // pageName, pageSpm and moduleId are read from the component's own JSON here; where it lacks
  // them they stay null or 0.
  return CMSComponentModel{
      .componentTemplate = {pattern.text("tag"), pattern.flag("dynamic"), pattern.list("config"),
                            pattern.text("version"), pattern.flag("enableLumetra"),
                            pattern.text("url")},
      .componentId = in.integer("componentId"),
      .line = in.integer("line"),
      .itemMap = in.map("itemMap"),
      .itemArray = modelsOf<CMSItemModel>(in.numbered("itemMap")),
      .title = in.text("title"),
      .itemNum = in.integer("itemNum"),
      .extraExtend = in.map("extraExtend"),
      .changeText = in["changeText"].text("text"),
      .changeTextSpm = in["changeText"]["action"]["reportExtend"].text("spm"),
      .recommendDrawerName = in.text("recommendDrawerName"),
      .showListExtra = in.map("showListExtra"),
      .pageName = in.text("pageName"),
      .pageSpm = in.text("pageSpm"),
      .moduleId = in.integer("moduleId"),
  };
}

std::optional<CMSModuleModel> CMSModuleModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  // "components" is a JSON list and keeps its order, unlike a component's itemMap, which is
  // ordered by the numbers that name its members.
  return CMSModuleModel{modelsOf<CMSComponentModel>(in.list("components")),
                        in.integer("moduleId"),
                        in.text("type"),
                        in.text("title"),
                        in.text("pageName"),
                        in.text("pageSpm")};
}

std::optional<CMSDataModel> CMSDataModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  return CMSDataModel{modelsOf<CMSModuleModel>(in.list("moduleList")), in.flag("hasNext"),
                      in.text("pageName"), in.text("pageSpm")};
}

std::optional<CMSModel> CMSModel::initWithDictionary(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const Members in{json};
  // An answer without a data object still gives a model, with data unset, so success alone does
  // not tell that there is a page.
  return CMSModel{in.flag("success"), in.text("code"),
                  CMSDataModel::initWithDictionary(in["data"].json)};
}
