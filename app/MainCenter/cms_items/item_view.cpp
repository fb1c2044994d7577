/*
 * Shows a content item as a poster with summary and marks over a title and a subtitle, and turns
 * clicks into reports and commands. The factory constructs a view and then calls layoutUI, which
 * fills the parts from the model and hooks up the clicks. Positions come with the first resize or
 * a show: updateSubviewsFrame measures the texts, then placePoster and placeDecorations derive the
 * rest from the width. Later resizes skip the measuring.
 */
#include "app/MainCenter/cms_items/item_view.h"

#include <QPainter>
#include <QPixmapCache>

#include "app/ComponentCenter/analytics/analytics.h"
#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/MainCenter/cms_items/corner_mark_view.h"
#include "app/MainCenter/cms_items/item_kinds.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/MainCenter/cms_links/native_protocol.h"
#include "app/NUVNotification/commands.h"
#include "app/kit/layer.h"

namespace {

constexpr int kPosterTop = 3;
constexpr qreal kPosterRadius = 4;
constexpr int kTitleGap = 7;
constexpr int kSubtitleHeight = 18;
constexpr int kGradientHeight = 40;
constexpr int kGradientOverhang = 10;
constexpr int kSummaryInset = 5;
constexpr int kMarkInset = 6;
constexpr QPoint kMarkPictureInset(2, 5);
constexpr QSize kLargestMarkPicture(64, 22);
constexpr QColor kScoreColor(255, 111, 13);

// The field shows line breaks and runs of spaces as single spaces, while the tooltip gets the text
// as it came.
void setTextAndToolTip(MVTextField* field, const QString& text) {
  field->setText(text.simplified());
  setPlainToolTip(field, text);
}

// The dark foot of a poster, which leaves the poster's round corners free. Scrolling paints many,
// and those of one width share one look.
class PosterShade : public NUVImageMaskView {
 public:
  using NUVImageMaskView::NUVImageMaskView;

 private:
  // The key leaves out the height because placeDecorations gives the shade a fixed height and a
  // fixed place at the poster's foot. The pixel ratio keeps screens of different density from
  // sharing a look.
  void paintEvent(QPaintEvent*) override {
    const QString key = QString("poster shade %1 %2").arg(width()).arg(devicePixelRatioF());
    QPixmap look;
    if (!QPixmapCache::find(key, &look)) QPixmapCache::insert(key, look = drawLook());
    QPainter(this).drawPixmap(0, 0, look);
  }

  QPixmap drawLook() const {
    QPixmap look(size() * devicePixelRatioF());
    look.setDevicePixelRatio(devicePixelRatioF());
    look.fill(Qt::transparent);
    QPainter painter(&look);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    // The poster's rectangle in the shade's own coordinates. For a poster 180 high the shade
    // starts at 150, so the outline ends at 30 and the lowest 10 rows stay transparent.
    const QRect poster = parentWidget()->rect().translated(-pos());
    painter.fillPath(kit::Layer{.cornerRadius = kPosterRadius}.outline(poster), Qt::black);
    // From here the black outline is a mask: the gradient is kept just where black was painted, so
    // its edge follows the round corners.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.drawPixmap(rect(), kit::image("gradien_backing"));
    return look;
  }
};

}  // namespace

void reportClickOf(const CMSItemViewModel& item) {
  MirvoMacAnalytics::sharedInstance()->reportControlClick(
      item.pageName, item.controlName(), item.spmString, item.scmString(), item.trackInfo());
}

void reportExposureOf(const CMSItemViewModel& item) {
  MirvoMacAnalytics::sharedInstance()->reportExposure(item.pageName, item.spmString,
                                                      item.scmString(), item.trackInfo());
}

CMSItemView* CMSItemView::itemViewWithViewModel(const ItemViewModel& item, QWidget* parent) {
  if (item->type == CMSItemViewModel::kFocus)
    return initWithItemViewModel<CMSBigHorizontalItemView>(item, parent);
  const bool isPoster =
      item->type == CMSItemViewModel::kHorizontal || item->type == CMSItemViewModel::kVertical;
  return isPoster ? initWithItemViewModel(item, parent) : nullptr;
}

