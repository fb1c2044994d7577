#pragma once

#include <QVariant>

#include <cstdint>
#include <optional>

// Stars are well-known people who comment on a video. Builders take JSON objects only.

struct MVBarrageStarInfo {
  static std::optional<MVBarrageStarInfo> buildFromJsonDict(const QVariant& json);

  QString uid;
  QString name;
  QString imageUrl;
};

// A star's like of a comment.
struct MVBarrageStarLikeInfo {
  static std::optional<MVBarrageStarLikeInfo> buildFromJsonDict(const QVariant& json);
  void buildFormattedStringWithContents(const QString& contents);

  QString starUid;
  QString starNickname;
  QString userNickname;
  QString formattedString = {};
};

// A live event with stars. Times are seconds since 1970 on the service's clock.
struct MVBarrageStarEventsInfo {
  static std::optional<MVBarrageStarEventsInfo> buildFromJsonDict(const QVariant& json);

  bool isReady() const;
  bool isUndergoing() const;
  bool isOver() const;
  bool isClosed() const;
  bool isPresent() const { return eventsId && liveChannelId >= 0; }

  QString videoId;
  std::optional<int64_t> eventsId;
  QString name;
  QString title;
  QString details;
  QString url;
  QString picUrl;
  QString sharedPageUrl;
  double beginTime = 0;
  double endTime = 0;
  double timeToConnect = 0;  // a little early, at random, so that not all viewers come at once
  double listCloseTime = 0;
  int64_t liveChannelId = -1;
  QList<MVBarrageStarInfo> starInfo;
};
