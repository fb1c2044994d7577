/*
 * Compares each press with the one before it in place and time.
 */
#include "app/kit/quick_presses.h"

#include <QApplication>
#include <QMouseEvent>

namespace kit {
namespace {

constexpr quint64 kSlowestDoubleClickMs = 1000;

}  // namespace

QuickPresses::Press QuickPresses::sLatest;

void QuickPresses::begin(const QMouseEvent& press) {
  mLast = sLatest = {press.globalPosition().toPoint(), press.timestamp()};
}

bool QuickPresses::goOnWith(const QMouseEvent& press) {
  const QPoint way = press.globalPosition().toPoint() - mLast.place;
  const bool isNear = way.manhattanLength() < QApplication::startDragDistance();
  if (!isNear || press.timestamp() - mLast.milliseconds > kSlowestDoubleClickMs) return false;
  // The accepted press becomes the new reference, so a series may last longer than a second in
  // all.
  begin(press);
  return true;
}

}  // namespace kit
