#pragma once

#include <QMap>
#include <QStringList>
#include <QVariant>

#include "app/PlayCenter/video_tools/lang_tool.h"

// From a language code to the quality parameters that it is offered in.
using QualityDic = QMap<QString, QStringList>;

// The play information of the current online video. What a later answer lacks keeps its value.
struct UpsMediaInfoModel {
  QString errorCode;
  QString errorDescription;

  QString videoPlayInfoShowTitle;
  double duration = 0;  // seconds
  QString encodeid;
  QString numid;
  int64_t categoryid = 0;
  QString userid;
  QStringList type;
  bool isChannelVipVideo = false;
  QualityDic qualityDic;

  QString img;
  QString showEncodeid;
  QString numSid;
  int32_t curShowDetailType = 0;
  QVariant showcategory;

  QVariantList stream;
  QMap<QString, QString> langDicByVid;  // the language's name for each video id
  LangCodeDic langCodeDic;
  QStringList langArray;

  QString trialTime;  // seconds
  // A video that plays whole may have a trial of no time.
  bool isTrial() const;
  bool downloadDisable = false;
  bool isPaid = false;
  QString ownChannelId;
  QVariantList paidType;
};

// The first stream of that quality and language; else the last of that quality; else the first of
// all. Empty without streams.
QVariantMap chooseStream(const QVariantList& streams, const QString& qualityParam,
                         const QString& langCode);
