#pragma once

#include "app/MainCenter/cms_components/component_view.h"

struct CMSComponentViewFactory {
  // Null for the kinds that have no view. The model must show its items already.
  static CMSComponentView* createComponentViewWithViewModel(const ComponentViewModel& model,
                                                            QWidget* parent);
};
