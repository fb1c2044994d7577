#pragma once

#include <optional>
#include <set>

#include "sdk/values/safe_value.h"

// Operations on arrays that give nothing, or change nothing, when an object is absent or an index,
// a range or an index set does not lie within. An empty index set never does. Only the
// thread-safe containers and tests call them.

using IndexSet = std::set<size_t>;

std::optional<QVariantList> MVHD_arrayWithObject(const QVariant& object);
// Nothing for an empty array too.
std::optional<QVariantList> MVHD_arrayWithArray(const QVariant& array);
QVariant MVHD_objectAtIndex(const QVariantList& array, size_t index);
std::optional<QVariantList> MVHD_arrayByAddingObject(QVariantList array, const QVariant& object);
std::optional<QVariantList> MVHD_subarrayWithRange(const QVariantList& array, ValueRange range);
// `buffer` has room for the range.
void MVHD_getObjects(const QVariantList& array, QVariant* buffer, ValueRange range);
std::optional<QVariantList> MVHD_objectsAtIndexes(const QVariantList& array,
                                                  const IndexSet& indexes);

// Leaves out what is mapped to nothing.
QVariantList mv_map(const QVariantList& array, const ValueMapper& map);
QVariantList mv_filter(QVariantList array, const std::function<bool(const QVariant&)>& keep);

void MVHD_addObject(QVariantList& array, const QVariant& object);
void MVHD_insertObject(QVariantList& array, const QVariant& object, size_t index);
void MVHD_removeObjectAtIndex(QVariantList& array, size_t index);
void MVHD_replaceObjectAtIndex(QVariantList& array, size_t index, const QVariant& object);
void MVHD_exchangeObjectAtIndex(QVariantList& array, size_t index, size_t otherIndex);
void MVHD_removeObject(QVariantList& array, QVariant object, ValueRange range);
// Identical is equal and of the same type: 1 is not 1.0.
void MVHD_removeObjectIdenticalTo(QVariantList& array, QVariant object, ValueRange range);
void MVHD_removeObjectsInRange(QVariantList& array, ValueRange range);
void MVHD_replaceObjectsInRange(QVariantList& array, ValueRange range, const QVariantList& other);
void MVHD_replaceObjectsInRange(QVariantList& array, ValueRange range, const QVariantList& other,
                                ValueRange otherRange);
// These two need as many objects as indexes.
void MVHD_insertObjects(QVariantList& array, QVariantList objects, const IndexSet& indexes);
void MVHD_replaceObjectsAtIndexes(QVariantList& array, const IndexSet& indexes,
                                  QVariantList objects);
void MVHD_removeObjectsAtIndexes(QVariantList& array, const IndexSet& indexes);
