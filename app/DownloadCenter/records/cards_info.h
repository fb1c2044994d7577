#pragma once

#include <QMap>
#include <QVariant>

namespace operation_limits {

inline constexpr char kAllow[] = "ALLOW";
inline constexpr char kVipAllow[] = "VIP_ALLOW";
inline constexpr char kDisabled[] = "DISABLED";
inline constexpr char kDownloadDisabled[] = "DOWNLOAD_DISABLED";

}  // namespace operation_limits

// The strongest permission of the list; the null text when it holds none.
QString praseDownloadStatus(const QVariantList& permissions);

struct MPCard {
  enum Kind { kFeature, kTrailer, kTidbit, kAboutShow, kAboutPlaylist, kAboutVideo };

  QString vid;
  QString title;
  QString display;
  QString category;
  QString lang;
  int32_t episode = -1;
  QString duration;
  int32_t trailer = kFeature;
  QString img;
  QString operationLimit;
};

using EpisodeTexts = QMap<int, QString>;

// The episodes of a show or playlist, filled page by page from the service's answers.
class MPCardsInfo {
 public:
  static constexpr int kPageSize = 40;

  // `pageCount` is the size of a page.
  void parseFidVideos(const QVariantMap& answer, int page, int pageCount);
  void parseShowsVideos(const QVariantMap& answer, int page, int pageCount);
  void parseOneVideo(const QVariantMap& video);
  // Trailers follow the episodes; each of the other four makes a list of its own.
  void parsePrevueVideos(const QVariantMap& answer);
  void parseTidbitsVideos(const QVariantMap& answer);
  void parseShowAboutVideos(const QVariantMap& answer);
  void parseFidAboutVideos(const QVariantMap& answer);
  void parseSingleAboutVideos(const QVariantMap& answer);

  // Cards are null when there is none, and valid until the next parse. Positions count from 0.
  const MPCard* cardOfEpisode(int64_t episode) const;
  // For a missing one it tries the second card of the next page.
  const MPCard* card(int64_t index) const;
  int locateCard(const QString& vid) const { return locateCardRemoveIndex(vid, 0); }
  // Passes over the card of that episode.
  int locateCardRemoveIndex(const QString& vid, int fromIndex) const;
  const MPCard* getCurrentCard(const QString& vid) const;
  const MPCard* getNextCard(const QString& vid) const { return getNextCardRemoveIndex(vid, 0); }
  const MPCard* getNextCardRemoveIndex(const QString& vid, int fromIndex) const;
  const MPCard* getLastCard() const;

  EpisodeTexts showTitles() const { return column(&MPCard::title); }
  EpisodeTexts showOperationLimits() const { return column(&MPCard::operationLimit); }

  int32_t total = 0;  // the service's word: never loop or allocate by it
  int32_t countPage = 0;
  QMap<int, MPCard> listMPCard;  // by episode, from 1

 private:
  using Reader = MPCard (*)(const QVariant& item);

  void parsePage(const QVariantMap& answer, const char* list, int page, int pageCount, Reader read);
  void parseRelated(const QVariantMap& answer, int most, MPCard::Kind kind);
  void add(const QVariantList& items, int64_t firstEpisode, MPCard::Kind kind, Reader read);
  void setTotal(int64_t count, int pageSize);
  EpisodeTexts column(QString MPCard::*text) const;
};
