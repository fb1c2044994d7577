/*
 * Lays out the items that differ from the plain poster: a large card, a list row, a captioned
 * picture, its round variant and a ranked poster. They reuse the poster and text views of
 * CMSItemView and move, hide or add to them. Content is set first and geometry follows, because
 * several positions depend on the measured width of the title or on whether a picture is shown. A
 * late picture or a new size therefore runs the layout again.
 */
#include "app/MainCenter/cms_items/item_kinds.h"

#include <QMouseEvent>
#include <QPainter>

#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/MainCenter/cms_items/corner_mark_view.h"
#include "app/MainCenter/cms_items/page_look.h"

namespace {

namespace card {
constexpr int kMargin = 16;
constexpr int kPictureHeight = 72;
constexpr int kPictureGap = 12;
// From the small picture's top.
constexpr int kTitleTop = 4;
constexpr int kSubtitleTop = 26;
constexpr int kDetailTop = 49;
}  // namespace card

namespace row {
constexpr int kPictureLeft = 2;
constexpr int kTextGap = 6;
constexpr int kTitleRight = 5;
constexpr int kSubtitleRight = 10;
constexpr int kSubtitleHeight = 18;
constexpr int kBarHeight = 2;
}  // namespace row

// Width over height: a picture 148 wide is 200 high.
constexpr qreal kPictureRatio = 0.74;
constexpr int kCircleSideMargin = 25;
constexpr int kCircleGap = 10;
constexpr int kRingWidth = 3;
constexpr int kBadgeLeft = 8;

}  // namespace

CMSBigHorizontalItemView::CMSBigHorizontalItemView(ItemViewModel item, QWidget* parent)
    : CMSItemView(std::move(item), parent),
      smallImageView(new QLabel(this)),
      catetoryDetailLabel(look::label(this, look::fonts().fontPingfangRegular12(),
                                      look::colors().moduleSubtitleColor())) {
  smallImageView->resize(card::kPictureHeight, card::kPictureHeight);
}

// The title's font has to be set before the update, which measures the title to choose between one
// line and two.
void CMSBigHorizontalItemView::layoutUI() {
  CMSItemView::layoutUI();
  titleTextField->setFont(look::fonts().fontYaheiBold16());
  updateWithViewModel(itemViewModel());
}

void CMSBigHorizontalItemView::updateWithViewModel(const ItemViewModel& item) {
  CMSItemView::updateWithViewModel(item);
  // The visibility is settled before the frames are computed, since updateSubviewsFrame reads it
  // to place the texts.
  smallImageView->setVisible(!item->verticalImg.isEmpty());
  if (!item->verticalImg.isEmpty()) {
    // The height is asked for in device pixels: at a scale of 2, 72 becomes 144.
    const auto config = MVOBXImageResizeConfig::configWithHeight(
        unsigned(card::kPictureHeight * maxBackingScaleFactor()));
    obx_setResizedImageWithURL(
        smallImageView, item->verticalImg, {}, config,
        {.completed = [this](const QImage& picture, auto&) { showSmallPicture(picture); }});
  }
  // This replaces the title that the base class may have set, so it has to come after the base
  // update.
  if (!item->category.isEmpty()) titleTextField->setText(item->title + " · " + item->category);
  catetoryDetailLabel->setText(item->info);
  updateSubviewsFrame();
}

// Without it the texts take its room.
void CMSBigHorizontalItemView::showSmallPicture(const QImage& picture) {
  if (picture.isNull()) {
    smallImageView->hide();
  } else {
    // The picture is fitted into a box of 144 by 72 with its proportions kept: 100 by 200 becomes
    // 36 by 72, and 300 by 100 becomes 144 by 48. The label takes the fitted width but stays 72
    // high, so the band keeps its height.
    const QSize size =
        picture.size().scaled(2 * card::kPictureHeight, card::kPictureHeight, Qt::KeepAspectRatio);
    // The pixmap is scaled to device pixels and then told its ratio, so it stays sharp and still
    // shows at the logical size.
    QPixmap small = resizedImage(QPixmap::fromImage(picture), size * devicePixelRatioF());
    small.setDevicePixelRatio(devicePixelRatioF());
    smallImageView->setPixmap(small);
    smallImageView->resize(size.width(), card::kPictureHeight);
  }
  // The texts start where the picture ends, so its new width or its absence moves them.
  updateSubviewsFrame();
}

