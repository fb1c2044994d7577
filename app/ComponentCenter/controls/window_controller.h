#pragma once

#include <QObject>

#include <functional>
#include <memory>

class FlatButton;
class QDialog;
class QWidget;

// Owns one of the application's small windows.
class WindowController : public QObject {
 public:
  ~WindowController() override;

  QDialog* window() const { return mWindow.get(); }
  // In the middle of the main screen.
  void center();
  // Blocks the other windows, and returns when this one is closed. Queued commands are delivered
  // meanwhile.
  void runModal();

 protected:
  WindowController(const QString& title, const QSize& size);

  // Less where the screen has no room for it.
  void setSize(const QSize& size);
  // A press on anything that takes no click then drags the window.
  void setMovableByWindowBackground();
  // Flat like the pages' buttons. The primary one has the accent colour.
  FlatButton* makeButton(const QString& title, bool primary, std::function<void()> action);

 private:
  bool eventFilter(QObject* object, QEvent* event) override;

  const std::unique_ptr<QDialog> mWindow;
};
