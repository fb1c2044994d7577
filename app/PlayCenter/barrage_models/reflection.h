#pragma once

#include "app/PlayCenter/barrage_models/barrage_util.h"

// Operations and properties of any object, by their names. What the object lacks is not called.

// An operation is a slot or an invokable method, and takes what the arguments convert to. Nothing
// comes back.
QVariant mvbarrage_safePerformSelector(QObject* receiver, const char* selector);
QVariant mvbarrage_safePerformSelector(QObject* receiver, const char* selector,
                                       const QVariant& object);
QVariant mvbarrage_safePerformSelector(QObject* receiver, const char* selector,
                                       const QVariant& object, const QVariant& other);
QVariant mvbarrage_safePerformSelectorWithName(QObject* receiver, const QString& name,
                                               const QVariant& object);

void mvbarrage_safeSetValue(QObject* receiver, const QVariant& value, const QString& key,
                            BarrageError* error);
void mvbarrage_safeSetValue(QObject* receiver, const QVariant& value, const char* selector);
