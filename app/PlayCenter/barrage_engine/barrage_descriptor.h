#pragma once

#include <QUuid>
#include <QVariant>

// Orders a sprite: the name of its class, and attributes by their names.
struct BarrageDescriptor {
  // Another order for the same sprite, without the source text.
  BarrageDescriptor copy() const { return {.spriteName = spriteName, .params = params}; }
  static BarrageDescriptor initWithString(const QString& source) { return {.xml = source}; }

  QString spriteName = {};
  QVariantMap params = {};
  QString identifier = QUuid::createUuid().toString();
  QString xml = {};  // kept, never read
};

// Descriptors have no file format: nothing is read or written.
struct BarrageLoader {
  static QList<BarrageDescriptor> readDescriptorsWithFile(const QString&) { return {}; }
  static QList<BarrageDescriptor> readDescriptorsWithDamakuFile(const QString&) { return {}; }
  static void writeDescriptors(const QList<BarrageDescriptor>&, const QString& /*file*/,
                               bool /*additional*/) {}
};
