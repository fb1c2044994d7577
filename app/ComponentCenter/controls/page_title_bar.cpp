/*
 * Builds a strip of fixed height with a title on the left and, on the right, a button that runs
 * the function given by the owner.
 */
#include "app/ComponentCenter/controls/page_title_bar.h"

#include <QBoxLayout>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/images.h"

namespace {

constexpr int kCloseIconSize = 18;

}  // namespace

PageTitleBar::PageTitleBar(std::function<void()> close, QWidget* parent)
    : MVView(parent), mTitle(new MVTextField(this)) {
  const MVColorManager* colors = MVColorManager::sharedManager();
  setBackgroundColor(colors->searchBackgroundColor());
  setFixedHeight(kHeight);
  mTitle->setTextColor(colors->moduleSubtitleColor());

  auto* closeButton = new MVImageButton(this);
  // The two pictures differ in colour alone, so the cross keeps its place when they change.
  closeButton->setNormalImage(
      kit::icon(kit::Icon::Close, colors->moduleSubtitleColor(), kCloseIconSize));
  closeButton->setNormalHighImage(
      kit::icon(kit::Icon::Close, colors->channelSelectedTitleColor(), kCloseIconSize));
  closeButton->setFixedSize(kHeight, kHeight);
  closeButton->setToolTip("关闭");
  // The bar is the connection's context, so the function is not called once the bar is gone. It
  // must not be empty, as calling an empty std::function throws.
  connect(closeButton, &QAbstractButton::clicked, this, std::move(close));

  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(24, 0, 6, 0);
  // The stretch gives the title all the width that the button leaves.
  row->addWidget(mTitle, 1);
  row->addWidget(closeButton);
}

void PageTitleBar::setTitle(const QString& title) { mTitle->setText(title); }
