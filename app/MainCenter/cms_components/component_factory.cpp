/*
 * Chooses the class of view by the type of a component's view model and returns a new view under
 * the given parent, already filled by loadSubviews(). Construction and building are two steps
 * inside initWithViewModel(), because a virtual function reaches the subclass only after its
 * constructor has finished.
 */
#include "app/MainCenter/cms_components/component_factory.h"

#include "app/MainCenter/cms_components/carousel_component.h"
#include "app/MainCenter/cms_components/list_component.h"
#include "app/MainCenter/cms_components/tabbed_components.h"

CMSComponentView* CMSComponentViewFactory::createComponentViewWithViewModel(
    const ComponentViewModel& model, QWidget* parent) {
  switch (model->type) {
    case CMSComponentTypeFocusHList:
      return CMSComponentView::initWithViewModel<CMSFocusHorizontalComponentView>(model, parent);
    case CMSComponentTypeHList:
    case CMSComponentTypeVList:
      return CMSComponentView::initWithViewModel<CMSTileComponentView>(model, parent);
    case CMSComponentTypeTurns1:
    case CMSComponentTypeLunboA:
      return CMSComponentView::initWithViewModel<CMSCarouselComponentView>(model, parent);
    case CMSComponentTypeLunboZhuiju:
    case CMSComponentTypeLocalHistory:
    case CMSComponentTypeLunboRebang:
      return CMSComponentView::initWithViewModel<CMSListComponentView>(model, parent);
    case CMSComponentTypeRankA:
      return CMSComponentView::initWithViewModel<CMSRankComponentView>(model, parent);
    // Both types share a class, which looks at the type again for each item view and makes round
    // ones for the second.
    case CMSComponentTypePicList:
    case CMSComponentTypePicListCircle:
      return CMSComponentView::initWithViewModel<CMSPictureComponentView>(model, parent);
    case CMSComponentTypeTrack:
      return CMSComponentView::initWithViewModel<CMSTrackComponentView>(model, parent);
    default:
      return nullptr;
  }
}
