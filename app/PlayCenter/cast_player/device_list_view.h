#pragma once

#include "app/PlayCenter/cast_player/device_list_parts.h"

// The panel from which the viewer picks a renderer. It sets its own size, follows the engine's list
// for as long as it lives, and grows downwards. Making it starts a search.
class MultiScreenDeviceListView : public FlippedView {
 public:
  explicit MultiScreenDeviceListView(kit::Weak<MultiScreenDeviceListDelegate> listDelegate,
                                     QWidget* parent = nullptr);

  void updateWirelessDeviceList();
  static QList<MVWirelessDevice> generateWirelessItemList();
  // Negative without rows: the bottom block then moves up into the title strip.
  int calcTableHeight() const;
  void onCloseWindow() { hide(); }
  void onHandleWirelessPlayerNotification(const QVariant& event);

  const kit::Weak<MultiScreenDeviceListDelegate> delegate;
  QList<MVWirelessDevice> deviceArr;

  QWidget* const bottomView;
  MultiScreeItemView* const tipItem;
  MultiScreeItemView* const feedbackItem;
  MVWirelessDeviceListTitleView* const listTitleView;
  kit::RowsView* const tableView;
  MVImageButton* const closeButton;

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  int numberOfRowsInTableView() const { return static_cast<int>(deviceArr.size()); }
  QWidget* tableViewViewForTableColumn(int row) const;
  void setUpTable();
  void setUpBottomBlock();
  void setUpCloseButton();
};
