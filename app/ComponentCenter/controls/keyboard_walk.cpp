#include "app/ComponentCenter/controls/keyboard_walk.h"

#include <QAbstractButton>
#include <QApplication>
#include <QLineEdit>
#include <QPainter>
#include <QScrollArea>

#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/kit/layer.h"

namespace {

// Around what comes into view, so that a poster's titles come along.
constexpr int kRoomAround = 60;
constexpr int kRingWidth = 2;
constexpr int kRingGap = 2;
constexpr int kRingRadius = 8;

// It lies in what scrolls with the stop, and is whole also where that reaches the edges.
class Ring : public QWidget {
 public:
  Ring(QWidget* stop, QWidget* view) : QWidget(scrolledWith(stop, view)), mStop(stop) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    stop->installEventFilter(this);
    follow();
    show();
  }

 protected:
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::Move || event->type() == QEvent::Resize) follow();
    // Its page may go without taking the focus along.
    if (event->type() == QEvent::Hide || event->type() == QEvent::Show)
      setVisible(mStop->isVisibleTo(parentWidget()));
    return false;
  }
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    kit::Layer{.borderColor = MVColorManager::sharedManager()->channelSelectedTitleColor(),
               .borderWidth = kRingWidth,
               .cornerRadius = kRingRadius}
        .paint(painter, rect());
  }

 private:
  static QWidget* scrolledWith(QWidget* stop, QWidget* view) {
    for (QWidget* each = stop->parentWidget(); each != view; each = each->parentWidget()) {
      if (const auto* area = qobject_cast<QScrollArea*>(each)) return area->widget();
    }
    return view;
  }

  void follow() {
    constexpr int kOut = kRingGap + kRingWidth;
    const QRect box(mStop->mapTo(parentWidget(), QPoint()), mStop->size());
    setGeometry(box.adjusted(-kOut, -kOut, kOut, kOut) & parentWidget()->rect());
  }

  QWidget* const mStop;
};

// Buttons of several heights stand in one line, around its middle.
bool areInLine(const QRect& one, const QRect& other) {
  return 2 * std::abs(one.center().y() - other.center().y()) <=
         std::min(one.height(), other.height());
}

void sortForReading(QList<QWidget*>& parts) {
  std::ranges::stable_sort(parts, {},
                           [](QWidget* part) { return std::pair(part->y(), part->x()); });
  for (auto line = parts.begin(); line != parts.end();) {
    const QRect first = (*line)->geometry();
    const auto end = std::stable_partition(
        line, parts.end(), [&](const QWidget* part) { return areInLine(first, part->geometry()); });
    std::stable_sort(line, end, [](QWidget* a, QWidget* b) { return a->x() < b->x(); });
    line = end;
  }
}

// What can be seen and used of a view's parts, in the order of reading. Qt's own order is that of
// making, and a page makes its posters as the viewer comes near them.
QList<QWidget*> partsInOrder(const QWidget* view) {
  const QList<QWidget*> all = view::subviews(view);
  QList<QWidget*> parts;
  for (auto each = all.begin(); each != all.end(); ++each) {
    const QRect frame = (*each)->geometry();
    // A page may lie under another, and a line of posters may go on beyond its room.
    const bool isCovered = std::any_of(each + 1, all.end(), [&](const QWidget* above) {
      return above->isVisible() && !above->testAttribute(Qt::WA_TransparentForMouseEvents) &&
             above->geometry().contains(frame);
    });
    const bool isUsable = (*each)->isVisible() && (*each)->isEnabled();
    if (isUsable && !isCovered && view->rect().intersects(frame)) parts.append(*each);
  }
  sortForReading(parts);
  return parts;
}

// Qt leaves Tab only one choice of a group and the others to the arrow keys, which seek in a film.
bool isChoice(const QWidget* part) {
  const auto* button = qobject_cast<const QAbstractButton*>(part);
  return button && button->group() && button->isCheckable();
}

// `from` is among them wherever the focus is.
void findStops(const QWidget* view, const QWidget* from, QList<QWidget*>& stops) {
  for (QWidget* part : partsInOrder(view)) {
    const bool takesTab = (part->focusPolicy() & Qt::TabFocus) || isChoice(part);
    const bool isStop = takesTab && !part->focusProxy();
    if (isStop || part == from) stops.append(part);
    findStops(part, from, stops);
  }
}

// An input field without a frame of its own has its box around it.
QWidget* boxOf(QWidget* stop) {
  const auto* field = qobject_cast<const QLineEdit*>(stop);
  return field && !field->hasFrame() ? stop->parentWidget() : stop;
}

// A web page shows itself where its focus is. Its view has a part of its own that takes the keys.
bool showsItsFocus(const QWidget* stop) { return stop->parentWidget()->focusProxy() == stop; }

}  // namespace

KeyboardWalk::KeyboardWalk(QWidget* view) : mView(view) {
  // A view keeps its focus while another window is in front.
  connect(qApp, &QApplication::focusChanged, this, [this] {
    if (mView->focusWidget() != mStop) delete mRing;
  });
}

void KeyboardWalk::step(bool forwards) {
  const QWidget* from = mView->focusWidget();
  QList<QWidget*> stops;
  findStops(mView, from, stops);
  if (stops.isEmpty()) return;
  const qsizetype count = stops.size();
  const qsizetype place = stops.indexOf(from);
  const qsizetype before = place < 0 && !forwards ? 0 : place;
  // A window that opens gives its first stop the focus, and no ring shows it yet.
  const bool isUnseen = place >= 0 && from != mStop && from->focusPolicy() == Qt::TabFocus;
  QWidget* stop = stops[isUnseen ? place : (before + (forwards ? 1 : count - 1)) % count];
  stop->setFocus(forwards ? Qt::TabFocusReason : Qt::BacktabFocusReason);
  for (QWidget* each = stop; each; each = each->parentWidget()) {
    if (auto* area = qobject_cast<QScrollArea*>(each))
      area->ensureWidgetVisible(stop, kRoomAround, kRoomAround);
  }
  showRing(stop);
}

void KeyboardWalk::beginAnew() {
  delete mRing;
  mStop = nullptr;
  if (QWidget* last = mView->focusWidget()) last->clearFocus();
}

void KeyboardWalk::showRing(QWidget* stop) {
  delete mRing;
  mStop = stop;
  if (showsItsFocus(stop)) return;
  mRing = new Ring(boxOf(stop), mView);
  connect(stop, &QObject::destroyed, mRing, [this] { delete mRing; });
}

bool KeyboardWalk::click() const {
  QWidget* stop = mView->focusWidget();
  const bool isSeen = stop && stop == mStop && stop->isVisible();
  if (!isSeen || stop->focusPolicy() != Qt::TabFocus) return false;
  clickMiddle(stop);
  return true;
}
