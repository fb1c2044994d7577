/*
 * Shows one filter category as buttons that wrap into lines, and tells its delegate about picks,
 * removed chips and changes of height. Choices and chips share one list, choices first, so a
 * choice's index is also its button's index. Each change of content or width ends in
 * layoutButtons, which places the buttons and works out the row's height. Chips are found by their
 * category title through a map that must match the button list.
 */
#include "app/MainCenter/filter_page/filter_row_view.h"

#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/MainCenter/cms_components/header_controls.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/images.h"

namespace {

constexpr int kButtonSpacing = 5;
constexpr int kTitleLeft = 16;
constexpr int kMargin = 10;  // after the title, above and below the buttons
constexpr int kCollapseGap = 15;
constexpr int kCountRight = 20;
constexpr QSize kChoiceGrowth(10, -6);
constexpr QSize kChipGrowth(24, -6);
constexpr int kFirstTag = 100;
constexpr int64_t kTenThousand = 10000;

}  // namespace

CMSFilterRowView::CMSFilterRowView(bool firstRow, QWidget* parent)
    : QWidget(parent),
      isFirstRow(firstRow),
      titleTextField(look::label(this, look::fonts().fontPingfangRegular14(),
                                 look::colors().moduleTitleColor())),
      totalResultTextField(new QLabel(this)),
      collapseButton(makePictureButton(this, "filterview_up_button", "收起筛选", [this] {
        if (delegate) delegate->filterRowViewDidClickCollapse(this);
      })) {
  totalResultTextField->setFont(titleTextField->font());
  totalResultTextField->setPalette(titleTextField->palette());
  totalResultTextField->setTextFormat(Qt::RichText);
  // Without a count the label must take no width, as layoutButtons subtracts it from the room for
  // the buttons.
  totalResultTextField->resize(0, 0);
}

void CMSFilterRowView::reloadWithCategory(const CMSFilterCategory& category) {
  mFilterCategory = category;
  // Chips are in the button list too and go with it, so the map must not keep pointers to them.
  mSelectedConditionMapper.clear();
  while (!mButtons.isEmpty()) removeButton(mButtons.last());
  titleTextField->setText(category.title);
  for (int index = 0; index < category.filterDataItems.size(); ++index) {
    CMSChannelButton* choice = addButton();
    choice->setTitle(category.filterDataItems[index].title);
    choice->normalTextColor = look::kGrey;
    choice->hoverColor = Colors::highlight;
    choice->normalBackgroundColor = Qt::transparent;
    choice->resize(choice->fittedSize() + kChoiceGrowth);
    // Picks in the first row never make a chip.
    connect(choice, &QAbstractButton::clicked, this,
            [this, index] { selectButton(index, !isFirstRow); });
  }
  // Null for a category without choices.
  mSelectedButton = mButtons.value(0);
  if (mSelectedButton) mSelectedButton->setSelected(true);
  layoutButtons();
}

CMSChannelButton* CMSFilterRowView::addButton() {
  auto* button = new CMSChannelButton(this);
  // Counting on from the last button keeps the tags distinct after a removal in the middle: 100
  // and 102 are followed by 103.
  button->tag = mButtons.isEmpty() ? kFirstTag : mButtons.last()->tag + 1;
  button->setFont(look::fonts().fontPingfangRegular14());
  button->cornerRadius = 10;
  button->selectedBackgroundColor = Colors::highlight;
  button->setChangeCursorWhenHover(true);
  button->setFocusPolicy(Qt::TabFocus);
  button->show();
  return mButtons.emplace_back(button);
}

CMSChannelButton* CMSFilterRowView::addChip(const QString& key) {
  CMSChannelButton* chip = addButton();
  chip->norImage = kit::image("button_close");
  chip->imagePosition = CMSChannelButton::ImagePosition::Right;
  chip->imagePositionXOffset = 20;
  chip->imagePositionYOffset = -5;
  chip->midTextAlignment = false;
  chip->titlePositionOffsetX = -3;
  chip->normalTextColor = Qt::white;
  chip->normalBackgroundColor = Colors::highlight;
  connect(chip, &QAbstractButton::clicked, this, [this, key] { removeConditionButton(key); });
  return chip;
}

// Hides the button and takes it off the list at once, since the deletion waits for the event loop
// and the next layout must not count it.
void CMSFilterRowView::removeButton(CMSChannelButton* button) {
  mButtons.removeOne(button);
  button->hide();
  button->deleteLater();  // Its click may have led here.
}

