/*
 * Builds a page's modules and their components, then answers how each module is laid out. The
 * page's name and spm are handed down from page to module to component before the component's view
 * model is made. Components that are not supported are left out, so what a module asks of its
 * first component concerns the first supported one. Title line, height and change button depend on
 * the components kept and on the module's type or title.
 */
#include "app/MainCenter/cms_view_models/module_view_model.h"

#include "sdk/values/safe_value.h"

namespace {

constexpr int kTitleHeight = 25;

CMSModuleType typeOf(const QString& name) {
  static const QHash<QString, CMSModuleType> types = {
      {"NUV_TAB", CMSModuleTypeTab},
      {"NUV_TAG_JOIN", CMSModuleTypeTagJoin},
      {"NORMAL", CMSModuleTypeNormal},
      {"NUV_FILTER_DRAWER", CMSModuleTypeFilterDrawer}};
  return types.value(name, CMSModuleTypeUnknown);
}

}  // namespace

ModuleViewModels moduleViewModelsOf(const CMSDataModel& page) {
  ModuleViewModels modules;
  for (CMSModuleModel module : page.moduleList) {
    module.pageName = page.pageName.isEmpty() ? "empty_page" : page.pageName;
    module.pageSpm = page.pageSpm;
    modules.append(std::make_shared<CMSModuleViewModel>(std::move(module)));
  }
  return modules;
}

CMSModuleViewModel::CMSModuleViewModel(CMSModuleModel model)
    : moduleModel(std::move(model)),
      type(typeOf(moduleModel.type)),
      title(presentText(moduleModel.title)) {
  // Comes after the initialisers because building the components reads title and may replace it.
  dataSource = componetViewModelsWithModuleModel(moduleModel);
}

QList<ComponentViewModel> CMSModuleViewModel::componetViewModelsWithModuleModel(
    const CMSModuleModel& model) {
  QList<ComponentViewModel> components;
  for (CMSComponentModel componentModel : model.components) {
    componentModel.pageName = model.pageName;
    componentModel.pageSpm = model.pageSpm;
    componentModel.moduleId = model.moduleId;
    const auto component = CMSComponentViewModel::viewModelWithComponentModel(componentModel);
    if (component->type == CMSComponentTypeTrack) {
      // The module's title moves down to the track, and the drawer name, if there is one, takes
      // its place. With two tracks, the second gets as its moduleTitle what the first has left in
      // title. This comes before the support check, so a dropped track changes the title too.
      component->moduleTitle = title;
      const QString drawerName = component->recommendDrawerName();
      title = drawerName.isNull() ? presentText(model.title) : drawerName;
    }
    if (component->isSupported()) components.append(component);
  }
  return components;
}

void CMSModuleViewModel::changeShowingModuleData() {
  // as_const keeps the loop from detaching the shared list.
  for (const auto& component : std::as_const(dataSource)) component->changeShowingData();
}

QStringList CMSModuleViewModel::tabTitles() const {
  QStringList titles;
  for (const auto& component : dataSource) titles.append(component->title());
  return titles;
}

bool CMSModuleViewModel::isSupported() const {
  // A tag join needs a carousel anywhere in its list, since its height is taken from that alone.
  if (type == CMSModuleTypeTagJoin) return firstCarousel() != nullptr;
  return (type == CMSModuleTypeTab || type == CMSModuleTypeNormal) && !dataSource.isEmpty();
}

bool CMSModuleViewModel::showChangeTextButton() const {
  return !dataSource.isEmpty() && !beginsWith(CMSComponentTypeTrack) &&
         dataSource.first()->haveChangeText();
}

QString CMSModuleViewModel::showChangeTextButtonText() const {
  return dataSource.isEmpty() ? QString() : dataSource.first()->changeText();
}

qreal CMSModuleViewModel::moduleViewHeight() const {
  const qreal height = contentHeight();
  return height == 0 ? 1 : height;
}

qreal CMSModuleViewModel::contentHeight() const {
  if (type == CMSModuleTypeTagJoin)
    return firstCarousel() ? firstCarousel()->componentViewHeight() : 0;
  if (type != CMSModuleTypeTab && type != CMSModuleTypeNormal) return 0;
  qreal height = titleHeight() + titleComponentSpacing();
  for (const auto& component : dataSource) {
    height += component->componentViewHeight();
    // A tab module counts its first component only. In a normal one, three components of 100 add
    // 320: their heights and two gaps of 10.
    if (type == CMSModuleTypeTab) break;
    if (component != dataSource.first()) height += component->verticalSpacing();
  }
  return height;
}

int CMSModuleViewModel::titleHeight() const {
  // Tabs stand in the title's line, also when there is no title.
  const bool isBare = title.isEmpty() && type != CMSModuleTypeTab;
  // A carousel in first place drops the line even from a tab module.
  const bool hasNone = isBare || isCarouselWithfirstComponent() || isRankWithFirstComponent() ||
                       isTrackFirstComponent();
  return hasNone ? 0 : kTitleHeight;
}

bool CMSModuleViewModel::isEmptyPage() const {
  // all_of holds for an empty list, so a single component without items counts as an empty page
  // too.
  return type == CMSModuleTypeNormal && dataSource.size() == 1 &&
         std::ranges::all_of(dataSource.first()->dataSourceArray, &CMSItemViewModel::isPlaceHolder);
}

bool CMSModuleViewModel::isCarouselWithfirstComponent() const {
  return !dataSource.isEmpty() && dataSource.first()->isCarousel();
}

bool CMSModuleViewModel::isTrackFirstComponent() const {
  // A track that has a show list extra does not drop the module's title line.
  return beginsWith(CMSComponentTypeTrack) && dataSource.first()->showListExtra().isEmpty();
}

bool CMSModuleViewModel::beginsWith(CMSComponentType first) const {
  return !dataSource.isEmpty() && dataSource.first()->type == first;
}

ComponentViewModel CMSModuleViewModel::firstCarousel() const {
  const auto found = std::ranges::find_if(dataSource, &CMSComponentViewModel::isCarousel);
  return found == dataSource.end() ? nullptr : *found;
}
