/*
 * Draws the pop-up list of qualities and passes a chosen row to the delegate. Labels are stored
 * from the lowest up but shown from the highest down, so rows are turned into indexes of
 * `qualityArr` on the way in and out. initTableView() has to run before setCurrentQuality(), which
 * uses the table.
 */
#include "app/DownloadCenter/download_manager/quality_list.h"

#include <QPainter>

#include "app/ComponentCenter/controls/text_views.h"
#include "app/kit/images.h"

namespace {

constexpr int kColumnWidth = 50;
constexpr int kRowHeight = 24;
constexpr int kRowSpacing = 2;
constexpr int kRowRadius = 3;
constexpr float kMarkOpacity = 0.2f;  // the text over it may have the same colour

}  // namespace

void CustomComboBoxView::initTableView() {
  // Without a data source the list is empty, and without a delegate no row can be selected.
  tableView = new NUVSubClickableTableView(
      {.numberOfRows = [this] { return numberOfRowsInTableView(); },
       .heightOfRow = [](int) { return kRowHeight; },
       .viewForRow = [this](int row) { return viewForRow(row); },
       .shouldSelectRow =
           [this](int row) { return delegate && delegate->SelectRow(indexOfRow(row)); }},
      this);
  tableView->setObjectName("qualityComlun");
  tableView->setFixedWidth(kColumnWidth);
  tableView->setRowSpacing(kRowSpacing);
}

void CustomComboBoxView::setCurrentQuality(const QString& label) {
  mCurrentQuality = label;
  tableView->reloadData();
  // After the reload, as the height to centre depends on the rows.
  tableView->move((width() - kColumnWidth) / 2, (height() - tableView->widget()->height()) / 2);
}

// With three labels, row 0 shows index 2. The current row is found by its text, so a label that is
// not listed marks nothing.
QWidget* CustomComboBoxView::viewForRow(int row) const {
  auto* cell = new NUVRoundedTextCell(qualityArr.value(indexOfRow(row)));
  const bool isCurrent = cell->text() == mCurrentQuality;
  QColor mark = selectedItembackColor;
  mark.setAlphaF(isCurrent ? kMarkOpacity : 0);
  cell->cornerRadius = kRowRadius;
  cell->setFocusPolicy(Qt::TabFocus);
  cell->setAlignment(Qt::AlignCenter);
  cell->setBackgroundColor(mark);
  cell->setTextColor(isCurrent ? selectedItemTextColor : normalItemColor);
  return cell;
}

void CustomComboBoxView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawPixmap(rect(), kit::image("qualityRect"));
}
