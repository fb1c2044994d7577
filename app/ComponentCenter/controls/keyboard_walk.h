#pragma once

#include <QPointer>
#include <QWidget>

// Leads the keyboard through a view. Tab goes to what has Qt::TabFocus, in the order of reading,
// and puts a ring around it; Return clicks it. The ring goes as soon as the focus does.
class KeyboardWalk : public QObject {
 public:
  explicit KeyboardWalk(QWidget* view);

  void step(bool forwards);
  // False when the focus is on nothing that Tab leads to.
  bool click() const;
  // For a view that opens again.
  void beginAnew();

 private:
  void showRing(QWidget* stop);

  QWidget* const mView;
  QPointer<QWidget> mStop;
  QPointer<QWidget> mRing;  // around it
};
