#pragma once

#include <QMetaType>
#include <QString>

#include <vector>

struct OpenapiSecret {
  static QString clientId();
  // For signatures only: never to be sent, shown or logged.
  static QString clientSecret();
  static QString clientPid() { return "MirvoOfficial"; }
};

struct V3_Param {
  QString key;
  QString value;
  bool isPublish = false;  // a system parameter, which travels inside "opensysparams"
};

// The parameters of one call of the open API or the play-log service: fill, sign once, render.
class V3_Param_Helper {
 public:
  enum Method { kGet = 0, kPost = 1 };

  // With the open API's four system parameters.
  V3_Param_Helper();
  // For the play-log service, with "time" only. The argument does not set `type`.
  explicit V3_Param_Helper(int ignoredType);

  // A null value is left out.
  void insertParams(const QString& key, const QString& value, bool isPublic = false);
  void clear() { params.clear(); }

  // Sorts the list and appends "sign".
  void signV3Param() { signV3Param(OpenapiSecret::clientSecret(), true); }
  void signV3Param(const QString& secret, bool isSignPublic);
  // Keys and values in a row.
  QString paramStr() const;

  QString requestStr(bool businessOnly = false, bool auto_urlencode = true) const;
  QString requestStrForplaylog() const { return requestStr(true, true); }
  // Sorts the list first.
  QString requestStr_unEncode(bool businessOnly);

  int type = kPost;
  bool isChange = false;  // of what only the service keeps
  QString url;
  std::vector<V3_Param> params;

 private:
  void sortByKey(bool systemFirst);
};

// As values are escaped for these services: a space becomes "+".
QString openApiEscaped(const QString& text);

Q_DECLARE_METATYPE(V3_Param_Helper)
