#pragma once

#include <QWidget>

class MVImageButton;

// What the gallery's cards are made of.
namespace gallery {

inline constexpr QColor kRaised(0x33, 0x39, 0x40);
inline constexpr QColor kLine(0x4a, 0x51, 0x59);

// A control with the name of the state that it is in.
struct Sample {
  QString state;
  QWidget* control;
};

QColor accent();
QWidget* label(const QString& text, const QColor& color, int size);
QWidget* caption(const QString& text);
QWidget* card(const QString& title, QWidget* content);
// Side by side, each over its caption.
QWidget* row(const QList<Sample>& samples);
QWidget* column(const QList<QWidget*>& widgets);
MVImageButton* textButton(const QString& title);

// Makes the widget believe that the pointer is over it.
QWidget* hovered(QWidget* widget);
QWidget* disabled(QWidget* widget);

// The cards' contents.
QWidget* icons();
QWidget* imageButtons();
QWidget* textButtons();
QWidget* badgeButtons();
QWidget* labels();
QWidget* inputs();
QWidget* progress();
QWidget* networkError();
QWidget* pictures();
QWidget* scrollViews();

}  // namespace gallery
