#pragma once

#include <QVariant>

#include "player/playerengine/base/player_item.h"
#include "player/playerengine/playinfo/stream_model.h"

// The data object of an answer, read once into plain values, with the choice of what to play. Any
// node may be missing or of the wrong kind. Times are seconds.
//
// A language or quality is "offered" when a usable stream has it, and "listed" when the answer only
// names it: another request may then bring it.
class MXEMirvoPlayModel : public MXEnginePlayerItem {
 public:
  struct Language {
    QString lang;  // its name
    QString langcode;
    QString vid;
  };

  // `askedId` stands in for an id that the answer lacks.
  MXEMirvoPlayModel(const QVariantMap& dataObject, const QString& askedId, bool isLocal);

  // Takes the nearest to the wishes. False when nothing is offered.
  bool choose(const QString& languageWish, const QString& qualityWish);
  // The chosen one; null before the choice.
  const MXEUpsNodeStreamModel* currentStreamModel() const;
  QString langcode() const { return mLangcode; }
  QString quality() const { return mQuality; }
  bool isLive() const;

  // The code of a language that is given by its name or its code.
  QString codeOfLanguage(const QString& wish) const;
  bool offersLanguage(const QString& code) const;
  // Null when it is not listed.
  const Language* listedLanguage(const QString& code) const;
  // The id of the video that has the language, unless this one offers it.
  QString otherVideoIn(const QString& code) const;
  // These are of the chosen language. The lowest comes first.
  QStringList offeredQualities() const;
  bool listsQuality(const QString& name) const;
  const MXEUpsNodeStreamModel* streamOf(const QString& name) const;
  // Null without one.
  QString subtitleUrl() const;

  QString title() const override { return mTitle; }
  std::optional<QString> videoId() const override { return vid; }
  std::optional<QString> showId() const override { return mShowId; }
  std::optional<MXCoreURLItems> videoURLsWithQuality(const QString& name) const override;

  const QVariantMap data;
  const bool isLocalPlay;
  bool isVipUser = false;  // some qualities are for members only
  int64_t requestMilliseconds = 0;

  QString vid;
  QString ctype;
  QString psid;
  double seconds = 0;
  double head = 0;       // where the opening credits end
  double tail = 0;       // where the closing credits begin
  double trialTime = 0;  // 0 without a limit

 private:
  struct Subtitle {
    QString lang;
    QString url;
  };

  bool mayPlay(const QString& name) const { return isVipUser || !isMembersQuality(name); }
  QString chooseLanguage(const QString& wish) const;
  QString chooseQuality(const QString& wish) const;

  QString mTitle;
  QString mShowId;
  QList<MXEUpsNodeStreamModel> mStreams;
  QList<Language> mLanguages;
  QList<Subtitle> mSubtitles;

  QString mLangcode;
  QString mQuality;
};
