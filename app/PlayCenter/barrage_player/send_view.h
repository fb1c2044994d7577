#pragma once

#include <QWidget>

#include "sdk/kit/weak.h"

class QAbstractButton;
class QLineEdit;

// A field and a send button, over a row of positions and colours.
class BarrageSendView : public QWidget {
 public:
  struct Choice {
    QAbstractButton* button;
    qint64 tag;  // what is sent with a comment
  };

  explicit BarrageSendView(QWidget* parent = nullptr);

  bool isEditing() const;
  void activeEditing();
  QString barrageStr() const;
  void cleanBarrageEdit();
  // For another try, unless the viewer writes something else by now.
  void takeBack(const QString& text);
  int posIndex(const QAbstractButton* button) const;
  int colorIndex(const QAbstractButton* button) const;
  qint64 posValue() const;
  qint64 colorValue() const;
  bool isActive() const { return underMouse(); }

  QWidget* const backview;
  QLineEdit* const barrageTextField;
  QAbstractButton* const barrageSendBtn;
  // In each list exactly one button is on.
  QList<Choice> posArray;
  QList<Choice> colorArray;

 protected:
  void paintEvent(QPaintEvent* event) override;
  // A click between the buttons is not one on the film.
  void mousePressEvent(QMouseEvent*) override {}

 private:
  void initData();
  void initUI();
};

class BarrageSendViewDelegate {
 public:
  virtual void sendBarrage(const QString& /*text*/, qint64 /*pos*/, qint64 /*color*/) {}

 protected:
  ~BarrageSendViewDelegate() = default;
};

// The send bar: it checks what the viewer has typed, and remembers position and colour.
class BarrageSendViewController : public QWidget {
 public:
  explicit BarrageSendViewController(QWidget* parent = nullptr);

  void sendBarrage();
  void barragOnEnter();
  void positionBtnClick(QAbstractButton* button);
  void colorBtnClick(QAbstractButton* button);
  bool isBarrageEditing() const { return bsView->isEditing(); }
  void activeBarrageEditing() { bsView->activeEditing(); }
  bool isActive() const { return bsView->isActive(); }

  BarrageSendView* const bsView;
  kit::Weak<BarrageSendViewDelegate> delegate;
};
