#pragma once

#include <QMap>

#include "app/DownloadCenter/records/task_items.h"

// The finished videos of one task as cards, numbered from 0 in the order of their episodes.
struct LocalCardList {
  static constexpr int kCardsPerPage = 30;

  // From the video's task. Cards of an earlier build stay unless they are replaced.
  void parsePage(const VideoItem& video, int page);

  // These give null, or -1, when there is no such card.
  VideoPtr card(int number) const { return listLocalCard.value(number); }
  int locateCard(const QString& title) const;
  VideoPtr getCurrentCard(const QString& title) const { return card(locateCard(title)); }
  VideoPtr getNextCard(const QString& title) const;

  int32_t total = 0;
  int32_t countPage = 0;
  QMap<int, VideoPtr> listLocalCard;
};
