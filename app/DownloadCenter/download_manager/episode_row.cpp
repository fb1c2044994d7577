/*
 * Builds one row of episode buttons, fills it with a run of episodes and reports what is chosen.
 * The constructor makes all buttons hidden; setShowView() then numbers and reveals those that have
 * an episode. A press goes through cellItemClick() to the delegate, which can undo it, and the
 * selection is read back from the buttons themselves. setShowView() disables buttons and adds
 * badges but does not take either back, so a new page needs new rows.
 */
#include "app/DownloadCenter/download_manager/episode_row.h"

#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/views/episode_button.h"
#include "app/kit/images.h"

using namespace operation_limits;

// Any type other than kGrid gets the layout for titles.
const DownloadCellView::Layout& DownloadCellView::layoutOf(int type) {
  static constexpr Layout kGridLayout{10, {45, 40}, 7, 52, 7, 527, "download_epsode"};
  static constexpr Layout kTitleLayout{2, {257, 32}, 6, 263, 6, 532, "download_variety"};
  return type == kGrid ? kGridLayout : kTitleLayout;
}

DownloadCellView::DownloadCellView(int rowType, QWidget* parent)
    : FlippedView(parent), type(rowType) {
  const Layout& look = layoutOf(type);
  const QString image = look.image;
  resize(look.columnWidth, look.button.height());
  for (int i = 0; i < look.perRow; ++i) {
    // In the grid the last button starts at 7 + 52 * 9 = 475 and ends at 520, which leaves the
    // same margin of 7 in a column of 527.
    const QRect frame({look.left + look.step * i, 0}, look.button);
    auto* button = new EpisodeBtn(frame, kit::image(image), this);
    button->norImage = kit::image(image);
    button->highImage = kit::image(image + "_high");
    button->selectedImage = kit::image(image + "_selected");
    button->normalTextColor = MVColorManager::sharedManager()->moduleTitleColor();
    button->midTextAlignment = type == kGrid;
    button->setFocusPolicy(Qt::TabFocus);
    button->hide();
    // It toggles when pressed, wherever it is released.
    connect(button, &EpisodeBtn::pressed, this, [this, button] { cellItemClick(button); });
    mButtons << button;
  }
}

// The number advances for hidden buttons too, so an episode without a title leaves a gap and the
// others keep their places. With first 41 and max 44 a grid row shows four buttons and hides six.
void DownloadCellView::setShowView(int first, int max, const EpisodeTexts& titles,
                                   const EpisodeTexts& operationLimits) {
  int episode = first;
  for (EpisodeBtn* button : std::as_const(mButtons)) {
    const int number = episode++;
    const QString title = type == kGrid ? QString::number(number) : titles.value(number);
    button->setHidden(number > max || title.isEmpty());
    if (button->isHidden()) continue;
    button->index = number;
    button->setText(title);
    button->setShortcut({});  // An "&" in a title would make one.
    setPlainToolTip(button, title);
    const QString limit = operationLimits.value(number);
    if (limit == kDownloadDisabled || limit == kDisabled) button->setEnabled(false);
    // Stays enabled; the delegate decides whether this viewer may choose it.
    if (limit == kVipAllow) button->cornerImage = kit::image("vip");
  }
}

QList<EpisodeBtn*> DownloadCellView::downloadShowBtn() const {
  QList<EpisodeBtn*> shown = mButtons;
  // isHidden() is the button's own flag. isVisible() would be false for all of them until the
  // window is shown.
  shown.removeIf([](const EpisodeBtn* button) { return button->isHidden(); });
  return shown;
}

QList<int> DownloadCellView::downloadSelectedIndex() const {
  QList<int> episodes;
  for (const EpisodeBtn* button : downloadShowBtn()) {
    // selectAllCell() also marks disabled buttons, so they are left out here.
    if (button->selected() && button->isEnabled()) episodes << button->index;
  }
  return episodes;
}

int DownloadCellView::curViewExistItemNum() const {
  return static_cast<int>(std::ranges::count_if(downloadShowBtn(), &QWidget::isEnabled));
}

void DownloadCellView::selectAllCell(bool selected) {
  for (EpisodeBtn* button : downloadShowBtn()) button->setSelected(selected);
}

void DownloadCellView::cellItemClick(EpisodeBtn* button) {
  if (delegate) delegate->listCellSelected(this, button);
}
