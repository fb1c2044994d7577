#pragma once

#include <QAbstractButton>
#include <QPixmap>

#include <optional>

#include "app/kit/layer.h"
#include "sdk/values/attributed_string.h"

// The base of the flat buttons: a layer, an image in its middle and a coloured title over that.
// It is dimmed while it is pressed or disabled. Tab leads to it, and its tool tip names it to a
// screen reader as long as it has no title.
class FlatButton : public QAbstractButton {
 public:
  explicit FlatButton(QWidget* parent = nullptr);

  virtual void setTitle(const QString& title) { setText(title); }
  // Does nothing when the title is null or the colour invalid.
  void setTitle(const QString& title, const QColor& color);
  void setAttributedTitle(const AttributedString& title);
  AttributedString attributedTitle() const { return {text(), font(), titleColor()}; }
  // Invalid while the palette decides.
  virtual QColor titleColor() const { return mTitleColor; }
  void setAlignment(Qt::Alignment alignment);

  void setImage(const QPixmap& image);
  QPixmap image() const { return mImage; }

  void setBackgroundColor(const QColor& color);
  virtual void setBorderColor(const QColor& color);
  void setBorderWidth(qreal width);
  qreal borderWidth() const { return mLayer.borderWidth; }
  void setCornerRadius(qreal radius);
  qreal cornerRadius() const { return mLayer.cornerRadius; }

  QSize sizeHint() const override;

 protected:
  void setTitleColor(const QColor& color);
  virtual qreal opacity() const;
  virtual void drawTitle(QPainter& painter);
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  QPixmap mImage;
  QColor mTitleColor;
  Qt::Alignment mAlignment = Qt::AlignHCenter;
  kit::Layer mLayer;
};

// The title colours of a NUVButton.
struct InternalButtonCell {
  enum State { Normal = 0, Disabled = 1 };

  // Other states are ignored.
  void setTitleColor(const QColor& color, int state);
  QColor titleColor(bool enabled) const;

  QColor normalTextColor;   // black when invalid
  QColor disableTextColor;  // light grey when invalid
};

// A button whose title colour, and nothing else, tells whether it is enabled.
class NUVButton : public FlatButton {
 public:
  // The three in the middle stay on after a click.
  enum class ButtonType : unsigned {
    MomentaryLight = 0,
    PushOnPushOff = 1,
    Toggle = 2,
    Switch = 3,
    MomentaryChange = 5,
  };

  using FlatButton::FlatButton;

  void setTitleColor(const QColor& color, int state);
  QColor titleColor() const override { return mButtonCell.titleColor(isEnabled()); }
  const InternalButtonCell& buttonCell() const { return mButtonCell; }
  void setButtonType(ButtonType type);
  ButtonType buttonType() const { return mButtonType; }

 protected:
  qreal opacity() const override { return isEnabled() ? FlatButton::opacity() : 1; }

 private:
  InternalButtonCell mButtonCell;
  ButtonType mButtonType = ButtonType::MomentaryLight;
};

// A text button with a colour and a cursor for the time that the pointer is over it.
class MVButton : public FlatButton {
 public:
  using FlatButton::FlatButton;

  using FlatButton::setTitle;
  void setTitle(const QString& title) override;
  void setNormalColor(const QColor& color);
  QColor normalColor() const { return mNormalColor; }
  void setHoverColor(const QColor& color);
  QColor hoverColor() const { return mHoverColor; }
  void setOverCursor(const std::optional<QCursor>& cursor);

 protected:
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;

 private:
  void recolorTitle(const QColor& color);

  QColor mNormalColor;
  QColor mHoverColor;
};

// A button that is all background colour, with its title in the middle.
class TextAndBackgroundColorButton : public FlatButton {
 public:
  using FlatButton::FlatButton;

  // An invalid colour leaves the one before.
  void setTextAndBackgroundColor(const QColor& text, const QColor& background);

  QColor textColor;
  QColor bkColor;

 protected:
  void drawTitle(QPainter& painter) override;
};
