#include "app/PlayCenter/popovers/more_menu.h"

#include <QLabel>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/kit/images.h"

using namespace play_look;

namespace {

constexpr QSize kEntrySize(92, 34);
constexpr int kPadding = 4;
constexpr int kIconLeft = 18;
constexpr int kTitleLeft = 24;

}  // namespace

MoreMenuViewController::MoreMenuViewController(QWidget* parent) : MVView(parent) {
  setBackgroundColor(kPanelGrey);
  setCornerRadius(kPopUpRadius);
  setFixedSize(kEntrySize.width(), 2 * (kEntrySize.height() + kPadding));
  addEntry(0, "share", "分享", [this] { shareVideoClick(); });
  addEntry(1, "report", "举报", [this] { reportVideoClick(); });
}

void MoreMenuViewController::addEntry(int row, const char* image, const QString& title,
                                      std::function<void()> action) {
  const QRect frame(QPoint(0, kPadding + row * kEntrySize.height()), kEntrySize);
  auto* icon = new QLabel(this);
  icon->setPixmap(kit::image(image));
  icon->setGeometry(frame.adjusted(kIconLeft, 0, 0, 0));

  MVImageButton* button = makeImageButton(this, {}, {}, std::move(action));
  button->setGeometry(frame);
  button->setContentsMargins(kTitleLeft, 0, 0, 0);
  button->setFont(mv_pingfangRegularFontWithSize(13));
  button->setNormalTitleColor(white(0.85));
  button->setHighTitleColor(kHighlightBlue);
  button->setTitle(title);
}

void MoreMenuViewController::shareVideoClick() {
  if (delegate) delegate->shareVideo();
}

void MoreMenuViewController::reportVideoClick() {
  if (delegate) delegate->moreMenuReport();
}