// Places the band from the bottom up. With a height of 300 its top is at 300 - 16 - 72 = 212.
// Beside a picture 72 wide the texts start at 16 + 72 + 12 = 100, without one at 16. isHidden is
// asked rather than isVisible because it also holds while the card itself is not on screen yet.
void CMSBigHorizontalItemView::updateSubviewsFrame() {
  CMSItemView::updateSubviewsFrame();
  const int top = height() - card::kMargin - card::kPictureHeight;
  const int left = card::kMargin +
                   (smallImageView->isHidden() ? 0 : smallImageView->width() + card::kPictureGap);
  smallImageView->move(card::kMargin, top);
  titleTextField->move(left, top + card::kTitleTop);
  subtitleTextField->move(left, top + card::kSubtitleTop);
  catetoryDetailLabel->move(left, top + card::kDetailTop);
  // The lines are moved before they are resized, as textFieldFitSize reads their x.
  for (MVTextField* line : {titleTextField, subtitleTextField, catetoryDetailLabel})
    line->resize(textFieldFitSize(line));
  updateLinesOfTitle();
}

// The width runs from the field's left edge to the card's right edge, so the field must be in
// place already.
QSize CMSBigHorizontalItemView::textFieldFitSize(const MVTextField* field) const {
  return {width() - field->x(), kLineHeight};
}

// A title too wide for the room gets a second line, and the subtitle is hidden because that line
// takes its place. With room for 200, a title of 250 becomes 200 wide on two lines, while one of
// 120 stays 120 wide on one line with the subtitle shown. It runs last in the layout, as it
// overrides the size given there.
void CMSBigHorizontalItemView::updateLinesOfTitle() {
  const int room = width() - titleTextField->x();
  const int wanted = look::textWidth(titleTextField);
  titleTextField->resize(std::min(room, wanted), wanted > room ? 2 * kLineHeight + 1 : kLineHeight);
  subtitleTextField->setVisible(wanted <= room);
}

void CMSBigHorizontalItemView::paintEvent(QPaintEvent*) {
  QColor ground = look::colors().searchBackgroundColor();
  ground.setAlphaF(0.5);
  QPainter painter(this);
  // The ground starts at the poster's top edge, so a strip above the poster stays unpainted if the
  // poster sits lower than the card.
  kit::Layer{.background = ground, .cornerRadius = 4}.paint(
      painter, rect().adjusted(0, posterView->y(), 0, 0));
}

CMSPlayListItemView::CMSPlayListItemView(ItemViewModel item, QWidget* parent)
    : CMSItemView(std::move(item), parent), progressView(new MVProgressIndicator(this)) {
  progressView->indicatorColor = look::kAccent;
  setCursor(Qt::PointingHandCursor);
}

void CMSPlayListItemView::layoutUI() {
  CMSItemView::layoutUI();
  posterView->enableImageMagnify = false;
  shouldDisableSummaryUpdate = true;
  for (QWidget* unused :
       QList<QWidget*>{gradientBacking, summaryTextField, markImageView, cornerMarkView})
    unused->hide();
  showProgress();
}

// The base update is not called; the parts a row needs are filled in one by one. The frames come
// last because the title's height depends on its new text.
void CMSPlayListItemView::updateWithViewModel(const ItemViewModel& item) {
  showPoster(item);
  showTexts();
  showProgress();
  updateSubviewsFrame();
}

void CMSPlayListItemView::showProgress() {
  const int watched = itemViewModel()->playPercetage();
  // -1 means there is no progress to show and hides the bar, while 0 shows it empty. Values are
  // held to the bar's range, so 130 shows as 100.
  progressView->setCurrentValue(std::clamp(watched, 0, 100));
  progressView->setVisible(watched != -1);
}

void CMSPlayListItemView::mousePressEvent(QMouseEvent* event) {
  // Accepting the left press makes Qt send the matching release here; other buttons are passed on
  // to the parent.
  event->setAccepted(event->button() == Qt::LeftButton);
}

void CMSPlayListItemView::mouseReleaseEvent(QMouseEvent* event) {
  // A release outside the row does nothing, so a press can be called off by dragging away.
  if (event->button() != Qt::LeftButton || !rect().contains(event->pos())) return;
  const auto open = posterView->clickBlock;  // a copy, as the row may go with it
  open();
}

// The picture is 16:9 at the full height and the texts take the rest. A row of 300 by 72 has a
// picture 128 wide, texts from 2 + 128 + 6 = 136 and room for 300 - 136 - 5 = 159; a wider title
// gets two lines. The bar lies at 70, on the bottom edge, and the subtitle at 52, right above it.
void CMSPlayListItemView::updateSubviewsFrame() {
  posterView->setGeometry(row::kPictureLeft, 0, qRound(height() * 16.0 / 9), height());
  const int left = row::kPictureLeft + posterView->width() + row::kTextGap;
  const int room = width() - left - row::kTitleRight;
  const int barTop = height() - row::kBarHeight;
  titleTextField->setGeometry(
      left, 0, room, look::textWidth(titleTextField) > room ? 2 * kLineHeight : kLineHeight);
  progressView->setGeometry(left, barTop, room, row::kBarHeight);
  subtitleTextField->setGeometry(left, barTop - row::kSubtitleHeight,
                                 width() - left - row::kSubtitleRight, row::kSubtitleHeight);
}

