/*
 * Builds the gallery's samples of image views and scroll views, using posters painted in code
 * instead of image files. pictures() sets the image views side by side, each with its state as a
 * caption, and scrollViews() puts a list of episodes above a strip of posters that turns by pages.
 * The helpers return widgets without a parent, and the layouts they are put into take them over.
 */
#include <QBoxLayout>
#include <QPainter>
#include <QScrollBar>

#include "app/ComponentCenter/containers/hover_image_view.h"
#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/qr_code_generator.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/views.h"
#include "app/kit/pin_layout.h"
#include "tools/gallery/pieces.h"

namespace gallery {
namespace {

constexpr QSize kPictureSize(150, 96);

// Hills at dusk.
QPixmap poster(int hue = 215) {
  // Twice the shown size, which makes 300 by 192 pixels. The fixed coordinates below count in
  // these, so another kPictureSize needs another drawing.
  QPixmap pixmap(kPictureSize * 2);
  QLinearGradient sky(0, 0, 0, pixmap.height());
  sky.setStops({{0, QColor::fromHsv(hue, 150, 110)}, {0.8, QColor(214, 150, 120)}});
  QPainter painter(&pixmap);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.fillRect(pixmap.rect(), sky);
  painter.setPen(Qt::NoPen);
  painter.setBrush(QColor(250, 228, 190));
  painter.drawEllipse(QPoint(214, 92), 22, 22);
  painter.setBrush(QColor::fromHsv(hue, 110, 70));
  painter.drawPolygon(
      QPolygon({{0, 192}, {0, 140}, {80, 84}, {160, 150}, {220, 122}, {300, 160}, {300, 192}}));
  return pixmap;
}

QWidget* hoverImage(const QSize& size, int hue = 215) {
  auto* view = new MVHoverImageView;
  view->setFixedSize(size);
  view->setCornerRadius(6);
  view->setImage(poster(hue));
  return view;
}

// Both samples get the same blur radius, saturation and cover colour; only the two flags tell them
// apart.
QWidget* maskedImage(bool inverted, bool blurred) {
  auto* view = new NUVImageMaskView;
  view->setFixedSize(kPictureSize);
  view->invertedImage = inverted;
  view->blurRadius = 8;
  view->saturationFactor = 1.3;
  view->coverColor = QColor(0, 0, 0, 70);
  view->setImage(poster());
  view->setHasBlur(blurred);
  return view;
}

QWidget* qrCode() {
  // 99 pixels hold 33 modules of three pixels. A longer address may need more modules, and then
  // they no longer come out even.
  constexpr int kSize = 99;  // three pixels for each module
  QPixmap paper(kSize, kSize);
  paper.fill(Qt::white);
  QPainter(&paper).drawPixmap(0, 0,
                              QRCodeGenerator::qrImageForString("https://example.org/vip", kSize));
  auto* view = new NSImageViewWithClick;
  view->setPixmap(paper);
  return view;
}

// The first two rows are plain, the third is selected and the fourth hovered; rows past the table
// of states are plain too. Index 2 therefore gives the third episode, with its title in the accent
// colour.
QWidget* episodeRow(int index) {
  const QString states[] = {"", "", "selected", "hover"};
  const QString state = index < std::ssize(states) ? states[index] : QString();
  auto* view = new NUVTableRowView;
  view->hoverColor = kRaised;
  view->selectedColor = MVColorManager::sharedManager()->channelSelectedBackgroundColor();
  view->setSelected(state == "selected");
  auto* pins = new kit::PinLayout(view);
  const QColor color = view->isSelected() ? accent() : Qt::white;
  pins->pin(label(QString("第 %1 集").arg(index + 1), color, 13)).left(12).centerY();
  pins->pin(caption(state)).right(20).centerY();
  // Comes last, so that the colours and the labels are in place when the enter event arrives.
  return state == "hover" ? hovered(view) : view;
}

QWidget* episodeList() {
  // 14 rows of 32 pixels make 448, while the view below is 160 high and shows about five, so there
  // is something to scroll.
  auto* table = new NUVSubClickableTableView({.numberOfRows = [] { return 14; },
                                              .heightOfRow = [](int) { return 32; },
                                              .viewForRow = episodeRow});
  table->reloadData();
  auto* view = new MVScrollView;
  view->setWidgetResizable(true);
  view->setDocumentView(table);
  view->setFixedHeight(160);
  view->outerScroller()->setKnobColor(MVColorManager::sharedManager()->scrollerColor());
  return view;
}

QWidget* pagedRow() {
  auto* strip = new FlippedView;
  auto* posters = new QHBoxLayout(strip);
  posters->setContentsMargins({});
  // The remainder keeps the hue on the colour circle: the fifth poster gets 340, and the sixth 375
  // - 360 = 15.
  for (int i = 0; i < 9; ++i) posters->addWidget(hoverImage({96, 60}, (200 + 35 * i) % 360));
  auto* view = new MVNoScrollView;
  view->setDocumentView(strip);
  view->setFixedHeight(60);

  auto* content = new QWidget;
  auto* line = new QHBoxLayout(content);
  line->setContentsMargins({});
  // Takes the paging method as a member pointer, so one lambda serves both directions. Each call
  // also appends its button to the line, which is why the view is added between the two calls.
  const auto addButton = [=](const QString& title, void (MVScrollView::*turn)()) {
    MVImageButton* button = textButton(title);
    button->setFixedSize(24, 60);
    QObject::connect(button, &QAbstractButton::clicked, view, turn);
    line->addWidget(button);
  };
  addButton("‹", &MVScrollView::scrollToPreviousPage);
  line->addWidget(view);
  addButton("›", &MVScrollView::scrollToNextPage);
  return content;
}

}  // namespace

QWidget* pictures() {
  auto* field = new ImageTextFiled;
  field->setFixedSize(kPictureSize);
  field->setBackImage(poster(280));
  return row({{"normal", hoverImage(kPictureSize)},
              {"hover", hovered(hoverImage(kPictureSize))},
              {"inverted", maskedImage(true, false)},
              {"blurred", maskedImage(false, true)},
              {"over a label", field},
              {"QR code, clickable", qrCode()}});
}

QWidget* scrollViews() { return column({episodeList(), pagedRow()}); }

}  // namespace gallery
