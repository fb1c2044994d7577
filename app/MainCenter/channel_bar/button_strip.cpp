#include "app/MainCenter/channel_bar/button_strip.h"

#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/MainCenter/cms_items/page_look.h"

namespace {

constexpr QSize kButtonSize(90, 30);
constexpr int kGap = 5;

int leftOf(qsizetype index) { return int(index) * (kButtonSize.width() + kGap) + kGap; }

}  // namespace

ButtonStrip::ButtonStrip(QWidget* parent, std::function<void(int)> clicked)
    : MVView(parent), mClicked(std::move(clicked)) {
  setBackgroundColor(look::colors().mainBackgroundColor());
}

void ButtonStrip::setTitles(const QStringList& titles) {
  for (CMSChannelButton* button : std::exchange(mButtons, {})) {
    button->hide();
    button->deleteLater();
  }
  const MVColorManager& colors = look::colors();
  for (int index = 0; index < titles.size(); ++index) {
    auto* button = mButtons.emplace_back(new CMSChannelButton(this));
    button->setTitle(titles[index]);
    button->tag = index;
    button->cornerRadius = 3;
    button->backgroundColor = button->normalBackgroundColor = colors.mainBackgroundColor();
    button->selectedBackgroundColor = colors.channelSelectedBackgroundColor();
    button->normalTextColor = colors.channelNormalTitleColor();
    button->selectedTextColor = button->hoverColor = colors.channelSelectedTitleColor();
    button->setChangeCursorWhenHover(true);
    button->setFocusPolicy(Qt::TabFocus);
    button->setGeometry({QPoint(leftOf(index), (kHeight - kButtonSize.height()) / 2), kButtonSize});
    connect(button, &QAbstractButton::clicked, this, [this, index] {
      select(index);
      mClicked(index);
    });
    button->show();
  }
  setFixedSize(leftOf(titles.size()), kHeight);
  select(0);
}

void ButtonStrip::select(int index) {
  for (CMSChannelButton* button : std::as_const(mButtons))
    button->setSelected(button->tag == index);
}
