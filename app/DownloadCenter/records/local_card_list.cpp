/*
 * Builds the cards for a task's finished videos from a filtered, sorted copy of its list, and
 * finds them by title.
 */
#include "app/DownloadCenter/records/local_card_list.h"

#include <algorithm>

#include "sdk/values/safe_value.h"

void LocalCardList::parsePage(const VideoItem& video, int /*page*/) {
  const TaskPtr task = video.task.lock();
  VideoList finished = task ? task->videos : VideoList();
  finished.removeIf([](const VideoPtr& item) { return item->state != task_states::kFinished; });
  // Sorts by the number, as texts would put "10" before "3"; equal numbers keep the task's order.
  std::ranges::stable_sort(finished, {},
                           [](const VideoPtr& item) { return MVHD_asInt(item->seq); });

  total = static_cast<int32_t>(finished.size());
  // Rounds up: 31 videos make 2 pages.
  countPage = (total + kCardsPerPage - 1) / kCardsPerPage;
  for (int i = 0; i < total; ++i) listLocalCard[i] = finished[i];
}

int LocalCardList::locateCard(const QString& title) const {
  for (const auto [number, video] : listLocalCard.asKeyValueRange()) {
    if (video->title == title) return number;
  }
  return -1;
}

VideoPtr LocalCardList::getNextCard(const QString& title) const {
  const int number = locateCard(title);
  return number < 0 ? nullptr : card(number + 1);
}
