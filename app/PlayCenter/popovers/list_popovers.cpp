#include "app/PlayCenter/popovers/list_popovers.h"

#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/tabs/popover_cell_view.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/kit/images.h"
#include "app/kit/pin_layout.h"

using namespace play_look;

namespace {

constexpr int kRowHeight = 32;
constexpr int kRowSpacing = 2;
constexpr int kPadding = 4;
constexpr int kFontSize = 13;
constexpr int kNarrowWidth = 70;
constexpr int kNarrowTextWidth = 40;
constexpr int kWidestText = 240;
constexpr QColor kNarrowRowColor(0x26, 0x92, 0xFF);
constexpr QColor kQualityRowColor(0x00, 0x95, 0xFF);

QStringList qualityNames(const QStringList& params) {
  QStringList names = VideoQualityTool::sortQualityParam(params, false);
  for (QString& name : names) name = VideoQualityTool::qualityParam2Quality(name);
  return names;
}

// The sound tracks of a file may have long names.
int widthForNames(const QStringList& names) {
  const QFontMetrics metrics(mv_pingfangRegularFontWithSize(kFontSize));
  int widest = kNarrowTextWidth;
  for (const QString& name : names) widest = std::max(widest, metrics.horizontalAdvance(name) + 2);
  return kNarrowWidth - kNarrowTextWidth + std::min(widest, kWidestText);
}

// Leaves room for the badges.
int widthForQualities(const QStringList& names) {
  if (std::ranges::any_of(names, VideoQualityTool::qualityIsVIPOnly)) return 138;
  return std::ranges::any_of(names, VideoQualityTool::qualityIsFree) ? 130 : 115;
}

}  // namespace

ListPopoverViewController::ListPopoverViewController(QStringList texts, int width,
                                                     const QColor& rowColor)
    : items(std::move(texts)),
      tableView(new NUVSubClickableTableView(rowsSource(), this)),
      mRowColor(rowColor) {
  setBackgroundColor(kPanelGrey);
  setCornerRadius(kPopUpRadius);
  setFixedSize(width, int(items.size()) * (kRowHeight + kRowSpacing) + 2 * kPadding);
  tableView->setGeometry(rect().adjusted(0, kPadding + kRowSpacing / 2, 0, -kPadding));
  tableView->setRowSpacing(kRowSpacing);
}

kit::RowsSource ListPopoverViewController::rowsSource() {
  return {
      .numberOfRows = [this] { return int(items.size()); },
      .heightOfRow = [](int) { return kRowHeight; },
      .viewForRow = [this](int row) { return viewForRow(row); },
      .shouldSelectRow = [this](int row) { return shouldSelectRow(row); },
  };
}

QWidget* ListPopoverViewController::viewForRow(int row) const {
  auto* rowView = new NUVTableRowView;
  rowView->hoverColor = rowView->selectedColor = withAlpha(mRowColor, 0.1);
  rowView->setSelected(isCurrent(row));
  rowView->setCursor(Qt::PointingHandCursor);
  rowView->setFocusPolicy(Qt::TabFocus);
  rowView->setAccessibleName(items[row]);

  auto* cell = new PopoverCellView(rowView);
  cell->titleColor = white(0.85);
  cell->selectedColor = mRowColor;
  cell->textField->setFont(mv_pingfangRegularFontWithSize(kFontSize));
  cell->textField->setText(items[row]);
  cell->imageView->hide();
  cell->setSelected(isCurrent(row));
  completeCell(*cell, row);
  (new kit::PinLayout(rowView))->pin(cell).fill();
  return rowView;
}

void ListPopoverViewController::completeCell(PopoverCellView& cell, int) const {
  cell.setTextFieldWidth(width() - kNarrowWidth + kNarrowTextWidth);
}

NUVPlaySpeedViewController::NUVPlaySpeedViewController()
    : ListPopoverViewController({"2.0X", "1.5X", "1.25X", "1.0X"}, kNarrowWidth, kNarrowRowColor) {}

bool NUVPlaySpeedViewController::shouldSelectRow(int row) {
  if (delegate) delegate->speedViewControllerDidSelected(this, row, items[row]);
  return true;
}

NUVPlayerLangViewController::NUVPlayerLangViewController(const QStringList& langs)
    : ListPopoverViewController(langs, widthForNames(langs), kNarrowRowColor) {}

bool NUVPlayerLangViewController::shouldSelectRow(int row) {
  if (delegate) delegate->playerLangViewControllerDidSelected(row, items[row]);
  return true;
}

MediaResolutionViewController::MediaResolutionViewController(const QStringList& qualityParams)
    : ListPopoverViewController(qualityNames(qualityParams),
                                widthForQualities(qualityNames(qualityParams)), kQualityRowColor) {}

QString MediaResolutionViewController::qualityParamByIndex(int row) const {
  return VideoQualityTool::quality2QualityParam(items[row]);
}

bool MediaResolutionViewController::shouldSelectRow(int row) {
  return delegate && delegate->mediaResolutionDidSelected(row, qualityParamByIndex(row));
}

void MediaResolutionViewController::completeCell(PopoverCellView& cell, int row) const {
  const bool forMembers = VideoQualityTool::qualityIsVIPOnly(items[row]);
  if (!forMembers && !VideoQualityTool::qualityIsFree(items[row])) return;
  cell.imageView->setPixmap(kit::image(forMembers ? "player_vip" : "player_free"));
  cell.imageView->show();
}
