#include "app/MainCenter/channel_bar/button_strip.h"

#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/MainCenter/cms_items/page_look.h"

namespace {

constexpr QSize kButtonSize(90, 30);
constexpr int kGap = 5;
constexpr int kRoomBeside = 7;  // on both sides

}  // namespace

ButtonStrip::ButtonStrip(QWidget* parent, std::function<void(int)> clicked)
    : MVView(parent), mClicked(std::move(clicked)) {
  setBackgroundColor(look::colors().mainBackgroundColor());
  parent->installEventFilter(this);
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
    connect(button, &QAbstractButton::clicked, this, [this, index] {
      select(index);
      mClicked(index);
    });
    button->show();
  }
  placeButtons();
  select(0);
}

bool ButtonStrip::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Resize) placeButtons();
  return false;
}

// In a narrow window they are narrower, or the last would be out of sight.
void ButtonStrip::placeButtons() {
  const int count = int(mButtons.size());
  const int room = parentWidget()->width() - 2 * kRoomBeside - kGap;
  const int step = std::clamp(room / std::max(count, 1), kGap, kButtonSize.width() + kGap);
  for (CMSChannelButton* button : std::as_const(mButtons))
    button->setGeometry(button->tag * step + kGap, (kHeight - kButtonSize.height()) / 2,
                        step - kGap, kButtonSize.height());
  setFixedSize(count * step + kGap, kHeight);
}

void ButtonStrip::select(int index) {
  for (CMSChannelButton* button : std::as_const(mButtons))
    button->setSelected(button->tag == index);
}
