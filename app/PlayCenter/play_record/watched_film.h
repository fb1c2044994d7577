#pragma once

#include <optional>

#include "app/DB/play_log_item_model.h"

// The online film in the play window: whose it is, and where it stands. It may stay open while one
// viewer signs out and the next one in. Its place goes only into the history of who watched it.
// Main thread only.
class WatchedFilm {
 public:
  using Item = NUVPlayLogItemModel;

  // The viewer opens a film, and goes on at this place. Until the viewer's own history has come,
  // that may be the place of the viewer before, and nothing is kept.
  void open(std::optional<Item> place);
  // It begins without the viewer, as a replay or the next episode, and stays whose it was.
  void follow(std::optional<Item> place) { mPlace = std::move(place); }

  void moveTo(const Item& place);
  // Where a replay, a cast, or the window after a cast goes on.
  const std::optional<Item>& place() const { return mPlace; }

  bool isViewersOwn() const;
  bool awaitsHistory() const { return mAwaitsHistory && isViewersOwn(); }
  // The viewer resumes it or seeks in it.
  void takeOver();
  // To be called for each second that it runs. After a minute it is the viewer's too.
  void runOn();

 private:
  bool isKept() const { return isViewersOwn() && !mAwaitsHistory; }

  QString mOwner;
  bool mAwaitsHistory = false;
  QString mNext;  // has let it run for so long
  int mSecondsForNext = 0;
  std::optional<Item> mPlace;
};
