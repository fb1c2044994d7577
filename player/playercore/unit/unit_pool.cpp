/*
 * Keeps the living units in a locked list and lets callers reach them by context. A unit enters
 * the list when it is created and leaves it only in the completion of its destruction, so an empty
 * list means that all destruction has ended. The end of the application relies on this: it starts
 * the destruction of what is left, then sleeps until the list is empty.
 */
#include "player/playercore/unit/unit_pool.h"

#include <QCoreApplication>

void MXCoreSoftwarePlayerUnitQueue::pushUnit(const Unit& unit) {
  const std::scoped_lock lock(mLock);
  if (unit && std::ranges::count(unitArray, unit) == 0) unitArray.push_back(unit);
}

void MXCoreSoftwarePlayerUnitQueue::popUnit(const Unit& unit) {
  const std::scoped_lock lock(mLock);
  std::erase(unitArray, unit);
  mShrunk.notify_all();
}

MXCoreSoftwarePlayerUnitQueue::Unit MXCoreSoftwarePlayerUnitQueue::getUnitWithUnitContext(
    const UnitContext& context) const {
  const std::scoped_lock lock(mLock);
  const auto found = std::ranges::find(unitArray, context, &MXCoreSoftwarePlayerUnit::unitContext);
  return found == unitArray.end() ? nullptr : *found;
}

std::vector<MXCoreSoftwarePlayerUnitQueue::Unit> MXCoreSoftwarePlayerUnitQueue::units() const {
  const std::scoped_lock lock(mLock);
  // A copy, so that destroyAllUnits can loop without the lock, which popUnit needs.
  return unitArray;
}

void MXCoreSoftwarePlayerUnitQueue::waitUntilEmpty() const {
  std::unique_lock lock(mLock);
  mShrunk.wait(lock, [this] { return unitArray.empty(); });
}

MXCoreSoftwarePlayerUnitPool& MXCoreSoftwarePlayerUnitPool::unitPool() {
  // Made with new and never deleted, so a completion that comes late still finds the list.
  static auto* const pool = [] {
    qAddPostRoutine([] { unitPool().destroyAllUnits(); });
    return new MXCoreSoftwarePlayerUnitPool;
  }();
  return *pool;
}

UnitContext MXCoreSoftwarePlayerUnitPool::createUnitWithDelegate(const Unit::Delegate& delegate,
                                                                 const QString& contentURL,
                                                                 const QVariantMap& userInfo) {
  const auto unit = Unit::initWithDelegate(delegate, contentURL, userInfo);
  unitQueue.pushUnit(unit);
  return unit->unitContext;
}

std::shared_ptr<MXCoreSoftwarePlayerUnit> MXCoreSoftwarePlayerUnitPool::unitWithUnitContext(
    Context context) const {
  // A unit being destroyed is still in the list; this check is what hides it.
  if (!context || !context->isValidUnitContext()) return nullptr;
  return unitQueue.getUnitWithUnitContext(context);
}

void MXCoreSoftwarePlayerUnitPool::controlUnitForDestory(Context context) {
  const auto unit = unitWithUnitContext(context);
  // The completion holds the unit, which keeps it alive until it is popped. A second call finds no
  // unit and does nothing.
  if (unit) unit->destory([this, unit](bool) { unitQueue.popUnit(unit); });
}

void MXCoreSoftwarePlayerUnitPool::destroyAllUnits() {
  // Units already being destroyed are passed over here, but the wait covers them too.
  for (const auto& unit : unitQueue.units()) controlUnitForDestory(unit->unitContext);
  unitQueue.waitUntilEmpty();
}
