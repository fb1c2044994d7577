/*
 * Draws what a page shows while it has no content: progress bars, a turning picture while loading,
 * an empty page's text and a view for failed connections. The bars repaint from a stored value.
 * The loading view goes through a delay timer before its animation starts, and stopping ends both.
 * The error view offers a button that posts a refresh command, and a timer started on each showing
 * calls `tryQuietly`.
 */
#include "app/ComponentCenter/controls/status_views.h"

#include <QBoxLayout>
#include <QPainter>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/NUVNotification/commands.h"
#include "app/kit/images.h"
#include "common/osal/service_settings.h"

namespace {

constexpr QSize kLoadingSize(44, 44);
constexpr int kLoadingFrames = 29;
constexpr int kLoadingTurnMs = 800;
constexpr int kLoadingDelayMs = 500;

constexpr int kEmptyTextSize = 14;
constexpr int kEmptyHintSize = 12;
constexpr int kEmptySpacing = 8;

constexpr int kErrorIconSize = 48;
constexpr std::chrono::seconds kNextTry{5};
constexpr int kErrorSpacing = 12;
constexpr QSize kRefreshButtonSize(96, 30);

// From 0 to 1; 0 for what is no number.
double share(double part, double whole) {
  // Comparisons with NaN are false, so it ends as 0 too, as does an empty range, without a
  // division by zero.
  return whole > 0 && part > 0 ? qMin(part / whole, 1.0) : 0;
}

void logLoading(const char* method) { qInfo("%s：%s", "LoadingView", method); }

QAbstractButton* refreshButton(const MVColorManager& colors) {
  auto* button = new MVImageButton;
  button->setFixedSize(kRefreshButtonSize);
  // Half the height makes the short sides full half circles.
  button->setCornerRadius(kRefreshButtonSize.height() / 2.0);
  button->setBorderWidth(1);
  button->setBorderColor(colors.scrollerColor());
  button->setBorderHighlightColor(colors.channelSelectedTitleColor());
  button->setNormalTitleColor(colors.moduleTitleColor());
  button->setHighTitleColor(colors.channelSelectedTitleColor());
  button->setFont(NUVFontManeger::sharedInstance()->fontPingfangMedium13());
  button->setTitle("刷新");
  return button;
}

// The causes are told apart from the most basic on: a damaged file, then a missing address, and
// the network only when both are in order.
const char* failureText() {
  if (AreServiceSettingsDamaged())
    return "设置文件 services.json 有错误，请改正后重试\n本地影片可按 Ctrl+O 打开";
  if (!AddressOf(services::kContent))
    return "还没有可用的服务地址，请在 services.json 中设置后重试\n本地影片可按 Ctrl+O 打开";
  return "网络连接失败，请检查网络后重试";
}

}  // namespace

void MVProgressIndicator::setCurrentValue(double value) {
  mCurrentValue = value;
  // Paints before returning, where `update` would wait for the event loop.
  repaint();
}

void MVProgressIndicator::paintEvent(QPaintEvent*) {
  // Measured from the lower bound: a value of 30 between 20 and 60 fills a quarter of the width.
  const double filled = share(mCurrentValue - minValue, maxValue - minValue) * width();
  QPainter painter(this);
  if (indicatorBackColor.isValid()) painter.fillRect(rect(), indicatorBackColor);
  if (indicatorColor.isValid()) painter.fillRect(QRectF(0, 0, filled, height()), indicatorColor);
}

void CustomProgressView::setFloatValue(float percent) {
  mFloatValue = percent;
  update();
}

void CustomProgressView::paintEvent(QPaintEvent*) {
  const MVColorManager& colors = *MVColorManager::sharedManager();
  QPainter painter(this);
  painter.fillRect(rect(), colors.scrollerColor());
  // Here the value is a percentage, and the filled part is cut to whole pixels.
  painter.fillRect(0, 0, int(share(mFloatValue, 100) * width()), height(),
                   colors.channelSelectedTitleColor());
}

LoadingView::LoadingView(QWidget* parent) : QWidget(parent), mContainView(new QLabel(this)) {
  setFixedSize(kLoadingSize);
  // Needs the fixed size from the line above, as `rect` would otherwise still be the default one.
  mContainView->setGeometry(rect());
  buildAnimation();
  mDelay.setSingleShot(true);
  mDelay.setTimerType(Qt::PreciseTimer);
  connect(&mDelay, &QTimer::timeout, this, [this] { mAnimation.start(); });
}

