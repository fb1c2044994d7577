/*
 * Gives a menu the common popup colours and corners through a style sheet.
 */
#include "app/ComponentCenter/controls/popup_look.h"

#include <QMenu>

namespace {

constexpr char kMenuLook[] = R"(
  QMenu { background: %1; border: 1px solid %2; border-radius: %4px; padding: 5px 0; }
  QMenu::item { margin: 0 4px; padding: 6px 20px 6px 14px; border-radius: 4px; }
  QMenu::item:selected { background: %3; }
  QMenu::separator { height: 1px; margin: 5px 0; background: %2; }
)";

}  // namespace

void popup_look::dress(QMenu* menu) {
  const auto name = [](const QColor& color) { return color.name(QColor::HexArgb); };
  // The first call fills %1 to %3 at once, and the second puts the radius into the remaining %4.
  menu->setStyleSheet(
      QString(kMenuLook).arg(name(ground()), name(line()), name(kHover)).arg(kRadius));
  // Otherwise the corners outside the rounded border would be filled.
  menu->setAttribute(Qt::WA_TranslucentBackground);
}
