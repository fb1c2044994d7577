#include "app/kit/quick_presses.h"

#include <QApplication>

namespace kit {
namespace {

constexpr std::chrono::milliseconds kSlowestDoubleClick{600};

}  // namespace

void QuickPresses::begin(const QPoint& onScreen) {
  mPlace = onScreen;
  mEnd.setRemainingTime(kSlowestDoubleClick);
}

bool QuickPresses::goOnWith(const QPoint& onScreen) {
  const bool isNear = (onScreen - mPlace).manhattanLength() < QApplication::startDragDistance();
  if (!isNear || mEnd.hasExpired()) return false;
  begin(onScreen);
  return true;
}

}  // namespace kit
