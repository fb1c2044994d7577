#pragma once

#include <QWidget>

#include "sdk/kit/weak.h"

class FlatButton;
class MVImageButton;

class NavViewControllerDelegate {
 public:
  // The first episode's number, the episodes of a tab, and those of the whole list.
  virtual int navBeginNumber() = 0;
  virtual int numberOfTabPage() = 0;
  virtual int numuerOfTotalPage() = 0;
  // Tabs count from 1.
  virtual void navSelected(int tab) = 0;

 protected:
  ~NavViewControllerDelegate() = default;
};

// The strip "1-60 61-120 121-180" between two arrows, above a long list of episodes. It does
// nothing while one of the delegate's numbers is below 1.
class NavViewController : public QWidget {
 public:
  static constexpr int tabCountShowByWidth = 3;
  static constexpr int tabWidth = 60;
  static constexpr int tabSpace = 1;

  explicit NavViewController(QWidget* parent = nullptr);

  // Selects the first tab without telling the delegate.
  void reloadData();
  // Selects the tab, if there is one, and tells the delegate.
  void checkTabNum(int tab);
  void pageClick(FlatButton* sender);
  void leftClick() { checkTabNum(mSelectedTabNumber - 1); }
  void rightClick() { checkTabNum(mSelectedTabNumber + 1); }

  int tabCountNumber() const { return mTabCountNumber; }
  int selectedTabNumber() const { return mSelectedTabNumber; }
  const QList<FlatButton*>& pageBtnArray() const { return mPageBtnArray; }
  QSize sizeHint() const override;

  kit::Weak<NavViewControllerDelegate> delegate;
  MVImageButton* const leftButton;
  MVImageButton* const rightButton;

 protected:
  void resizeEvent(QResizeEvent*) override { placeButtons(); }

 private:
  bool hasEpisodes() const;
  void initData();
  void initBar();
  void placeButtons();
  // Shows the group of three that holds the selected tab.
  void setSelectedTab();
  void enableLeftOrRightBtn();
  int firstShownTab() const;
  QString titleOf(int tab) const;

  QList<FlatButton*> mPageBtnArray;
  int mTabCountNumber = 0;
  int mSelectedTabNumber = 1;
};