void CMSFilterRowView::layoutButtons() {
  titleTextField->adjustSize();
  const int left = kTitleLeft + titleTextField->width() + kMargin;
  const int countLeft = width() - kCountRight - totalResultTextField->width();
  // The first row keeps room at the right for the collapse button and the count; the others use
  // the full width.
  const int right = isFirstRow ? countLeft - kCollapseGap - collapseButton->width() : width();
  // An empty rectangle one gap before the first place. With a title 28 wide, left is 16 + 28 + 10
  // = 54, this starts at 49, and the first button lands at 49 + 0 + 5 = 54. Being empty, it also
  // keeps a first button that is too wide from wrapping.
  QRect last(left - kButtonSpacing, kMargin, 0, 0);
  for (CMSChannelButton* button : std::as_const(mButtons)) {
    QPoint place(last.x() + last.width() + kButtonSpacing, last.y());
    if (!last.isEmpty() && place.x() + button->width() > right)
      place = {left, last.y() + last.height() + kButtonSpacing};
    button->move(place);
    last = button->geometry();
  }
  collapseButton->setVisible(isFirstRow && !mButtons.isEmpty());
  collapseButton->move(last.x() + last.width() + kCollapseGap,
                       last.y() + (last.height() - collapseButton->height()) / 2);

  // A hidden row still has a height of 1, and one without buttons has just the margin.
  const int needed = mShouldHideSelf      ? 1
                     : mButtons.isEmpty() ? kMargin
                                          : last.y() + last.height() + kMargin;
  titleTextField->move(kTitleLeft, (needed - titleTextField->height()) / 2 - 1);
  totalResultTextField->move(countLeft, (needed - totalResultTextField->height()) / 2 - 1);
  setHidden(mShouldHideSelf);
  // The height is stored before resizing, because the resize event runs this method again; that
  // second pass finds the same height and ends here.
  if (std::exchange(mCurrentHeight, needed) == needed) return;
  resize(width(), needed);
  if (delegate) delegate->filterRowViewHeightDidChange(this, needed);
}

// Tells the delegate even if the choice was selected already, so a repeated click sends a new
// request. An index past the choices is ignored.
void CMSFilterRowView::selectButton(int index, bool updatesCondition) {
  if (index >= mFilterCategory.filterDataItems.size()) return;
  mSelectedButton->setSelected(false);
  mSelectedButton = mButtons[index];
  mSelectedButton->setSelected(true);
  if (delegate)
    delegate->filterRowViewDidSelectItem(this, index, mFilterCategory.filterDataItems.at(index),
                                         updatesCondition);
}

// Passes false because the chip is already gone when this is called; the delegate still hears of
// the pick and sends the request.
void CMSFilterRowView::resetToFirstItem() { selectButton(0, false); }

void CMSFilterRowView::selectItem(const QString& categoryTitle, const QString& itemTitle) {
  if (mFilterCategory.title != categoryTitle) return;
  const auto& items = mFilterCategory.filterDataItems;
  // A title that is not found gives the number of items as index, which selectButton ignores.
  selectButton(int(std::ranges::find(items, itemTitle, &CMSFilterDataItem::title) - items.begin()),
               !isFirstRow);
}

void CMSFilterRowView::hideIfCategoryTitle(const QString& title) {
  // The null check keeps an untitled row visible when no title is fixed, as two null strings
  // compare equal.
  mShouldHideSelf = !mFilterCategory.title.isNull() && mFilterCategory.title == title;
  layoutButtons();
}

void CMSFilterRowView::updateTotalResultCount(int64_t count) {
  // Up to 10000 the number is written out; above that it is given in units of 10000 with two
  // decimals, so 25000 becomes "2.50万".
  const QString number = count <= kTenThousand
                             ? QString::number(count)
                             : QString::number(float(count) / kTenThousand, 'f', 2) + "万";
  totalResultTextField->setText(
      QString("共 <font color='%1'>%2</font> 条筛选结果").arg(Colors::highlight.name(), number));
  totalResultTextField->adjustSize();
  totalResultTextField->show();
  layoutButtons();
}

void CMSFilterRowView::forgetTotalResultCount() { totalResultTextField->hide(); }

void CMSFilterRowView::updateCondition(const QString& key, const QString& value) {
  if (value.isNull()) {
    if (CMSChannelButton* chip = mSelectedConditionMapper.take(key)) removeButton(chip);
  } else {
    // A reference into the map: a new key starts as null and the assignment below stores its chip.
    // addChip must not change the map meanwhile.
    CMSChannelButton*& chip = mSelectedConditionMapper[key];
    if (!chip) chip = addChip(key);
    chip->setTitle(value);
    chip->resize(chip->fittedSize() + kChipGrowth);
  }
  layoutButtons();
}

void CMSFilterRowView::removeConditionButton(const QString& key) {
  updateCondition(key, {});
  if (delegate) delegate->filterRowViewDidRemoveCondition(this, key);
}
