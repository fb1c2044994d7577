#pragma once

#include <QTimer>

#include <memory>

#include "app/MainCenter/main_window/window_chrome.h"

class MainViewController;

// Owns the main window, which has no frame of the desktop's. Closing it only hides it.
class MainWndController : public QObject, public MVBackViewDelegate {
 public:
  MainWndController();
  ~MainWndController() override;

  QWidget* window() const { return mWindow.get(); }
  MainViewController* mainVC() const { return mMainVC; }
  QString currenPage() const;

  void showMainPageWindow();
  void closeThisWindow();
  void closeAndRelaseWindowController();
  // Not while the window fills the screen.
  void saveMainWindowSize() const;

  // A double click toggles the full screen.
  void backViewMouseDown(int clickCount) override;

 private:
  void windowDidLoad();
  void repositionWindowButton();
  bool fillsScreen() const;
  void fitOntoScreen(const QRect& frame);
  void keepSize();
  bool eventFilter(QObject* object, QEvent* event) override;

  const std::unique_ptr<QWidget> mWindow;
  MainViewController* const mMainVC;
  NUVWindowButtonContainer* const mButtonContainer;
  QSize mSize;            // as the viewer has left it, on a screen
  qreal mPixelRatio = 0;  // of this scale
  QTimer mSettled;
};

class MainWindowManager {
 public:
  // Where the window first appears, if the screen has room there: as it was saved, or in the
  // middle.
  static QRect firstFrame(const QSize& screen, const QSize& visible);

  MainWndController* mainWC();
  void showWindow() { mainWC()->showMainPageWindow(); }
  void destructor() { mainWC()->closeAndRelaseWindowController(); }
  QString currenPage() { return mainWC()->currenPage(); }

 private:
  void initWindow();

  std::unique_ptr<MainWndController> mMainWC;
};
