#pragma once

#include <QPointer>

#include "app/ComponentCenter/controls/views.h"
#include "app/DB/play_log_item_model.h"

class MVImageButton;
class MVTextField;
class NUVPopover;

class PlayRecordCellView : public NUVTableRowView {
 public:
  PlayRecordCellView(const NUVPlayLogItemModel& item, std::function<void()> deleteAction);

  MVTextField* const userNameTextField;  // the video's title
  MVTextField* const progressTextField;
  MVImageButton* const delButton;

 protected:
  void paintEvent(QPaintEvent*) override;
};

// The latest plays, for the popover of the main window's history button.
class RecordViewController : public MVView {
 public:
  static constexpr char controlName[] = "a2h6d.historysmall";
  static constexpr char pageName[] = "page_nuv_historysmall";

  explicit RecordViewController(QWidget* parent = nullptr);

  // Before each showing. It also gives the view its size.
  void reloadPlayLogData();
  // Is closed after a click on a row.
  void setPopoverDegelate(NUVPopover* popover);
  void deletePlayRecord(const NUVPlayLogItemModel& item);
  QString spmC() const;

  NUVSubClickableTableView* const tableView;
  MVTextField* const messageLabel;

 protected:
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  kit::RowsSource rowsSource();
  void reloadRows();
  void tableViewSelectionDidChange(int row);
  void play(const NUVPlayLogItemModel& item);
  QString spmOf(const NUVPlayLogItemModel& item) const;

  // What the rows show. The history moves on while a film plays, so a row's number is no index.
  QList<NUVPlayLogItemModel> mRows;
  QPointer<NUVPopover> mPopoverDegelate;
};
