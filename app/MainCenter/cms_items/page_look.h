#pragma once

#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"

// What the views of the content pages have in common.
namespace look {

inline constexpr QColor kAccent(20, 138, 255);
inline constexpr QColor kGrey(152, 152, 157);  // reads on light and on dark
inline constexpr QColor kOnPicture(255, 255, 255, 204);
inline constexpr qreal kMediumWeight = 0.23;
inline constexpr qreal kHeavyWeight = 0.56;

inline const MVColorManager& colors() { return *MVColorManager::sharedManager(); }
inline NUVFontManeger& fonts() { return *NUVFontManeger::sharedInstance(); }

inline MVTextField* label(QWidget* parent, const QFont& font, const QColor& color,
                          const QString& text = {}) {
  auto* made = new MVTextField(text, parent);
  made->setFont(font);
  made->setTextColor(color);
  return made;
}

// The width of a label's text on one line.
inline int textWidth(const QLabel* label) {
  return label->fontMetrics().horizontalAdvance(label->text());
}

}  // namespace look
