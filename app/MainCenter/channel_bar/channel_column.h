#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "app/MainCenter/cms_data/channel_list.h"
#include "sdk/kit/weak.h"

class CMSChannelButton;
class MVScrollView;

// A column of rows that scrolls when the window is too low for it.
class CMSChannelView : public MVView {
 public:
  CMSChannelView(kit::RowsSource source, QWidget* parent);

  void reload() { tableView->reloadData(); }

  MVScrollView* const tableContainerView;
  NUVSubClickableTableView* const tableView;
};

class CMSChannelViewDelegate {
 public:
  // Without items when no channel is chosen any more.
  virtual void loadSecondChannelView(const CMSChannelItems& items) = 0;
  // For the items of a new list: false unless the page that was opened last is one of them. Then it
  // stays.
  virtual bool keepPageAmong(const CMSChannelItems& items) = 0;
  // Whether something else lies over the channel's page.
  virtual bool isPageCovered() const = 0;

 protected:
  ~CMSChannelViewDelegate() = default;
};

// The channels at the side of the pages. It chooses the first when it first appears, and when a new
// list lacks the channel that the viewer is looking at.
class CMSChannelViewController : public QWidget {
 public:
  explicit CMSChannelViewController(QWidget* parent = nullptr);

  // While a page covers all channels, none is marked.
  void setCovered(bool covered);

  kit::Weak<CMSChannelViewDelegate> delegate;
  CMSChannelViewModel* const cmsChannelVM;
  CMSChannelView* const channelView;

 private:
  void showEvent(QShowEvent*) override;
  QWidget* viewForRow(int row);
  void loadFirstChannel() { channelClick(0); }
  void channelClick(int row);
  void select(int row);
  void followNewList();

  bool mHaveFirstAppear = false;
  bool mIsCovered = false;
  int mSelectedRow = 0;
  QMap<int, QPointer<CMSChannelButton>> mChannelBtnArray;  // by row
};