void CMSPictureItemView::layoutUI() {
  CMSItemView::layoutUI();
  posterView->enableImageMagnify = false;
  shouldDisableSummaryUpdate = true;
  titleTextField->setAlignment(Qt::AlignCenter);
  for (QWidget* unused : QList<QWidget*>{gradientBacking, summaryTextField, subtitleTextField,
                                         markImageView, cornerMarkView})
    unused->hide();
  // The update comes after the hiding and fills just the poster and the one line left.
  updateWithViewModel(itemViewModel());
}

void CMSPictureItemView::updateWithViewModel(const ItemViewModel& item) {
  showPoster(item);
  // The subtitle's own field is hidden, so its text stands in where the title is empty. The
  // tooltip takes whichever text was chosen.
  titleTextField->setText(item->title.isEmpty() ? item->subtitle : item->title);
  setPlainToolTip(titleTextField, titleTextField->text());
}

void CMSPictureItemView::resizeEvent(QResizeEvent*) {
  posterView->setGeometry(0, 0, width(), qRound(width() / kPictureRatio));
  // Half of the height left over goes above the line, which centres it between the picture and the
  // bottom edge.
  const int spare = height() - posterView->height() - kLineHeight;
  titleTextField->setGeometry(0, posterView->height() + spare / 2, width(), kLineHeight);
}

CMSPictureCircleItemView::CMSPictureCircleItemView(ItemViewModel item, QWidget* parent)
    : CMSPictureItemView(std::move(item), parent),
      posterBackingImageView(new NUVImageMaskView(this)) {
  posterBackingImageView->contentGravity = ContentGravity::Resize;
  posterBackingImageView->setImage(kit::image("posterImageBacking"));
  // The ring's image lies beneath the poster and is larger, so its rim is what shows around the
  // circle.
  posterBackingImageView->stackUnder(posterView);
  posterBackingImageView->hide();
}

void CMSPictureCircleItemView::mvHoverImageMouseDidEnter(MVHoverImageView*) {
  posterBackingImageView->show();
}

void CMSPictureCircleItemView::mvHoverImageMouseDidExit(MVHoverImageView*) {
  posterBackingImageView->hide();
}

void CMSPictureCircleItemView::resizeEvent(QResizeEvent*) {
  // An item 150 wide gets a circle of 150 - 2 * 25 = 100 with a radius of 50, and the ring reaches
  // 3 further on every side. The title starts at 100 + 2 * 10 = 120. Below a width of 50 the side
  // is held at 0 instead of turning negative.
  const int side = std::max(0, width() - 2 * kCircleSideMargin);
  posterView->setGeometry(kCircleSideMargin, kCircleGap, side, side);
  posterView->setCornerRadius(side / 2.0);
  posterBackingImageView->setGeometry(posterView->geometry() + (QMargins() + kRingWidth));
  titleTextField->setGeometry(0, side + 2 * kCircleGap, width(), kLineHeight);
}

// The number's field is a child of the badge, so the badge has to be created first; the order of
// the members in the class ensures that.
CMSRankItemView::CMSRankItemView(ItemViewModel item, QWidget* parent, int number)
    : CMSItemView(std::move(item), parent),
      rankNumber(number),
      rankImageView(new QLabel(this)),
      rankTextField(look::label(rankImageView, mv_systemFontOfSize(11), look::kOnPicture)) {
  rankImageView->setAttribute(Qt::WA_TransparentForMouseEvents);
  rankTextField->setAlignment(Qt::AlignCenter);
  updateRankImage();
}

void CMSRankItemView::updateRankImage() {
  QPixmap badge = kit::image(QString("rankNumber%1").arg(rankNumber));
  // A place without a picture of its own gets the common badge. The number is written over either
  // kind.
  if (badge.isNull()) badge = kit::image("rankNumberNormal");
  rankImageView->setPixmap(badge);
  // The size is taken in logical pixels, so a badge drawn for a dense screen does not come out too
  // large.
  rankImageView->setGeometry({QPoint(kBadgeLeft, 0), badge.deviceIndependentSize().toSize()});
  rankTextField->setText(QString("No.%1").arg(rankNumber));
  rankTextField->setGeometry(rankImageView->rect());
}
