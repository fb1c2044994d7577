#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "sdk/kit/weak.h"

class FlatButton;
class MVImageButton;

class DownloadNavViewDelegate {
 public:
  virtual void DownloadNavSelected(int page) = 0;

 protected:
  ~DownloadNavViewDelegate() = default;
};

// Tabs for pages of 40 episodes, six at a time, and two arrows that step through all pages.
class DownloadNavView : public FlippedView {
 public:
  using FlippedView::FlippedView;

  // Once, when the numbers below and the width are set.
  void initBar();
  // Shows the tabs around the selected page.
  void setSelectedTab();
  void pageClick(FlatButton* tab);
  void leftClick() { choose(selectedTabNumber - 1); }
  void rightClick() { choose(selectedTabNumber + 1); }
  void enableLeftOrRightBtn();

  int32_t beginEpisode = 1;
  int32_t totalEpisode = 0;
  int32_t countTabs = 0;
  int32_t selectedTabNumber = 1;  // from 1
  QList<FlatButton*> tabs;
  MVImageButton* leftButton = nullptr;
  MVImageButton* rightButton = nullptr;
  kit::Weak<DownloadNavViewDelegate> delegate;

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  MVImageButton* addArrow(const char* image, int fromRight, void (DownloadNavView::*action)());
  int pageOfTab(qsizetype tab) const;
  QString labelOf(int page) const;
  void choose(int page);
};
