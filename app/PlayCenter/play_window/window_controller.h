#pragma once

#include "app/PlayCenter/play_window/root_view.h"

// Owns the play window: its frame and the frame's place in the settings, its shape, and the
// display's staying awake while it is open.
class PlayerWindowController : public QObject {
 public:
  static constexpr QSize kErrorPageSize{600, 340};

  PlayerWindowController();

  PlayerWindow* window() const { return mWindow.get(); }
  RootLayerViewController* playerRootLayerController() const { return mRenderVC; }
  TitleViewController* playerTitleViewController() const {
    return mRenderVC->playerTitleViewController();
  }
  ControllerBarViewController* playerControllerBarController() const {
    return mRenderVC->playerControllerBarController();
  }
  PlayerMediaListViewController* playerMediaListController() const {
    return mRenderVC->playerMediaListController();
  }
  MediaErrorViewController* playerErrorViewController() const {
    return mRenderVC->playerErrorViewController();
  }

  // Before each play. The window comes to the front with the first picture, or after a moment.
  void resetWndSize(bool toFront = true);
  // The first picture has come.
  bool startPlay(const QSizeF& videoSize);
  void changeWindowType(WindowType type);
  // One of three sizes, from 0.
  void workTypeChange(int preset);
  void resetWindowErrorPage(const QRect& frame);
  // Only keeps the display awake.
  void showWindow();
  void makeKeyAndOrderFront();
  void toggleFullScreen();

 private:
  void windowDidLoad();
  void windowWillClose();
  QSize windowWillResize(const QSize& proposed, bool byHeight) const;
  void fullScreenChanged(bool fullScreen);
  void restoreFrame();
  void applyPreset(int preset);
  void showNearestPreset();
  void resetWindowMinSize(WindowType type);
  void resizeWindowNoBorder();
  bool fillsScreen() const;
  bool isTiled() const;
  void saveWindowSize();
  void windowMoved();
  void windowMovedTimeout();

  const std::unique_ptr<PlayerWindow> mWindow;
  RootLayerViewController* const mRenderVC;
  WindowType mWindowType = WindowType::Standard;
  QSizeF mVideoSize;              // empty while there is no video
  std::optional<int> mPreset;     // waits for the end of full screen
  std::optional<QRect> mMovedTo;  // by the viewer, and not saved yet
  QTimer mWindowMoveTimer;
  QTimer mFrontTimer;
};
