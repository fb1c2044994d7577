// The real client, daemon and service, used only by pointer and keys, and judged by the screen, the
// service's requests and the disk. It needs an empty display: tests/on_display.

#include <iostream>

#include "tests/tour/stations.h"

namespace {

using tour::Tour;

constexpr struct {
  const char* name;
  void (Tour::*visit)();
} kStations[] = {
    {"The home page, a channel and its filter page have posters", &Tour::browse},
    {"A film plays in another quality and language", &Tour::switchQualityAndLanguage},
    {"A show is found, played, paused, sought and played on", &Tour::searchAndWatch},
    {"The viewer signs in, sees comments and sends one", &Tour::signInAndComment},
    {"A downloaded episode plays without the service", &Tour::downloadAndWatchOffline},
    {"After a restart the history resumes the episode", &Tour::restartAndResume},
    {"A local file plays with subtitles and is cast", &Tour::openFileAndCast},
    {"Quitting leaves no process and no token", &Tour::quitWithoutATrace},
};

}  // namespace

int main() {
  desktop::Stage stage;
  try {
    Tour tour(stage);
    for (const auto& station : kStations) {
      std::cout << station.name << std::endl;
      (tour.*station.visit)();
    }
  } catch (const std::exception& error) {
    std::cout << "FAILED: " << error.what() << std::endl;
    stage.describeFailure("tour_failure.png");
    return 1;
  }
  return 0;
}
