#pragma once

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/kit/rows_view.h"

class NUVSubClickableTableView;

// The scrolling column of a page's modules. It fills this view up to a greatest width, and stays in
// the middle beyond it.
class ModuleList : public QWidget {
  Q_OBJECT

 public:
  static constexpr int kTableViewMaxWidth = 1577;
  static constexpr int kCMSModuleVerticalSpacing = 24;

  ModuleList(kit::RowsSource source, QWidget* parent);

  int contentWidth() const { return std::min(width(), kTableViewMaxWidth); }
  int offset() const { return scrollView->documentVisibleRect().y(); }
  // Also when all of the list is in sight.
  bool isNearEnd() const;
  void scrollToTop();
  void forwardScrollWheel(QWheelEvent* event);

  MVScrollView* const scrollView;
  NUVSubClickableTableView* const tableView;

 signals:
  void scrolled();
  void resized();

 private:
  void resizeEvent(QResizeEvent*) override;
  void showEvent(QShowEvent*) override;
  void wheelEvent(QWheelEvent* event) override { forwardScrollWheel(event); }
};
