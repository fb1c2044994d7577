#pragma once

#include <QUrl>

#include "app/ComponentCenter/controls/window_controller.h"

class LoadingView;
class MVWebView;
class QLabel;
class QLayout;

// Signs the viewer in on the passport's pages. These end on a blank page, with the tokens in their
// cookies. Making it signs all pages out.
class PSPLoginWndController : public WindowController {
 public:
  enum Outcome { kNone = 0, kSignedIn = 1, kClosed = 2 };

  explicit PSPLoginWndController(QString jumpurl = {});

  int loginSuccess() const { return mLoginRet; }
  void goback();
  void refresh();
  void closeThisWindow();

  // What the pages' scripts can ask for.
  void login(const QString& command);
  void thridLogin(const QString& json);
  void macBindSuccess();

 private:
  void loadWebBrowser();
  void layOut();
  QLayout* layOutPage();
  void didFinishLoad();
  void exchangeCookies();
  void finishLogin(const QString& ptoken, const QString& mvtk);
  void tell(const QString& trouble);
  void setWindowSize(const QSize& size);

  const QString mJumpurl;
  const QUrl mBlankPage;
  const QUrl mStartPage;
  MVWebView* mWebBrowser = nullptr;
  LoadingView* mLoading = nullptr;
  FlatButton* mBackItem = nullptr;
  QLabel* mTrouble = nullptr;
  Outcome mLoginRet = kNone;
  bool mOnBlankPage = false;
};
