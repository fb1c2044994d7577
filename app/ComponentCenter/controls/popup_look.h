#pragma once

#include "app/ComponentCenter/controls/theme.h"

class QMenu;

// What pops up over the pages has these in common.
namespace popup_look {

inline constexpr int kRadius = 8;
inline constexpr QColor kHover(20, 138, 255, 31);  // of a row under the pointer

inline QColor ground() {
  return MVColorManager::sharedManager()->mainBackgroundColor().lighter(125);
}
inline QColor line() {
  QColor line = MVColorManager::sharedManager()->moduleTitleColor();
  line.setAlphaF(0.1F);
  return line;
}

// Before the menu is first shown.
void dress(QMenu* menu);

}  // namespace popup_look
