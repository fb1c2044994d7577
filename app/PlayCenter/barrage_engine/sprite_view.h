#pragma once

#include <QPixmap>
#include <QWidget>

#include <optional>

#include "sdk/values/attributed_string.h"

// The one face that comments are written in.
inline constexpr char kBarrageFontFamily[] = "PingZoraSC-Regular";

// The attributes of the text sprites.
struct BarrageTextProtocol {
  QString text = {};
  QColor textColor;
  double fontSize = 20;
  QString fontFamily = {};
  QColor shadowColor = {};  // invalid for none
  QSizeF shadowOffset;      // its y grows upwards
  double shadowBlurRadius = 0;
  std::optional<AttributedString> attributedText = {};  // replaces the plain text
};

// The attribute of the image sprites.
struct BarrageImageProtocol {
  QPixmap image;
};

// What a sprite shows: a picture that is made once, so that moving it costs only a copy.
class BarrageSpriteView : public QWidget {
 public:
  explicit BarrageSpriteView(const QPixmap& picture = {});
  // The text is one line, and is never read as markup.
  BarrageSpriteView(const BarrageTextProtocol& attributes, bool boldByDefault);

  QSize sizeHint() const override { return mPicture.deviceIndependentSize().toSize(); }
  // Null and invalid unless it shows a text.
  QString text() const { return mText.string; }
  QColor textColor() const { return mText.textColor; }

  // These, and the size, are settled before it is first shown.
  qreal cornerRadius = 0;
  QColor borderColor;  // invalid for no border

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QPixmap drawLook() const;

  AttributedString mText;
  QPixmap mPicture;
  QPixmap mLook;  // the picture with its corners and border
};

// The transparent band that the sprites move in. The mouse passes through it.
class BarrageCanvas : public QWidget {
 public:
  BarrageCanvas() { setAttribute(Qt::WA_TransparentForMouseEvents); }
};
