/*
 * Provides what the gallery's cards share: colours, text labels, a common button, layouts, and
 * functions that force a state on a widget. Samples go into a row or a column, and that goes into
 * a card under a title. The widgets are made without a parent and get one from the layout they are
 * added to, so whoever leaves one out of a layout has to delete it.
 */
#include "tools/gallery/pieces.h"

#include <QCoreApplication>
#include <QEnterEvent>
#include <QGridLayout>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/views.h"

namespace gallery {

QColor accent() { return MVColorManager::sharedManager()->channelSelectedTitleColor(); }

QWidget* label(const QString& text, const QColor& color, int size) {
  auto* label = new MVTextField(text);
  label->setFont(mv_pingfangRegularFontWithSize(size));
  label->setTextColor(color);
  return label;
}

QWidget* caption(const QString& text) {
  return label(text, MVColorManager::sharedManager()->searchTextColor(), 11);
}

QWidget* card(const QString& title, QWidget* content) {
  const MVColorManager* colors = MVColorManager::sharedManager();
  auto* card = new MVView;
  card->setBackgroundColor(colors->cmsBackgroundColor());
  card->setCornerRadius(10);
  auto* lines = new QVBoxLayout(card);
  lines->setContentsMargins(20, 14, 20, 16);
  lines->setSpacing(12);
  lines->addWidget(label(title, colors->moduleTitleColor(), 15));
  // The stretch gives spare height to the content, while the title keeps its own.
  lines->addWidget(content, 1);
  return card;
}

// Controls sit in grid row 1 and captions in row 2. The empty rows 0 and 3 take the spare height,
// which keeps both together in the middle.
QWidget* row(const QList<Sample>& samples) {
  auto* content = new QWidget;
  auto* grid = new QGridLayout(content);
  grid->setContentsMargins({});
  grid->setVerticalSpacing(4);
  for (int index = 0; const auto& [state, control] : samples) {
    grid->addWidget(control, 1, index, Qt::AlignCenter);
    if (!state.isEmpty()) grid->addWidget(caption(state), 2, index, Qt::AlignCenter);
    // Counts up only here, after the last use of this sample's column.
    grid->setColumnStretch(index++, 1);
  }
  for (const int spare : {0, 3}) grid->setRowStretch(spare, 1);
  return content;
}

QWidget* column(const QList<QWidget*>& widgets) {
  auto* content = new QWidget;
  auto* lines = new QVBoxLayout(content);
  lines->setContentsMargins({});
  lines->setSpacing(10);
  for (QWidget* widget : widgets) lines->addWidget(widget);
  return content;
}

// The size is a default, which callers such as iconButton override.
MVImageButton* textButton(const QString& title) {
  auto* button = new MVImageButton;
  button->setFixedSize(68, 30);
  button->setCornerRadius(6);
  button->setBorderWidth(1);
  button->setBorderColor(kLine);
  button->setBorderHighlightColor(accent());
  button->setNormalTitleColor(MVColorManager::sharedManager()->moduleTitleColor());
  button->setHighTitleColor(accent());
  button->setTitle(title);
  return button;
}

// Sets the attribute that underMouse() reads and also sends the enter event, as a widget may go by
// either. The event is handled before sendEvent returns, so it can live on the stack. No leave
// event follows, so the look stays.
QWidget* hovered(QWidget* widget) {
  widget->setAttribute(Qt::WA_UnderMouse);
  QEnterEvent event({}, {}, {});
  QCoreApplication::sendEvent(widget, &event);
  return widget;
}

QWidget* disabled(QWidget* widget) {
  widget->setEnabled(false);
  return widget;
}

}  // namespace gallery
