#pragma once

#include <QColor>
#include <QString>

#include <functional>

class MVImageButton;
class MVTextField;
class QObject;
class QTimer;
class QWidget;

// What the views of the play window share. They lie over the picture, so they are always dark.
namespace play_look {

inline constexpr QColor kHighlightBlue(20, 138, 255);
inline constexpr QColor kMembershipGold(198, 166, 99);
inline constexpr QColor kPanelGrey(36, 36, 36);
inline constexpr int kPopUpRadius = 6;
// Of short texts that lie on the picture.
inline constexpr QColor kMessageGround(36, 36, 36, 220);
inline constexpr int kMessageRadius = 4;

QColor withAlpha(QColor color, qreal alpha);
inline QColor white(qreal alpha) { return withAlpha(Qt::white, alpha); }

MVTextField* makeLabel(QWidget* parent, const QString& text, int fontSize,
                       const QColor& color = Qt::white);

// The picture of that name, and "NAME_high" under the pointer.
void setImages(MVImageButton* button, const QString& name);
MVImageButton* makeImageButton(QWidget* parent, const QString& image, const QString& toolTip,
                               std::function<void()> action);
// A title in a round outline, which turns blue under the pointer.
MVImageButton* makeOutlinedButton(QWidget* parent, const QString& title,
                                  std::function<void()> action);
// For the one thing that a page suggests.
MVImageButton* makeFilledButton(QWidget* parent, const QString& title, const QColor& color,
                                std::function<void()> action);

}  // namespace play_look

// Makes `timer` a one-shot timer for this action. Each start() then replaces the one before.
void setUpOneShot(QTimer& timer, int milliseconds, std::function<void()> action);
