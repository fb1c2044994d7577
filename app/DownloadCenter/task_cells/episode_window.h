#pragma once

#include <QPointer>

#include "app/ComponentCenter/controls/window_controller.h"

// The modal window with the episodes of one task. It borrows its content, gives that back when it
// closes, and then deletes itself.
class ShowWndControl : public WindowController {
 public:
  ShowWndControl(const QString& title, QWidget* content);
  ~ShowWndControl() override { windowWillClose(); }

  static QString windowNibName() { return "ShowWndControl"; }
  // Returns at once.
  void showWindow();

 private:
  void windowDidLoad();
  void windowWillClose();

  QPointer<QWidget> mContent;
  const QPointer<QWidget> mLender;
};