// Nothing is filled in from the model here, since a virtual call from this constructor would not
// reach a subclass's layoutUI; initWithItemViewModel makes that call afterwards. The shade is made
// before the summary, so the text lies on top of it.
CMSItemView::CMSItemView(ItemViewModel item, QWidget* parent)
    : QWidget(parent),
      posterView(new PosterView(this)),
      gradientBacking(new PosterShade(posterView)),
      summaryTextField(new MVTextField(posterView)),
      titleTextField(
          look::label(this, look::fonts().fontYaheiRegular14(), look::colors().moduleTitleColor())),
      subtitleTextField(look::label(this, look::fonts().fontPingfangRegular12(),
                                    look::colors().moduleSubtitleColor())),
      markImageView(new QLabel(this)),
      cornerMarkView(new NUVCornerMarkView(this)),
      mItemViewModel(std::move(item)) {
  posterView->setChangedCursor(true);
  posterView->setFocusPolicy(Qt::TabFocus);
  posterView->setCornerRadius(kPosterRadius);
  posterView->delegate = this;
  gradientBacking->setAttribute(Qt::WA_TransparentForMouseEvents);
  markImageView->setAttribute(Qt::WA_TransparentForMouseEvents);
  markImageView->setScaledContents(true);
  titleTextField->setEnableLink(true);
  titleTextField->clickable = true;
  titleTextField->wrapsAnywhere = true;
  titleTextField->hoverColor = look::kAccent;
  summaryTextField->setAlignment(Qt::AlignCenter);
  summaryTextField->hide();
}

void CMSItemView::layoutUI() {
  showTexts();
  showPoster(mItemViewModel);
  updateSummaryTextField();
  showMarkIfNeeded();
  // The blocks look up mItemViewModel when they run, so they need not be set again after
  // updateWithViewModel.
  summaryTextField->clickBlock = [this] {
    const QVariantMap request = mItemViewModel->actionParams();
    if (!request.isEmpty()) NUVNotification::asyncPostNotify(commands::kDownloadVideo, request);
    qInfo("腰封点击 click, model: %s", qUtf8Printable(mItemViewModel->spmString));
  };
  titleTextField->clickBlock = [this] {
    qInfo("坑位title点击：%s", qUtf8Printable(mItemViewModel->spmString));
    reportClickOf(*mItemViewModel);
    executeCommand();
  };
  posterView->clickBlock = [this] {
    reportClickOf(*mItemViewModel);
    qInfo("坑位image点击：%s", qUtf8Printable(mItemViewModel->spmString));
    executeCommand();
  };
}

void CMSItemView::executeCommand() {
  qInfo("to play the video: %s", qUtf8Printable(mItemViewModel->spmString));
  CMSNativeProtocol::parseNativeProtocol(*mItemViewModel);
}

// showPoster has to come first because it stores the new model, which the other steps read. The
// frames come last, as they depend on the new texts.
void CMSItemView::updateWithViewModel(const ItemViewModel& item) {
  showPoster(item);
  showTexts();
  updateSummaryTextField();
  showMarkIfNeeded();
  updateSubviewsFrame();
}

void CMSItemView::showPoster(const ItemViewModel& item) {
  mItemViewModel = item;
  posterView->setPicture(item->resizedImageURL(), item->placeholderName());
  posterView->setAccessibleName(item->title.isEmpty() ? item->subtitle : item->title);
}

void CMSItemView::showTexts() {
  setTextAndToolTip(titleTextField, mItemViewModel->title);
  setTextAndToolTip(subtitleTextField, mItemViewModel->subtitle);
}

void CMSItemView::showMarkIfNeeded() {
  const CMSItemViewModel& item = *mItemViewModel;
  // A picture mark without an address falls back to the text mark, and with no text either both
  // are hidden.
  const bool isPicture =
      item.markType() == CMSItemViewModel::kPictureMark && !item.markImageURL().isEmpty();
  const bool isText = !isPicture && !item.markText().isEmpty();
  markImageView->setVisible(isPicture);
  cornerMarkView->setVisible(isText);
  if (isPicture) {
    // The mark's size is taken from its picture, so the decorations are placed again once that has
    // arrived.
    obx_setResizedImageWithURL(markImageView, item.markImageURL(), {}, {},
                               {.completed = [this](auto&, auto&) { placeDecorations(); }});
  } else if (isText) {
    cornerMarkView->setBackgroundColor(item.markBackgourndColor);
    cornerMarkView->setMarkText(item.markText());
  }
}

void CMSItemView::resizeEvent(QResizeEvent*) {
  std::exchange(mFirstUpdate, false) ? updateSubviewsFrame() : updateTransform();
}

