/*
 * Paints a rounded bubble with one of three fixed texts. showLoadState picks the text, sets the
 * size and asks for a repaint, which shortens the text to fit.
 */
#include "app/MainCenter/cms_modules/load_tip_view.h"

#include <QPainter>

#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/layer.h"

namespace {

// Indexed by State, so the order must follow that enum.
constexpr const char* kTips[] = {"努力加载中", "已为您更新到最新内容", "内容加载失败请刷新重试"};
constexpr QSize kFirstSize(160, 28);
constexpr QSize kSize(180, 28);
// Both sides together: a width of 180 leaves 150 for the text.
constexpr int kTextMargins = 30;
constexpr QColor kShade(4, 4, 4, 128);

}  // namespace

CMSLoadTipView::CMSLoadTipView(QWidget* parent) : QWidget(parent) {
  resize(kFirstSize);
  setFont(look::fonts().fontPingfangMedium13());
  // Clicks pass through to what lies under the bubble.
  setAttribute(Qt::WA_TransparentForMouseEvents);
}

void CMSLoadTipView::showLoadState(unsigned state) {
  // As the state is unsigned, a negative number turns into a large one and is refused here too.
  if (state >= std::size(kTips)) return;
  mLoadTip = kTips[state];
  resize(kSize);
  update();
}

void CMSLoadTipView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  // On the page's own ground, or the titles of the tabs under it would show through its text.
  for (const QColor& fill : {look::colors().cmsBackgroundColor(), kShade})
    kit::Layer{.background = fill, .cornerRadius = height() / 2.0}.paint(painter, rect());
  painter.setPen(Qt::white);
  painter.drawText(rect().translated(0, -1), Qt::AlignCenter,
                   fontMetrics().elidedText(mLoadTip, Qt::ElideRight, width() - kTextMargins));
}
