#pragma once

#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>

#include <functional>

#include "sdk/kit/weak.h"

// A label that can be clicked and can look like a link. It shows its text as it is, never as
// markup, and shortens what does not fit, unless it wraps words.
class MVTextField : public QLabel {
 public:
  explicit MVTextField(QWidget* parent = nullptr);
  explicit MVTextField(const QString& text, QWidget* parent = nullptr);

  void setTextColor(const QColor& color);
  QColor textColor() const { return palette().color(QPalette::WindowText); }
  void setBackgroundColor(const QColor& color);
  // A link shows the pointing hand and, under the pointer, the hover colour.
  void setEnableLink(bool enable);
  bool enableLink() const { return mEnableLink; }

  QSize minimumSizeHint() const override;

  // Fills the lines that its height holds, splits only words longer than a line, and shortens the
  // last.
  bool wrapsAnywhere = false;
  QColor hoverColor = Qt::blue;
  // A click needs both. It goes to the parent otherwise.
  bool clickable = false;
  std::function<void()> clickBlock;

 protected:
  virtual void drawWithFrame(QPainter& painter, const QRect& frame);

  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

 private:
  bool takesClick(const QMouseEvent& event) const;

  QColor mBackgroundColor;
  bool mEnableLink = false;
};

// A label whose background and text end at rounded corners.
class NUVRoundedTextCell : public MVTextField {
 public:
  using MVTextField::MVTextField;

  qreal cornerRadius = 0;

 protected:
  void drawWithFrame(QPainter& painter, const QRect& frame) override;
};

// A label of a list item that acts like the item's button. No click on it reaches its parent.
class customTextField : public MVTextField {
 public:
  using MVTextField::MVTextField;

  // Runs when the button goes down.
  std::function<void(customTextField* sender)> clickCustomTextField;

 protected:
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent*) override {}
};

class MVInputField;

class MVTextFieldDelegate {
 public:
  virtual void textFieldDidGetFocus(MVInputField*) {}
  virtual void textFieldDidLoseFocus(MVInputField*) {}

 protected:
  ~MVTextFieldDelegate() = default;
};

// An input field that tells when editing begins and when it ends, by Return or by losing the focus.
class MVInputField : public QLineEdit {
 public:
  explicit MVInputField(QWidget* parent = nullptr);

  kit::Weak<MVTextFieldDelegate> mvDelegate;

 protected:
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;

 private:
  void setEditing(bool editing);

  bool mEditing = false;
};

// An input field that keeps its text away from its top and bottom by the room that the font leaves.
class MyCustomTextFieldCell : public QLineEdit {
 public:
  using QLineEdit::QLineEdit;

  QRect adjustedFrameToVerticallyCenterText(const QRect& frame) const;

 protected:
  void resizeEvent(QResizeEvent* event) override;
};

// Shows a placeholder while it is empty and has no focus.
class TextViewWithPlaceHolder : public QPlainTextEdit {
 public:
  using QPlainTextEdit::QPlainTextEdit;

  // All views of this class share one placeholder.
  static void setPlaceholderString(const QString& text);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;
};