void LoadingView::buildAnimation() {
  mAnimation.setStartValue(0);
  // One more than the last frame's index, so that frame 28 gets its full share of the turn, about
  // 28 ms. The value 29 itself wraps to frame 0, where the next turn begins.
  mAnimation.setEndValue(kLoadingFrames);
  mAnimation.setDuration(kLoadingTurnMs);
  mAnimation.setLoopCount(-1);
  connect(&mAnimation, &QVariantAnimation::valueChanged, this, [this](const QVariant& index) {
    // Most views never turn, so a frame is made when it is first shown.
    mContainView->setPixmap(
        kit::image(QString::asprintf("loadingSphere%d", index.toInt() % kLoadingFrames)));
  });
  logLoading(__func__);
}

void LoadingView::startAnimating() {
  // True during the delay as well, so repeated starts don't put off the picture.
  if (mAnimating) return;
  mAnimating = true;
  logLoading(__func__);
  // A load that ends within half a second shows no picture at all.
  mDelay.start(kLoadingDelayMs);
}

void LoadingView::stopAnimating() {
  // A pending delay would otherwise start the animation after the stop.
  mDelay.stop();
  mAnimation.stop();
  // The label would keep the last frame.
  mContainView->clear();
  mAnimating = false;
  logLoading(__func__);
}

void fillEmptyPage(QWidget* page, const QString& picture, const QString& text,
                   const QString& hint) {
  auto* icon = new QLabel;
  icon->setPixmap(kit::image(picture));
  // The page must not have a layout yet, as Qt refuses a second one. The layout also makes the
  // page the owner of the labels added here.
  auto* column = new QVBoxLayout(page);
  column->setSpacing(kEmptySpacing);
  // Together with the stretch at the end this keeps the group in the vertical middle.
  column->addStretch();
  column->addWidget(icon, 0, Qt::AlignHCenter);
  const std::pair<QString, int> lines[] = {{text, kEmptyTextSize}, {hint, kEmptyHintSize}};
  for (const auto& [line, size] : lines) {
    auto* label = new MVTextField(line);
    label->setFont(mv_pingfangRegularFontWithSize(size));
    label->setTextColor(MVColorManager::sharedManager()->searchTextColor());
    setPlainToolTip(label, line);  // A folder's path may not fit.
    column->addWidget(label, 0, Qt::AlignHCenter);
  }
  column->addStretch();
}

NUVNetworkErrorView::NUVNetworkErrorView(QWidget* parent) : MVView(parent) {
  const MVColorManager& colors = *MVColorManager::sharedManager();
  setBackgroundColor(colors.cmsBackgroundColor());

  auto* picture = new QLabel;
  picture->setPixmap(kit::icon(kit::Icon::CloudOff, colors.scrollerColor(), kErrorIconSize));
  // The reason is looked up once, when the view is made, and the text stays as it is afterwards.
  auto* message = new MVTextField(failureText());
  message->setAlignment(Qt::AlignCenter);
  message->setFont(NUVFontManeger::sharedInstance()->fontPingfangRegular14());
  message->setTextColor(colors.moduleSubtitleColor());
  QAbstractButton* button = refreshButton(colors);
  connect(button, &QAbstractButton::clicked, this, &NUVNetworkErrorView::refresh);

  auto* column = new QVBoxLayout(this);
  column->setSpacing(kErrorSpacing);
  column->addStretch();
  for (QWidget* part : QList<QWidget*>{picture, message, button}) {
    column->addWidget(part, 0, Qt::AlignHCenter);
  }
  column->addStretch();
  mNextTry.callOnTimeout(this, [this] {
    // The function may not be set when the timer fires.
    if (tryQuietly) tryQuietly();
  });
}

// Showing the view again starts the five seconds anew.
void NUVNetworkErrorView::showEvent(QShowEvent*) { mNextTry.start(kNextTry); }

void NUVNetworkErrorView::refresh() {
  // The view loads nothing itself; it leaves that to whoever handles the command.
  NUVNotification::asyncPostNotify(commands::kRefreshCurrentPage);
}
