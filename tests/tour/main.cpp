// The real client, daemon and service, used only by pointer and keys, and judged by the screen, the
// service's requests and the disk. It needs an empty display: tests/on_display.

#include <algorithm>
#include <iostream>

#include "tests/tour/tour.h"

namespace {

using tour::Tour;

// Rows with the same evening run on one Tour, in the order of the table, so a later one may build
// on what an earlier one has left on the screen. The visit is a pointer to a member function and
// needs that tour to be called on.
struct Station {
  std::string_view evening;
  const char* name;
  void (Tour::*visit)();
};

constexpr Station kStations[] = {
    {"pages", "The home page, a channel and its filter page have posters", &Tour::browse},
    {"pages", "A film plays in another quality and language", &Tour::switchQualityAndLanguage},
    {"pages", "A series goes on in that language", &Tour::followDubbedSeries},

    {"show", "A show is found, played, paused and sought", &Tour::searchAndWatch},
    {"show", "Its poster goes on with the episode watched last", &Tour::goOnFromPoster},

    {"recent", "The home page goes on with the episode watched last", &Tour::goOnFromHomePage},

    {"next_episode", "The next episode begins without a wait", &Tour::goOnWithoutWait},

    {"comments", "Who has signed in sees comments and sends one", &Tour::comment},

    {"stay", "After a restart the home page has the shows of who stays signed in",
     &Tour::restartAndGoOnFromHomePage},

    {"history", "After a restart the history resumes the episode", &Tour::restartAndResume},

    {"download", "An episode plays with its subtitle without the service",
     &Tour::downloadAndWatchOffline},

    {"own_film", "A film in a folder of a folder is found by its name", &Tour::findOwnFilm},

    {"cast", "A file plays with subtitles from another", &Tour::openFileWithSubtitles},
    {"cast", "It is cast after a refusal", &Tour::castAfterRefusal},
};

}  // namespace

// tour EVENING
int main(int argc, char** argv) {
  const std::string evening = argc > 1 ? argv[1] : "";
  // A missing argument has become an empty string, which no row carries, so it ends here like a
  // mistyped one, before the stage is made.
  if (std::ranges::count(kStations, evening, &Station::evening) == 0) {
    std::cout << "There is no evening \"" << evening << "\"" << std::endl;
    return 2;
  }
  // Outlives the try block, because the handler below still asks it to describe the failure when
  // the tour is already destroyed.
  desktop::Stage stage;
  try {
    Tour tour(stage);
    for (const Station& station : kStations) {
      if (station.evening != evening) continue;
      std::cout << station.name << std::endl;
      (tour.*station.visit)();
    }
    std::cout << "Quitting leaves no process and no token" << std::endl;
    // Comes after the stations of whichever evening was chosen; a station that throws skips it.
    tour.quitWithoutATrace();
  } catch (const std::exception& error) {
    std::cout << "FAILED: " << error.what() << std::endl;
    stage.describeFailure(evening + "_failure.png");
    // 1 tells of a failed tour, 2 of an unknown evening.
    return 1;
  }
  return 0;
}
