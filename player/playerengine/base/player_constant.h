#pragma once

#include <QHash>
#include <QVariant>

#include <cstdint>

struct MXEnginePlayerConstant {
  // From the decimal text of a playback error's code to its message.
  static const QHash<QString, QString>& videoErrorInfo();
  // Of a failed request's statistics number; never null.
  static QString networkErrorMsgWithErrorCode(int64_t code);

  // The pairs of a text such as "a=1;b=2", and back.
  static QVariantMap parseStringToDicWithinputStr(const QString& text, const QString& separator,
                                                  const QString& assignment);
  static QString convertDicToStringWithInputDic(const QVariantMap& pairs, const QString& separator);
};
