#include "app/PlayCenter/views/small_views.h"

#include <QBoxLayout>
#include <QPainter>
#include <QUrl>

#include "app/ComponentCenter/containers/image_additions.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/images.h"

using namespace play_look;

namespace {

constexpr QSize kTipSize(340, 106);
constexpr QSize kTipPicture(160, 90);
constexpr int kTipPadding = 8;
constexpr int kMessageFontSize = 13;
constexpr int kMessageInset = 12;
constexpr int kLogoAboveMiddle = 70;  // the loading ring turns beneath it
constexpr int kRoomForTitle = 46;

}  // namespace

NUVNextTipViewController::NUVNextTipViewController(QWidget* parent)
    : MVView(parent),
      imageView(new QLabel(this)),
      nextTitle(makeLabel(this, "", 14)),
      subtitle(makeLabel(this, "", 12, white(0.5))) {
  setFixedSize(kTipSize);
  setBackgroundColor(kPanelGrey);
  setCornerRadius(kPopUpRadius);
  setCursor(Qt::PointingHandCursor);
  imageView->setScaledContents(true);
  nextTitle->setWordWrap(true);  // gives it the height for its lines
  nextTitle->wrapsAnywhere = true;

  auto* texts = new QVBoxLayout;
  texts->setSpacing(2);
  texts->addWidget(makeLabel(this, "下一集", 12, kHighlightBlue));
  texts->addWidget(nextTitle);
  texts->addWidget(subtitle);
  texts->addStretch();
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(kTipPadding, kTipPadding, kTipPadding, kTipPadding);
  row->addWidget(imageView);
  row->addLayout(texts, 1);
}

void NUVNextTipViewController::loadWithImageURL(const QString& imageUrl, const QString& title,
                                                const QString& subtitleText) {
  imageView->setFixedSize(1, kTipPicture.height());
  nextTitle->setText(title);
  subtitle->setText(subtitleText == title ? "" : subtitleText);
  if (imageUrl.isNull()) return;
  const auto widen = [this](const QImage& image, const QByteArray&) {
    if (!image.isNull()) imageView->setFixedSize(kTipPicture);
  };
  obx_setResizedImageWithURL(imageView, QUrl(imageUrl), {}, {}, {.completed = widen});
}

void NUVNextTipViewController::showPicture(const QPixmap& picture) {
  if (picture.isNull()) return;
  imageView->setPixmap(picture);
  imageView->setFixedSize(kTipPicture);
}

void NUVNextTipViewController::mousePressEvent(QMouseEvent*) {
  if (clickBlock) clickBlock();
}

PlayMessageView::PlayMessageView(QWidget* parent) : QWidget(parent), mTextField(new QLabel(this)) {
  setAttribute(Qt::WA_TransparentForMouseEvents);
  mTextField->setTextFormat(Qt::RichText);
  mTextField->setFont(mv_pingfangRegularFontWithSize(kMessageFontSize));
  mTextField->setStyleSheet(
      QString("color: white; background: %1; border-radius: %2px; padding: 1px 8px")
          .arg(kMessageGround.name(QColor::HexArgb))
          .arg(kMessageRadius));
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(kMessageInset, 0, 0, 0);
  row->addWidget(mTextField, 0, Qt::AlignLeft | Qt::AlignVCenter);
}

void PlayMessageView::setShowtext(const QString& text) {
  mShowtext = text;
  const qsizetype at =
      emphasisText.isEmpty() || !emphasisColor.isValid() ? -1 : text.indexOf(emphasisText);
  if (at < 0) return mTextField->setText(text.toHtmlEscaped());
  mTextField->setText(QString("%1<font color='%2'>%3</font>%4")
                          .arg(text.first(at).toHtmlEscaped(), emphasisColor.name(),
                               emphasisText.toHtmlEscaped(),
                               text.sliced(at + emphasisText.size()).toHtmlEscaped()));
}

PlayBuyVipNotiView::PlayBuyVipNotiView(QWidget* parent)
    : PlayPanelView(0.9, parent),
      firstTextField(makeLabel(this, "", kMessageFontSize)),
      vipButton(makeImageButton(this, {}, {}, [this] { vipButtonClick(); })) {
  vipButton->setFont(firstTextField->font());
  vipButton->setNormalTitleColor(kMembershipGold);
  vipButton->setTitle("开通会员");
  vipButton->setMinimumWidth(vipButton->sizeHint().width() + 2);
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(kMessageInset, 0, kMessageInset, 0);
  row->addWidget(firstTextField);
  row->addWidget(vipButton);
  row->addStretch();
  row->addWidget(makeImageButton(this, "panel_close", "关闭", [this] { hide(); }));
}

void PlayBuyVipNotiView::setQualityText(const QString& title) {
  firstTextField->setText(title + " 为会员特享画质，");
}

void PlayBuyVipNotiView::vipButtonClick() {
  if (mVipBlock) mVipBlock();
}

MediaStartViewController::MediaStartViewController(QWidget* parent) : QWidget(parent) {
  setMouseTracking(true);
}

void MediaStartViewController::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), Qt::black);
  const QPixmap logo = kit::image("mirvoLogo");
  QRectF place({}, logo.deviceIndependentSize());
  place.moveCenter(rect().center() - QPoint(0, kLogoAboveMiddle));
  place.moveTop(std::max<qreal>(place.top(), kRoomForTitle));
  painter.drawPixmap(place.topLeft(), logo);
}
