/*
 * Paints labels itself instead of leaving that to QLabel, tells a delegate when an input field is
 * being edited, and draws a shared placeholder into empty editors. The label's paint event opens
 * the painter and hands it to the virtual drawWithFrame, so that the rounded label can send the
 * same drawing to a pixmap first. In the input field, focus, typing, mouse and Return all end in
 * setEditing, which holds the state and reports only its changes.
 */
#include "app/ComponentCenter/controls/text_views.h"

#include <QApplication>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QTextBoundaryFinder>

#include <cmath>
#include <utility>

#include "app/ComponentCenter/controls/popup_look.h"
#include "app/ComponentCenter/controls/popup_shadow.h"
#include "app/ComponentCenter/controls/theme.h"
#include "sdk/values/attributed_string.h"

namespace {

constexpr QColor kPlaceholderColor(128, 128, 128);
constexpr int kPlaceholderFontSize = 13;
constexpr QPointF kPlaceholderOffset(0, -2);  // from where the text begins

// Made on first use, because a QFont needs the application object, and never deleted.
AttributedString& sharedPlaceholder() {
  static auto* placeholder =
      new AttributedString{"This is my placeholder text", QFont(), kPlaceholderColor};
  return *placeholder;
}

// A field's own context menu borrows the focus without ending the editing.
bool isForMenu(const QFocusEvent& event) { return event.reason() == Qt::PopupFocusReason; }

// Where a line of at most that many characters ends: where its script allows a break, and within a
// word only if that is longer than the line.
qsizetype endOfLine(const QString& text, qsizetype most) {
  while (most < text.size() && text[most].isSpace()) ++most;
  // Line breaks are tried first. In "hello world" with room for 8 characters, the finder steps
  // back from 8 to 6, the start of the second word. In "extraordinary" with room for 5 it finds
  // only 0, so the grapheme finder takes over and accepts 5.
  for (const auto kind : {QTextBoundaryFinder::Line, QTextBoundaryFinder::Grapheme}) {
    QTextBoundaryFinder finder(kind, text);
    finder.setPosition(most);
    if (finder.isAtBoundary()) return most;
    if (const qsizetype before = finder.toPreviousBoundary(); before > 0) return before;
  }
  // Reached when the first grapheme alone is longer than the line. It is split, so that the text
  // still gets shorter.
  return most;
}

void drawBrokenAnywhere(QPainter& painter, const QRect& room, QString text,
                        Qt::Alignment alignment) {
  const QFontMetrics metrics = painter.fontMetrics();
  // Rounds, so a last line that lacks a little height still counts: a room of 50 with a font
  // height of 17 gives 3 lines of 16. At least one line avoids a division by zero below.
  const int lines = std::max(1, qRound(qreal(room.height()) / metrics.height()));
  QRect line(room.topLeft(), QSize(room.width(), room.height() / lines));
  for (int left = lines; left > 0 && !text.isEmpty(); --left, line.translate(0, line.height())) {
    // Leaves the rest empty, which ends the loop unless this line turns out too long.
    QString shown = std::exchange(text, {});
    if (metrics.horizontalAdvance(shown) > room.width()) {
      // The elided text gives a first guess for the cut, which the loop below extends one
      // character at a time. That loop ends because the whole text is known to be wider than the
      // room.
      const QString shortened = metrics.elidedText(shown, Qt::ElideRight, room.width());
      // Some characters fit in the place of the ellipsis.
      qsizetype fitting = std::max<qsizetype>(0, shortened.size() - 1);
      while (metrics.horizontalAdvance(shown.left(fitting + 1)) <= room.width()) ++fitting;
      fitting = endOfLine(shown, fitting);
      text = shown.mid(fitting).trimmed();
      // Only the last line shows the ellipsis; the earlier ones end at the break and pass the rest
      // on.
      shown = left > 1 ? shown.left(fitting).trimmed() : shortened;
    }
    painter.drawText(line, int(alignment & Qt::AlignHorizontal_Mask) | Qt::AlignVCenter, shown);
  }
}

}  // namespace

MVTextField::MVTextField(QWidget* parent) : MVTextField(QString(), parent) {}

