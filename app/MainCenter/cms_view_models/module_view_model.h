#pragma once

#include "app/MainCenter/cms_view_models/component_view_model.h"

enum CMSModuleType : unsigned {
  CMSModuleTypeTab = 0,
  CMSModuleTypeTagJoin = 1,
  CMSModuleTypeNormal = 2,
  CMSModuleTypeFilterDrawer = 3,
  CMSModuleTypeUnknown = 4,
};

// One band of a page: a title over the components that can be shown. Main thread only.
class CMSModuleViewModel {
 public:
  static constexpr int leftSpacing = 12;

  explicit CMSModuleViewModel(CMSModuleModel model);

  void changeShowingModuleData();

  QString pageName() const { return moduleModel.pageName; }
  QStringList tabTitles() const;
  bool isSupported() const;
  bool showChangeTextButton() const;
  QString showChangeTextButtonText() const;

  // Never 0.
  qreal moduleViewHeight() const;
  int titleHeight() const;
  int titleComponentSpacing() const { return isCarouselWithfirstComponent() ? 0 : 8; }

  // It holds only free places. Its title tells what is missing, and its component's title the way
  // to get it.
  bool isEmptyPage() const;
  bool isCarouselWithfirstComponent() const;
  bool isRankWithFirstComponent() const { return beginsWith(CMSComponentTypeRankA); }
  // Only a track without further shows, whose own tab takes the title's place.
  bool isTrackFirstComponent() const;

  const CMSModuleModel moduleModel;
  CMSModuleType type;
  QString title;
  QList<ComponentViewModel> dataSource;

 private:
  QList<ComponentViewModel> componetViewModelsWithModuleModel(const CMSModuleModel& model);
  bool beginsWith(CMSComponentType first) const;
  ComponentViewModel firstCarousel() const;
  qreal contentHeight() const;
};

using ModuleViewModel = std::shared_ptr<CMSModuleViewModel>;
using ModuleViewModels = QList<ModuleViewModel>;

// All modules of the page, supported or not, with the page's name and position code.
ModuleViewModels moduleViewModelsOf(const CMSDataModel& page);
