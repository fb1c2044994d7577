#include "app/PlayCenter/barrage_models/reflection.h"

#include <QMetaMethod>

namespace {

QVariant perform(QObject* receiver, const QByteArray& name, const QVariantList& given) {
  if (!receiver) return {};
  const QMetaObject* type = receiver->metaObject();
  for (int index = 0; index < type->methodCount(); ++index) {
    const QMetaMethod method = type->method(index);
    if (method.name() != name || method.parameterCount() != given.size()) continue;
    QVariantList values = given;
    QGenericArgument arguments[2];
    bool fits = true;
    for (int i = 0; i < values.size(); ++i) {
      const QMetaType wanted = method.parameterMetaType(i);
      const bool isVariant = wanted == QMetaType::fromType<QVariant>();
      fits = fits && (isVariant || values[i].convert(wanted));
      arguments[i] = {wanted.name(), isVariant ? &values[i] : values[i].constData()};
    }
    if (fits && method.invoke(receiver, Qt::DirectConnection, arguments[0], arguments[1])) break;
  }
  return {};
}

}  // namespace

QVariant mvbarrage_safePerformSelector(QObject* receiver, const char* selector) {
  return perform(receiver, selector, {});
}

QVariant mvbarrage_safePerformSelector(QObject* receiver, const char* selector,
                                       const QVariant& object) {
  return perform(receiver, selector, {object});
}

QVariant mvbarrage_safePerformSelector(QObject* receiver, const char* selector,
                                       const QVariant& object, const QVariant& other) {
  return perform(receiver, selector, {object, other});
}

QVariant mvbarrage_safePerformSelectorWithName(QObject* receiver, const QString& name,
                                               const QVariant& object) {
  return perform(receiver, name.toUtf8(), {object});
}

void mvbarrage_safeSetValue(QObject* receiver, const QVariant& value, const QString& key,
                            BarrageError* error) {
  const QByteArray name = key.toUtf8();
  // Setting a property that the class lacks would give the object a new one.
  const bool hasKey = receiver && receiver->metaObject()->indexOfProperty(name) >= 0;
  if ((hasKey && receiver->setProperty(name, value)) || !error) return;
  const QString reason = hasKey ? "the value does not fit" : "the object has no such key";
  *error = http::Error{1, key + " was not set", "", {{"reason", reason}}};
}

void mvbarrage_safeSetValue(QObject* receiver, const QVariant& value, const char* selector) {
  mvbarrage_safeSetValue(receiver, value, QString(selector), nullptr);
}
