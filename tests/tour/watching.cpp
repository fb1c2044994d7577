// A show, from the search to the next episode.

#include "tests/desktop/places.h"
#include "tests/tour/tour.h"

namespace tour {
namespace {

namespace main_window = desktop::main_window;
namespace play_window = desktop::play_window;

}  // namespace

void Tour::search(const std::string& words) {
  mViewer.turnTo(main_window::kTitle);
  mViewer.click(main_window::kSearchField);
  // Selects what the field already holds, so that the typed words replace it instead of joining
  // it.
  mViewer.screen.press("Control_L+a");
  mViewer.enter(words);
  mViewer.await("the search finds " + words, [&] {
    return mViewer.shows(main_window::kFirstSearchHit, desktop::isClockGround);
  });
}

void Tour::clickPoster() {
  mViewer.turnTo(main_window::kTitle);
  // The viewer's own channel comes with the online list.
  mViewer.insist(
      "the viewer's own channel has the show", [&] { mViewer.click(main_window::kOwnChannel); },
      [&] { return mViewer.shows(main_window::kFirstOwnPoster, desktop::isClockGround); });
  mViewer.click(main_window::kFirstOwnPoster.centre());
}

void Tour::openShow() {
  clickPoster();
  mViewer.turnTo("第1集");
  mViewer.awaitPlaying(1);
}

// The window of the first episode must be the one the viewer works in, because the first click
// goes there. The seek takes the film away from its beginning, so that a later resume can be told
// from a fresh start.
void Tour::playSecondEpisode() {
  mViewer.click(play_window::kNextEpisode);
  mViewer.turnTo("第2集");
  mViewer.seek(2, 0.3);
}

// The position is read once the film stands and before the window closes, since the clock is read
// from that window. The goOnFrom methods compare with mStoppedAt later.
void Tour::stopAndClose(int film) {
  mViewer.screen.press("space");
  mStoppedAt = mViewer.awaitStandstill(film);
  mViewer.closeWindow();
}

void Tour::searchAndWatch() {
  search(mStage.kShow);
  mViewer.click(main_window::kFirstSearchHit.centre());
  mViewer.turnTo("第1集");
  mViewer.awaitPlaying(1);
  mViewer.screen.press("space");
  const double paused = mViewer.awaitStandstill(1);
  // Taken before the key press, so that the film cannot have run longer than the time that
  // wentOnFrom allows for.
  const auto resumed = Clock::now();
  mViewer.screen.press("space");
  mViewer.awaitPlaying(1);
  require("it goes on after the pause", wentOnFrom(paused, resumed, mViewer.awaitClock(1)));
  mViewer.seek(1, 0.6);
}

void Tour::goOnWithoutWait() {
  openShow();
  // Leaves 4.5 percent of the film, in which the next episode must be asked for while this one
  // still plays.
  mViewer.seek(1, 0.955);
  mViewer.await("the next episode is prepared",
                [&] { return mViewer.asked("/media/", mEpisodes[1]); });
  mViewer.awaitPlaying(1);  // it was not just the end of this one
  // From now on nobody gets the film who would ask for it only when it is to begin.
  for (const char* interface : {"/ups/get.json", "/segment/", "/media/"}) {
    // Comes only after the request for the second episode was seen, as hanging up earlier would
    // stop the preparation itself.
    mStage.service().script(interface, {.hangsUp = true});
  }
  mViewer.click(play_window::kNextEpisode);
  mViewer.turnTo("第2集");
  mViewer.awaitClock(2);
}

void Tour::goOnFromRecentShows(int film) {
  mViewer.turnTo(main_window::kTitle);
  mViewer.await("the home page has the show among the viewer's own", [&] {
    return mViewer.shows(main_window::kFirstOfRecentShows, desktop::isClockGround);
  });
  const auto clicked = Clock::now();
  mViewer.click(main_window::kFirstOfRecentShows.centre());
  mViewer.turnTo("第" + std::to_string(film) + "集");
  require("the show goes on where it stopped",
          wentOnFrom(mStoppedAt, clicked, mViewer.awaitClock(film)));
}

// The page stays as it was before the viewer's first show.
void Tour::goOnFromHomePage() {
  mViewer.turnTo(main_window::kTitle);
  // The clicks are repeated in the main window until a window of the first episode exists; only
  // then does the viewer turn to it.
  mViewer.insist(
      "the carousel opens the show", [&] { mViewer.click(main_window::kFirstSlideTitle); },
      [&] { return mViewer.screen.find("第1集").has_value(); });
  mViewer.turnTo("第1集");
  mViewer.awaitPlaying(1);
  playSecondEpisode();
  stopAndClose(2);
  goOnFromRecentShows(2);
}

void Tour::goOnFromPoster() {
  playSecondEpisode();
  stopAndClose(2);
  // Taken before the poster is looked for, so the time spent on waiting and repeated clicks counts
  // as time in which the film may have gone on.
  const auto turnedAway = Clock::now();
  clickPoster();
  mViewer.turnTo("第2集");
  require("the show goes on where it stopped",
          wentOnFrom(mStoppedAt, turnedAway, mViewer.awaitClock(2)));
}

}  // namespace tour
