#pragma once

#include <QTimer>
#include <QVariant>

#include "app/ComponentCenter/controls/views.h"

class MVImageButton;
class MVTextField;
class QAbstractButton;
class QButtonGroup;

class ReportVideoView : public BlockMouseEventView {
 public:
  using BlockMouseEventView::BlockMouseEventView;

 protected:
  void paintEvent(QPaintEvent* event) override;
};

// Lets a signed-in viewer report the online video as objectionable. It is hidden until then.
class ReportVideoViewController : public ReportVideoView {
 public:
  explicit ReportVideoViewController(QWidget* parent = nullptr);

  // With "vid", "mxid", "title", "isLocal", "isLogin" and "superView" (a QWidget*). Refuses, asks
  // for confirmation, or closes the dialog when it is open.
  void reportVideo(const QVariantMap& param);
  // Shows it in the upper right corner of the "superView".
  void reportVideo();
  void commitReport();
  void closeBtn() { hide(); }
  void reset();

 private:
  void buildFirstView();
  void checkBtn();
  void feedback();
  void showOutcome(bool accepted);
  void SeekTimeOut();
  QWidget* superView() const;

  QWidget* const mFirstView;
  MVTextField* const mSecondView;
  MVTextField* const mVideoTitleLabel;
  MVImageButton* const mCommitBtn;
  QButtonGroup* const mReasons;  // a button's id is its row in the table of reasons
  QVariantMap mParam;
  QTimer mCloseTimer;
  bool mWasAccepted = false;
  unsigned mResets = 0;  // an answer to a report from before the last one is dropped
};