MVTextField::MVTextField(const QString& text, QWidget* parent) : QLabel(parent) {
  setTextFormat(Qt::PlainText);
  setText(text);
}

// The colour lives in the widget's own palette, where textColor() reads it back, and so wins over
// the application's palette.
void MVTextField::setTextColor(const QColor& color) {
  QPalette colors = palette();
  colors.setColor(QPalette::WindowText, color);
  setPalette(colors);
}

void MVTextField::setBackgroundColor(const QColor& color) {
  mBackgroundColor = color;
  update();
}

void MVTextField::setEnableLink(bool enable) {
  mEnableLink = enable;
  setAttribute(Qt::WA_Hover, enable);  // repaints on entering and leaving
  if (enable) {
    setCursor(Qt::PointingHandCursor);
  } else {
    unsetCursor();
  }
  update();
}

// A width of 0 lets a layout make the label narrower than its text, which painting then shortens.
QSize MVTextField::minimumSizeHint() const { return {0, QLabel::minimumSizeHint().height()}; }

void MVTextField::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  drawWithFrame(painter, rect());
}

void MVTextField::drawWithFrame(QPainter& painter, const QRect& frame) {
  if (mBackgroundColor.isValid()) painter.fillRect(frame, mBackgroundColor);
  painter.setPen(mEnableLink && underMouse() ? hoverColor : textColor());
  const QRect room = frame - contentsMargins();
  // Line breaks and runs of spaces become single spaces first, as the breaking works on one
  // continuous text.
  if (wrapsAnywhere) return drawBrokenAnywhere(painter, room, text().simplified(), alignment());
  if (wordWrap()) {
    painter.drawText(room, int(alignment()) | Qt::TextWordWrap, text());
    return;
  }
  // Each line is shortened on its own, so a long first line doesn't cost the second one anything.
  QStringList lines = text().split('\n');
  for (QString& line : lines) {
    // Eliding measures in fractions and would shorten a text that just fits its size hint.
    if (fontMetrics().horizontalAdvance(line) <= room.width()) continue;
    line = fontMetrics().elidedText(line, Qt::ElideRight, room.width());
  }
  painter.drawText(room, int(alignment()), lines.join('\n'));
}

bool MVTextField::takesClick(const QMouseEvent& event) const {
  return clickable && clickBlock && event.button() == Qt::LeftButton;
}

// A press that is taken stays accepted, so Qt sends the release here too, and the block runs then.
// QLabel would ignore the press and let the parent have it.
void MVTextField::mousePressEvent(QMouseEvent* event) {
  if (!takesClick(*event)) QLabel::mousePressEvent(event);
}

void MVTextField::mouseReleaseEvent(QMouseEvent* event) {
  if (!takesClick(*event)) return QLabel::mouseReleaseEvent(event);
  const auto block = clickBlock;  // It may replace itself.
  block();
}

void NUVRoundedTextCell::drawWithFrame(QPainter& painter, const QRect& frame) {
  // Drawn aside and used as a brush, as a clip path would have jagged corners.
  QPixmap plain(frame.size() * devicePixelRatioF());
  // An empty frame gives a null pixmap, on which no painter can begin.
  if (plain.isNull()) return;
  // Lets the drawing below keep to widget units: at a ratio of 2, a frame of 100 x 30 has a pixmap
  // of 200 x 60.
  plain.setDevicePixelRatio(devicePixelRatioF());
  plain.fill(Qt::transparent);
  {
    // The braces end this painter before the pixmap is used as a brush. It doesn't start with the
    // label's font, so that is set by hand.
    QPainter aside(&plain);
    aside.setFont(font());
    MVTextField::drawWithFrame(aside, frame);
  }
  QPainterPath outline;
  outline.addRoundedRect(frame, cornerRadius, cornerRadius);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.fillPath(outline, plain);
}

void customTextField::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return MVTextField::mousePressEvent(event);
  if (const auto action = clickCustomTextField) action(this);
}

