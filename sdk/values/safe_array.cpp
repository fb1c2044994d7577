/*
 * Checks arguments before touching a list, so that bad ones lead to an empty result or an
 * unchanged list instead of an access out of bounds. Functions that build a list return it as an
 * optional or by value, and the others edit the caller's list in place. Index sets are checked
 * once by their largest member, and removals by value share one helper that works inside a range.
 * Presence is judged by `isPresent`, under which a JSON null is an object like any other.
 */
#include "sdk/values/safe_array.h"

#include <algorithm>

namespace {

// Unsigned, so that comparisons with `size_t` indexes do not mix signs.
size_t countOf(const QVariantList& array) { return array.size(); }

bool liesBelow(const IndexSet& indexes, size_t limit) {
  // The set is sorted, so its last index speaks for all: {1, 4} lies below 5 but not below 4. An
  // empty set has no last element to read, hence the first test.
  return !indexes.empty() && *indexes.rbegin() < limit;
}

void removeInRange(QVariantList& array, ValueRange range,
                   const std::function<bool(const QVariant&)>& matches) {
  if (!range.liesWithin(array.size())) return;
  const auto begin = array.begin() + range.location;
  const auto end = begin + range.length;
  // Survivors move to the front of the range and the rest of the range is erased; elements behind
  // it are not examined. Removing 1 from [1, 2, 1, 1] within the first three gives [2, 1].
  array.erase(std::remove_if(begin, end, matches), end);
}

}  // namespace

std::optional<QVariantList> MVHD_arrayWithObject(const QVariant& object) {
  return MVHD_arrayByAddingObject({}, object);
}

std::optional<QVariantList> MVHD_arrayWithArray(const QVariant& array) {
  // A list of strings is accepted too, and comes back as a list of variants.
  if (!isArray(array) || array.toList().isEmpty()) return std::nullopt;
  return array.toList();
}

QVariant MVHD_objectAtIndex(const QVariantList& array, size_t index) {
  return index < countOf(array) ? array[index] : QVariant();
}

std::optional<QVariantList> MVHD_arrayByAddingObject(QVariantList array, const QVariant& object) {
  if (!isPresent(object)) return std::nullopt;
  array.append(object);
  return array;
}

std::optional<QVariantList> MVHD_subarrayWithRange(const QVariantList& array, ValueRange range) {
  if (!range.liesWithin(array.size())) return std::nullopt;
  return array.sliced(range.location, range.length);
}

void MVHD_getObjects(const QVariantList& array, QVariant* buffer, ValueRange range) {
  if (!range.liesWithin(array.size())) return;
  std::copy_n(array.begin() + range.location, range.length, buffer);
}

std::optional<QVariantList> MVHD_objectsAtIndexes(const QVariantList& array,
                                                  const IndexSet& indexes) {
  if (!liesBelow(indexes, array.size())) return std::nullopt;
  QVariantList objects;
  for (const size_t index : indexes) objects.append(array[index]);
  return objects;
}

QVariantList mv_map(const QVariantList& array, const ValueMapper& map) {
  QVariantList mapped;
  for (const QVariant& element : array) MVHD_addObject(mapped, map(element));
  return mapped;
}

QVariantList mv_filter(QVariantList array, const std::function<bool(const QVariant&)>& keep) {
  // The helper removes what matches, so the test is negated to remove what `keep` rejects.
  removeInRange(array, {0, countOf(array)}, std::not_fn(keep));
  return array;
}

void MVHD_addObject(QVariantList& array, const QVariant& object) {
  if (isPresent(object)) array.append(object);
}

void MVHD_insertObject(QVariantList& array, const QVariant& object, size_t index) {
  // An index equal to the count is allowed and appends.
  if (isPresent(object) && index <= countOf(array)) array.insert(index, object);
}

void MVHD_removeObjectAtIndex(QVariantList& array, size_t index) {
  if (index < countOf(array)) array.removeAt(index);
}

void MVHD_replaceObjectAtIndex(QVariantList& array, size_t index, const QVariant& object) {
  if (isPresent(object) && index < countOf(array)) array.replace(index, object);
}

void MVHD_exchangeObjectAtIndex(QVariantList& array, size_t index, size_t otherIndex) {
  if (std::max(index, otherIndex) < countOf(array)) array.swapItemsAt(index, otherIndex);
}

// The object is taken by value because the caller may pass an element of this very array, which
// the removal would move. Variants compare numbers across types, so 1 also removes 1.0.
void MVHD_removeObject(QVariantList& array, QVariant object, ValueRange range) {
  removeInRange(array, range, [&](const QVariant& element) { return element == object; });
}

void MVHD_removeObjectIdenticalTo(QVariantList& array, QVariant object, ValueRange range) {
  removeInRange(array, range, [&](const QVariant& element) {
    return element.metaType() == object.metaType() && element == object;
  });
}

void MVHD_removeObjectsInRange(QVariantList& array, ValueRange range) {
  MVHD_replaceObjectsInRange(array, range, {});
}

void MVHD_replaceObjectsInRange(QVariantList& array, ValueRange range, const QVariantList& other) {
  if (!range.liesWithin(array.size())) return;
  // The new list is complete before it is assigned, so `other` may be the same array. Replacing
  // two elements from index 1 of [a, b, c, d] with [x] gives [a, x, d].
  array = array.first(range.location) + other + array.sliced(range.location + range.length);
}

void MVHD_replaceObjectsInRange(QVariantList& array, ValueRange range, const QVariantList& other,
                                ValueRange otherRange) {
  // Both ranges must fit, each in its own array; otherwise nothing changes.
  if (const auto objects = MVHD_subarrayWithRange(other, otherRange)) {
    MVHD_replaceObjectsInRange(array, range, *objects);
  }
}

void MVHD_insertObjects(QVariantList& array, QVariantList objects, const IndexSet& indexes) {
  if (countOf(objects) != indexes.size() || !liesBelow(indexes, countOf(array) + 1)) return;
  // Going upwards makes each index a position in the finished array: x and y at {0, 2} turn [a, b]
  // into [x, a, b] and then [x, a, y, b]. The check uses the count before insertion, so {2, 3} is
  // refused for [a, b].
  for (const size_t index : indexes) array.insert(index, objects.takeFirst());
}

void MVHD_replaceObjectsAtIndexes(QVariantList& array, const IndexSet& indexes,
                                  QVariantList objects) {
  if (countOf(objects) != indexes.size() || !liesBelow(indexes, array.size())) return;
  for (const size_t index : indexes) array[index] = objects.takeFirst();
}

void MVHD_removeObjectsAtIndexes(QVariantList& array, const IndexSet& indexes) {
  if (!liesBelow(indexes, array.size())) return;
  // Goes from the largest index down, so a removal does not shift the elements still to be
  // removed. {0, 2} on [a, b, c] removes c, then a.
  for (auto index = indexes.rbegin(); index != indexes.rend(); ++index) array.removeAt(*index);
}