// Sizes have to be set before placePoster, which uses the title's height. In a view 200 wide, a
// title of 260 first gets 200 by 20, then 200 by 41 for two lines, and the subtitle is hidden.
void CMSItemView::updateSubviewsFrame() {
  titleTextField->resize(textFieldFitSize(titleTextField));
  subtitleTextField->resize(textFieldFitSize(subtitleTextField).width(), kSubtitleHeight);
  updateLinesOfTitleIfNeeded();
  placePoster();
}

void CMSItemView::updateTransform() { placePoster(); }

void CMSItemView::placePoster() {
  // A horizontal item 320 wide gets a poster 180 high, so the title starts at 3 + 180 + 7 = 190
  // and the subtitle at 210. A vertical one 200 wide gets a poster 300 high.
  const qreal ratio = mItemViewModel->type == CMSItemViewModel::kVertical ? 2.0 / 3 : 16.0 / 9;
  posterView->setGeometry(0, kPosterTop, width(), qRound(width() / ratio));
  const int titleTop = kPosterTop + posterView->height() + kTitleGap;
  titleTextField->move(0, std::min(titleTop, height() - titleTextField->height()));
  subtitleTextField->move(0, titleTop + kLineHeight);
  placeDecorations();
}

void CMSItemView::placeDecorations() {
  const QRect poster = posterView->geometry();
  const int right = poster.x() + poster.width();
  gradientBacking->setGeometry(0, poster.height() - kGradientHeight + kGradientOverhang,
                               poster.width(), kGradientHeight);
  resizeSummaryTextField();
  cornerMarkView->move(right - cornerMarkView->width() - kMarkInset, poster.y() + kMarkInset);
  const QSize mark = markImageView->pixmap().deviceIndependentSize().toSize();
  // Shrinks a large picture but enlarges none: 100 by 22 becomes 64 by 14, while 40 by 20 stays.
  markImageView->resize(mark.scaled(mark.boundedTo(kLargestMarkPicture), Qt::KeepAspectRatio));
  markImageView->move(right - markImageView->width() - kMarkPictureInset.x(),
                      kMarkPictureInset.y());
}

QSize CMSItemView::textFieldFitSize(const MVTextField* field) const {
  return {std::min(width(), look::textWidth(field)), kLineHeight};
}

void CMSItemView::updateLinesOfTitleIfNeeded() {
  const bool needsTwo = look::textWidth(titleTextField) > width();
  if (needsTwo) titleTextField->resize(width(), 2 * kLineHeight + 1);
  subtitleTextField->setVisible(!needsTwo);
}

void CMSItemView::mvHoverImageMouseDidEnter(MVHoverImageView*) {
  // The empty text hides the summary and its shade. When the pointer leaves, they are restored
  // unless shouldDisableSummaryUpdate is set.
  if (shouldDisableSummaryUpdate || mItemViewModel->actionParams().isEmpty())
    return showSummary({}, CMSItemViewModel::kNoSummary, false);
  showSummary("下载", CMSItemViewModel::kNoSummary, true);
}

void CMSItemView::updateSummaryTextField() {
  if (!shouldDisableSummaryUpdate)
    showSummary(mItemViewModel->summaryTitle, mItemViewModel->summaryType(), false);
}

// The type sets the font, so it and the text have to be in place before the resize, which measures
// that text in that font.
void CMSItemView::showSummary(const QString& text, unsigned type, bool clickable) {
  configSummaryTextFieldWithType(type);
  summaryTextField->setText(text);
  summaryTextField->clickable = clickable;
  resizeSummaryTextField();
  for (QWidget* part : std::initializer_list<QWidget*>{gradientBacking, summaryTextField})
    part->setHidden(text.isEmpty());
}

void CMSItemView::configSummaryTextFieldWithType(unsigned type) {
  const bool isScore = type == CMSItemViewModel::kScore;
  summaryTextField->setTextColor(isScore ? kScoreColor : look::kOnPicture);
  summaryTextField->setFont(isScore ? look::fonts().fontPingfangRegular15()
                                    : look::fonts().fontPingfangRegular12());
}

void CMSItemView::resizeSummaryTextField() {
  const QSize room = posterView->size() - QSize(kSummaryInset, kSummaryInset);
  // Keeps the field 5 from the right edge and the foot. For a poster of 320 by 180 and a text of
  // 60, the room is 315 by 175 and the field is 65 wide at (250, 157). A longer text gets no more
  // than the room, and a poster narrower than the inset gives a width of 0.
  const int fitted = std::clamp(room.width(), 0, look::textWidth(summaryTextField) + kSummaryInset);
  summaryTextField->setGeometry(room.width() - fitted, room.height() - kSubtitleHeight, fitted,
                                kSubtitleHeight);
}
