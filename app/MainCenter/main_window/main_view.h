#pragma once

#include "app/ComponentCenter/controls/keyboard_walk.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/views.h"
#include "app/MainCenter/search/search_box.h"
#include "app/kit/event_monitor.h"
#include "app/kit/quick_presses.h"

class CMSContainerViewController;
class HotDeliveryCenter;
class NUVPopover;
class RecordViewController;
class TopBar;

// What the main window shows: the top bar, and the content under it. It turns the bar's clicks into
// commands and keeps its login area in step with the session. A film that is dropped on it plays.
class MainViewController : public MVView, public MVTextFieldDelegate, public NUVSearchBoxDelegate {
 public:
  explicit MainViewController(QWidget* parent = nullptr);

  // The name of the page that is shown; the null text when there is none.
  QString currentPage() const;
  void closeAndRelaseViewController();

  // Runs a login window, and tells whether the viewer has signed in there. Somebody who is signed
  // in already gets their card.
  bool loginAction(const QString& jumpUrl = {});
  void clickLoginButton();
  void showPopOver();

  void clickSearchButton();
  void clickSubscribeButton();
  // Has a guest sign in instead.
  void clickSubscribeButton(QWidget* sender);
  void clickDownloadButton();
  void clickRefreshButton();
  void clickPlayRecord();
  void showRecordPopover() { clickPlayRecord(); }
  void hideRecordPopover();

  static QString addFromQuilo(const QString& url);
  // Opens the playlist's page in the browser.
  static void goOutByFid(const QString& playlistId);

  void textFieldDidGetFocus(MVInputField*) override;
  void searchBoxDidSelectWithTitle(NUVSearchBox*, const QString& title) override;
  void searchBoxSelectTitleDidChange(NUVSearchBox*, const QString& title) override;

  TopBar* const topContentView;
  QWidget* const bottomContentView;
  CMSContainerViewController* const cmsContainerVC;
  NUVSearchBox* const searchBox;
  bool isWaitForSubscribe = false;

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  bool focusNextPrevChild(bool next) override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;
  void resizeEvent(QResizeEvent*) override { windowHasResized(); }
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dropEvent(QDropEvent* event) override;

 private:
  void loadUI();
  void setupNotification();
  void windowHasResized();
  bool leadThroughPopover(const QWindow* target, const QEvent& event);
  void watchInput(const QWindow* target, const QEvent& event);
  bool isMeantForWhatHasGone(const QWindow& target, const QMouseEvent& press);
  void leftMouseDown(const QPoint& globalPosition);
  void showMenu();
  NUVPopover* makePopover();
  void showUnder(NUVPopover* popover, QWidget* button);
  void showUserCard();
  void closePopovers();

  void controlTextDidChange();
  void endSearchEditing();
  void sendSearch();

  void loginFinsih();
  void loginOut();
  void clickLoginButtonNotifi(const QVariant& param);
  void showDownloadTaskNum(const QVariant& param);
  void ShowVipCenter(const QVariant& query);
  void LiveShow(const QVariant& param);
  static void ReportLiveShowVV(const QString& url);

  NUVPopover* mRecordPopover = nullptr;  // both made at their first showing
  NUVPopover* mLoginPopover = nullptr;
  RecordViewController* mPlayRecordVC = nullptr;
  HotDeliveryCenter* const mDelivery;
  QPointer<QWidget> mPressed;
  bool mPressedOtherWindow = false;
  kit::QuickPresses mPresses;
  KeyboardWalk mKeyboard{this};
  kit::EventMonitor mMonitor;
};
