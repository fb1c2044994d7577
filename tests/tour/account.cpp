// A viewer who signs in: comments, and the history after a restart.

#include <cmath>

#include "tests/desktop/places.h"
#include "tests/tour/colours.h"
#include "tests/tour/tour.h"

namespace tour {
namespace {

namespace main_window = desktop::main_window;
namespace sign_in_window = desktop::sign_in_window;

constexpr char kViewerName[] = "Ann";

}  // namespace

// Signs in through the window, and then with the same name at the service itself, to get the
// account whose id the later checks of comments and plays use. The viewer is left at the main
// window.
void Tour::signIn() {
  mViewer.turnTo(main_window::kTitle);
  mViewer.click(main_window::kSignIn);
  mViewer.turnTo(sign_in_window::kTitle);
  // The title can be there before the form is drawn; the blue of its button tells that it can be
  // filled in.
  mViewer.await("the form is shown",
                [&] { return mViewer.shows(sign_in_window::kButton, isButtonBlue); });
  mViewer.click(sign_in_window::kName);
  mViewer.enter(kViewerName);
  mViewer.awaitClosing();
  mViewer.turnTo(main_window::kTitle);
  mViewer.await("the viewer's picture is shown",
                [&] { return mViewer.shows(main_window::kAvatar, isColourful); });
  mAccount = mStage.service().viewers().signIn(kViewerName);
}

void Tour::watchSignedIn() {
  openShow();
  signIn();
  // signIn() has turned to the main window, so the viewer must turn back to the episode before
  // seeking.
  mViewer.turnTo("第1集");
  mViewer.seek(1, 0.3);
}

// Where the episode is watched.
void Tour::addComments() {
  // Gives 45 comments, from second 180 to second 356.
  for (int second = 180; second < 360; second += 4) {
    // The place is in milliseconds, 180000 for the first. The colour is 0xFF in red and green and
    // 0 in blue, which isYellow() accepts.
    mStage.service().viewers().addComment(mEpisodes[0],
                                          {0, "1", "HELLO " + std::to_string(second), second * 1000,
                                           R"({"pos":3,"color":16776960})"});
  }
}

void Tour::comment() {
  using namespace desktop::play_window;
  // The comments are at the service before the show is opened, so that the client can get them
  // with it.
  addComments();
  watchSignedIn();
  // The band must have no yellow of its own, or the film could pass for comments below.
  require("comments are off at first", mViewer.look(kCommentBand).count(isYellow) == 0);
  mViewer.click(kComments);
  int before = 0, steps = 0;
  mViewer.await("comments move to the left", [&] {
    const int now = mViewer.look(kCommentBand).leftmost(isYellow);
    // A step counts when the leftmost yellow lies further left than at the look before. Places
    // 500, 480, 470, 600, 590 count three: the first is compared with 0, and the jump to 600, as
    // when a comment leaves, adds nothing but does not start the count again.
    steps += now < std::exchange(before, now);
    return steps >= 5;
  });

  mViewer.click(kWriteComment);
  mViewer.enter("What a view");
  mViewer.await("the service has the comment", [&] {
    // The user id shows that the comment was sent under the account that signed in, not as a
    // guest.
    return std::ranges::any_of(
        mStage.service().viewers().comments({mEpisodes[0]}),
        [&](const auto& each) { return each.text == "What a view" && each.userId == mAccount.id; });
  });
  mViewer.screen.press("Escape");
}

void Tour::stopSignedIn() {
  stopAndClose(1);
  // The report may arrive after the window has closed, so the list can still be empty or old at
  // first. A place of 96500 ms is 96.5 s and fits a stop at 95 s, being less than 2 s away.
  mViewer.await("the service knows where the viewer has stopped", [&] {
    const auto plays = mStage.service().viewers().plays(mAccount.id);
    return !plays.empty() && plays[0].videoId == mEpisodes[0] &&
           std::abs(static_cast<double>(plays[0].milliseconds) / 1000 - mStoppedAt) < 2;
  });
}

// As a guest, the viewer has watched nothing. The service takes its time for the place of the quit.
void Tour::restartAndGoOnFromHomePage() {
  constexpr const char* kPlaces = "/playlog/open/push.json";
  signIn();
  openShow();
  mViewer.seek(1, 0.3);
  // Three seconds beyond the place of the seek: the film must really run, and a place saved at the
  // seek itself would be too early. A film of 600 seconds would give 183.
  const double seen = 0.3 * desktop::kClockFilmSeconds + 3;
  mViewer.await("the film runs on", [&] { return mViewer.awaitClock(1) > seen; });
  // Quitting now meets a slow answer, which shows whether the client still gets its last place
  // through.
  mStage.service().script(kPlaces, {.delay = std::chrono::seconds(1)});
  quit();
  // Read once, without waiting: the place must have arrived by the time quit() returns.
  const auto plays = mStage.service().viewers().plays(mAccount.id);
  mStoppedAt = static_cast<double>(plays.at(0).milliseconds) / 1000;
  require("the service knows where the viewer has quit", mStoppedAt >= seen);
  // Put back before the restart, so that the new client does not meet the delay.
  mStage.service().restore(kPlaces);
  mStage.startClient();
  goOnFromRecentShows(1);
}

void Tour::restartAndResume() {
  watchSignedIn();
  stopSignedIn();
  // The client quits and starts again while the service is away. It must therefore keep the
  // sign-in itself and use it once the service is back.
  mStage.stopService();
  quit();
  mStage.startClient();
  mViewer.turnTo(main_window::kTitle);
  mStage.startService();
  mViewer.insist(
      "the viewer is signed in again with the service's return",
      [&] { mViewer.click(main_window::kRefresh); },
      [&] { return mViewer.shows(main_window::kAvatar, isColourful); });

  const auto openFirstInHistory = [&] {
    // The popover comes by pointing, not by a click. Leaving for the empty corner first makes the
    // pointer enter the button anew when an earlier try has left it there.
    mViewer.point(main_window::kEmptyCorner);
    mViewer.point(main_window::kHistory);
    mViewer.awaitPopover();
    // White stands for the letters of the title; a row that is mostly colourful does not count as
    // one.
    mViewer.await("the history has a title", [&] {
      const desktop::Picture row = mViewer.look(main_window::kFirstInHistory);
      return row.count(isWhite) > 0 && row.share(isColourful) < 0.3;
    });
    mViewer.click(main_window::kFirstInHistory.centre());
  };
  // Taken before the first try, so that the time spent on opening is covered when the clock is
  // compared with the place of the stop.
  const auto clicked = Clock::now();
  // The service's answer may replace the row under the pointer.
  mViewer.insist("the episode opens", openFirstInHistory,
                 [&] { return mViewer.screen.find("第1集").has_value(); });
  mViewer.turnTo("第1集");
  require("the episode goes on where it stopped",
          wentOnFrom(mStoppedAt, clicked, mViewer.awaitClock(1)));
  mViewer.awaitPlaying(1);
}

}  // namespace tour
