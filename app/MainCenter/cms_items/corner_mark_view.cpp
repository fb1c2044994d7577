/*
 * Draws a small rounded badge whose width follows its text within limits; mouse events pass
 * through to what lies beneath.
 */
#include "app/MainCenter/cms_items/corner_mark_view.h"

#include "app/MainCenter/cms_items/page_look.h"

namespace {

constexpr int kNarrowest = 32;
constexpr int kWidest = 56;
constexpr int kHeight = 18;
constexpr int kTextPadding = 6;

}  // namespace

NUVCornerMarkView::NUVCornerMarkView(QWidget* parent)
    : MVView(parent), mTextField(look::label(this, look::fonts().fontYaheiBold12(), Qt::white)) {
  setCornerRadius(2);
  setBackgroundColor({});
  setAttribute(Qt::WA_TransparentForMouseEvents);
  mTextField->setAlignment(Qt::AlignCenter);
}

void NUVCornerMarkView::setMarkText(const QString& text) {
  mTextField->setText(text);
  // The text must be set before it is measured. A text 40 wide gives 46, one of 20 gives 32 and
  // one of 60 gives 56.
  resize(std::clamp(look::textWidth(mTextField) + kTextPadding, kNarrowest, kWidest), kHeight);
  mTextField->setGeometry(rect().translated(0, -1));
}
