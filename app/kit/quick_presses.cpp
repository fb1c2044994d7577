#include "app/kit/quick_presses.h"

#include <QApplication>
#include <QMouseEvent>

namespace kit {
namespace {

constexpr quint64 kSlowestDoubleClickMs = 1000;

}  // namespace

void QuickPresses::begin(const QMouseEvent& press) {
  mPlace = press.globalPosition().toPoint();
  mMilliseconds = press.timestamp();
}

bool QuickPresses::goOnWith(const QMouseEvent& press) {
  const QPoint way = press.globalPosition().toPoint() - mPlace;
  const bool isNear = way.manhattanLength() < QApplication::startDragDistance();
  if (!isNear || press.timestamp() - mMilliseconds > kSlowestDoubleClickMs) return false;
  begin(press);
  return true;
}

}  // namespace kit
