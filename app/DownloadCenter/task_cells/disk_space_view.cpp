/*
 * Shows how full the disk is, as a text and as a partly filled bar. updateSysSpace() measures,
 * stores the used share and asks for a repaint; paintEvent() reads only that share, so the bar is
 * as old as the last measurement.
 */
#include "app/DownloadCenter/task_cells/disk_space_view.h"

#include <QPainter>

#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/layer.h"
#include "common/xo/util/support_helpers.h"

namespace {

constexpr double kGigabyte = 1e9;
constexpr qreal kRadius = 5;
constexpr QColor kUsedColor(46, 179, 255);

}  // namespace

QString HardDiskSpaceView::updateSysSpace() {
  const double available = SystemInfor::fileSystemFreeSpace().value_or(0) / kGigabyte;
  const double total = SystemInfor::fileSystemSpace().value_or(0) / kGigabyte;
  // A size that can't be read counts as 0, and the test avoids dividing by it. With 500 GB in
  // total and 125 free the share is 0.75, which fills 150 of 200 pixels.
  mUsedShare = total > 0 ? (total - available) / total : 0;
  update();
  return QString::asprintf("%.02fGB可用（共%.02fGB）", available, total);
}

void HardDiskSpaceView::paintEvent(QPaintEvent*) {
  const kit::Layer layer{.background = MVColorManager::sharedManager()->searchBackgroundColor(),
                         .borderColor = kHairlineColor,
                         .borderWidth = 1,
                         .cornerRadius = kRadius};
  QPainter painter(this);
  layer.paint(painter, rect());
  painter.setClipPath(layer.outline(rect()));
  painter.fillRect(0, 0, static_cast<int>(mUsedShare * width()), height(), kUsedColor);
}
