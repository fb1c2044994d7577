#pragma once

#include "app/PlayCenter/popovers/more_menu.h"
#include "app/PlayCenter/views/backgrounds.h"

class NUVPopover;
class TitleViewController;

// A borderless window keeps the film's shape.
enum class WindowType : unsigned { Standard = 0, Borderless = 1 };
// The one that the viewer chose last; borderless before that.
WindowType savedWindowType();

// What the title bar asks of the playback manager.
class TitleViewControllerDelegate {
 public:
  virtual void tbZoomPlay() = 0;
  virtual void tbHomepage() = 0;
  virtual void tbDownload() = 0;
  virtual void titleViewControllerPlayWindowTypeChanged(TitleViewController* sender,
                                                        WindowType type) = 0;
  // The index of a size preset.
  virtual void tbWorkTypeChange(int preset) = 0;

 protected:
  ~TitleViewControllerDelegate() = default;
};

// What it asks of the view that it lies in.
class TitleViewViewDelegate {
 public:
  // Shows or hides the list of cast devices.
  virtual void titleViewTvVideo() = 0;
  virtual bool titleViewTvViewShow() = 0;

 protected:
  ~TitleViewViewDelegate() = default;
};

// The bar across the top of the play window, with the window's own buttons.
class TitleViewController : public TitleView, public MoreMenuDelegate {
 public:
  static constexpr int kHeight = 40;

  explicit TitleViewController(QWidget* parent = nullptr);

  // Before each video.
  void resetController();
  // Of the window too.
  void setTitleText(const QString& text);
  void hideDownload();
  void downloadDisable(bool disabled, const QString& tooltip = {});
  void cancelStick();
  // A window that was closed or in full screen has forgotten its level.
  void stickAgain();
  // Also closes the more menu.
  void hide();
  bool holdsPointer() const;
  // False when it was not open.
  bool closeMoreMenu();
  // Tab and Return in the open menu.
  bool handleMenuKey(int key);
  void enableButtons() { setWindowButtonsActive(true); }
  // They dim while the window is not the active one, but still take a click.
  void setWindowButtonsActive(bool active);
  // Places the buttons, and hides those that have no room.
  void updateUILayer();
  // The bar looks the same while casting.
  void wirelessModel(bool) {}
  // The next click on the size's button leads to the one after it.
  void showPreset(int preset);
  void setWindowType(WindowType type);
  WindowType windowType() const { return mWindowType; }
  void windowEnterFullScreen();
  void windowExitFullScreen();

  void closeWindow();
  void zoomWindow();
  void homepageBtnClick();
  void downloadBtnClick();
  void windowStyleBtnClick();
  void frameChangeBtnClick();
  void tvBtnClick();
  void stickBtnClick();
  void moreMenuBtnClick();
  void shareVideo() override;
  void moreMenuReport() override;

  kit::Weak<TitleViewControllerDelegate> delegate;
  kit::Weak<TitleViewViewDelegate> viewControllerDelegate;

  MVImageButton* const closeButton;
  MVImageButton* const miniButton;
  MVImageButton* const zoomButton;
  MVImageButton* const homepageBtn;
  MVTextField* const titleShow;
  MVImageButton* const downloadBtn;
  MVImageButton* const windowStypeBtn;
  MVImageButton* const frameChangeButton;
  MVImageButton* const multiScreenBtn;
  MVImageButton* const stickBtn;
  MVImageButton* const moreMenuBtn;

 protected:
  void resizeEvent(QResizeEvent*) override { updateUILayer(); }

 private:
  void loadUI();
  void reLocationShowTitle();
  void setStuck(bool stuck);
  void windowTypeChange(WindowType type);
  void WorkTypeChange(int preset);

  NUVPopover* const mMoreMenuPopover;
  WindowType mWindowType = WindowType::Standard;
  bool mIsFullScreen = false;
  bool mShowDownloadBtn = true;
  bool mIsStuck = false;  // as the viewer chose; full screen lifts the window's level meanwhile
};