MVInputField::MVInputField(QWidget* parent) : QLineEdit(parent) {
  connect(this, &QLineEdit::returnPressed, this, [this] { setEditing(false); });
  // After Return the field still has the focus, so no focus event would announce that the user
  // types again. A call of setText doesn't count as typing.
  connect(this, &QLineEdit::textEdited, this, [this] { setEditing(true); });
  setContextMenuPolicy(Qt::CustomContextMenu);
  connect(this, &QWidget::customContextMenuRequested, this, [this](const QPoint& place) {
    QMenu* menu = createStandardContextMenu();
    // popup() returns at once, so the menu has to delete itself when it closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    popup_look::dress(menu);
    new PopupShadow(menu, window());
    menu->popup(mapToGlobal(place));
  });
}

void MVInputField::focusInEvent(QFocusEvent* event) {
  QLineEdit::focusInEvent(event);
  if (!isForMenu(*event)) setEditing(true);
}

// The delegate hears of the end before QLineEdit does its own work, which may emit
// editingFinished.
void MVInputField::focusOutEvent(QFocusEvent* event) {
  if (!isForMenu(*event)) setEditing(false);
  QLineEdit::focusOutEvent(event);
}

// Resumes editing on a click into a field that kept the focus after Return.
void MVInputField::mousePressEvent(QMouseEvent* event) {
  QLineEdit::mousePressEvent(event);
  if (hasFocus()) setEditing(true);
}

// Return followed by the loss of the focus reports one end, not two. The state changes even
// without a delegate, so one that is set later hears of the next change only.
void MVInputField::setEditing(bool editing) {
  if (std::exchange(mEditing, editing) == editing || !mvDelegate) return;
  if (editing) {
    mvDelegate->textFieldDidGetFocus(this);
  } else {
    mvDelegate->textFieldDidLoseFocus(this);
  }
}

// Takes a quarter of the spare height, rounded down, plus 1 from the top and from the bottom. A
// frame 30 high with a text of 18 has 12 to spare, so the inset is 3 + 1 = 4.
QRect MyCustomTextFieldCell::adjustedFrameToVerticallyCenterText(const QRect& frame) const {
  const QFontMetricsF metrics(font());
  const qreal spare = frame.height() - (metrics.ascent() + metrics.descent());
  const int inset = int(std::floor(spare * 0.25)) + 1;
  return frame.adjusted(0, inset, 0, -inset);
}

void MyCustomTextFieldCell::resizeEvent(QResizeEvent* event) {
  // rect() starts at 0, so the new top is the inset itself.
  const int inset = adjustedFrameToVerticallyCenterText(rect()).top();
  setTextMargins(textMargins().left(), inset, textMargins().right(), inset);
  QLineEdit::resizeEvent(event);
}

void TextViewWithPlaceHolder::setPlaceholderString(const QString& text) {
  sharedPlaceholder() = {text, mv_yaheiRegularFontWithSize(kPlaceholderFontSize),
                         kPlaceholderColor};
  // The placeholder is shared, so every view has to repaint. The class has no Q_OBJECT, hence the
  // dynamic_cast.
  for (QWidget* widget : QApplication::allWidgets()) {
    if (auto* view = dynamic_cast<TextViewWithPlaceHolder*>(widget)) view->viewport()->update();
  }
}

void TextViewWithPlaceHolder::paintEvent(QPaintEvent* event) {
  QPlainTextEdit::paintEvent(event);
  if (!document()->isEmpty() || hasFocus()) return;
  const AttributedString& placeholder = sharedPlaceholder();
  const qreal margin = document()->documentMargin();
  QPainter painter(viewport());
  painter.setFont(placeholder.font);
  painter.setPen(placeholder.textColor);
  // With a document margin of 4, the text begins at (4, 2).
  painter.drawText(QRectF(QPointF(margin, margin) + kPlaceholderOffset, viewport()->size()),
                   placeholder.string);
}

// The placeholder depends on the focus, which QPlainTextEdit knows nothing about, so the whole
// viewport has to repaint.
void TextViewWithPlaceHolder::focusInEvent(QFocusEvent* event) {
  viewport()->update();
  QPlainTextEdit::focusInEvent(event);
}

void TextViewWithPlaceHolder::focusOutEvent(QFocusEvent* event) {
  viewport()->update();
  QPlainTextEdit::focusOutEvent(event);
}
