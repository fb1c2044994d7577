#pragma once

#include <QMap>
#include <QStringList>

// From a language's name to its code.
using LangCodeDic = QMap<QString, QString>;

// The names, codes and ids of audio languages. What is not known gives the null text.
class VideoLangTool {
 public:
  static VideoLangTool* sharedInstance();

  static QString transLangCode2Id(const QString& code);
  static QString transName2langcode(const QString& name);
  // Without "default".
  static QStringList allLangCodes();

  // These speak of the video that is playing. Main thread only.
  void updateLangDicCode(LangCodeDic codes) { mLangCodeDic = std::move(codes); }
  QString langCodeForLang(const QString& name) const { return mLangCodeDic.value(name); }
  QString langForLangCode(const QString& code) const;

 private:
  LangCodeDic mLangCodeDic;
};
