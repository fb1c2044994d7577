#pragma once

#include <QTimer>

#include <memory>

#include "app/MainCenter/top_cover/cover_window.h"
#include "app/MainCenter/top_cover/prize.h"

class KgateExtRequestCallback;
class MVTextField;
class NSImageViewWithClick;
class QBoxLayout;
class QLabel;

// One campaign pop-up: its picture with a countdown, and after a claim the prize or that there is
// none.
class TopCoverWindowController : public QObject {
 public:
  enum State { kCampaign = 0, kWon = 1, kNotWon = 2 };

  // The open way is a page link, or "…|…|winaward|" and the four names of a prize. A timeout of 0
  // is none. Call it once; the window is not shown yet.
  void configWindowStyle(const QString& protocol, const QString& picurl, int timeout,
                         const QString& activityid, QWidget* baseWindow);
  void configQbpawardResultStype(const std::optional<Qbpawardresult>& prize);

  void imageClick();
  void closeBtnClick();
  void timeFireMethod();

  TopCoverWindow* window() const { return mWindow.get(); }
  State type() const { return mType; }

 private:
  void loadUI();
  QWidget* makeActivityView();
  QWidget* makeWiningView();
  QWidget* makeNotWiningView();
  // Its first line holds the heading and the close button.
  QBoxLayout* makeCard(const QString& heading);
  bool signIn();
  void claim();
  void requestWinaward();
  void takeAward(const QVariant& answer);

  std::unique_ptr<TopCoverWindow> mWindow;
  State mType = kCampaign;
  QString mProtocol;
  QString mPicurl;
  QString mActivityid;
  int mTimeout = 0;  // seconds left
  QTimer mTimer;
  MVTextField* mTextField = nullptr;
  MVTextField* mTimeoutField = nullptr;
  std::optional<Qbpawardresult> mQbpawardresultObj;
  KgateExtRequestCallback* mCb = nullptr;
  bool mIsClaiming = false;
};
