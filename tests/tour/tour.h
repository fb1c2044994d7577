#pragma once

#include "tests/tour/viewer.h"

namespace tour {

// An evening with the program, which runs already. Each station goes on from where the one before
// has ended.
class Tour {
 public:
  explicit Tour(desktop::Stage& stage);

  void browse();
  void switchQualityAndLanguage();
  void followDubbedSeries();

  void searchAndWatch();
  void goOnFromPoster();
  void goOnWithoutWait();
  void goOnFromHomePage();

  void comment();
  void restartAndResume();
  void restartAndGoOnFromHomePage();
  void downloadAndWatchOffline();

  void findOwnFilm();
  void openFileWithSubtitles();
  void castAfterRefusal();

  void quitWithoutATrace();

 private:
  void addComments();
  void search(const std::string& words);
  // Of the show.
  void clickPoster();
  // Leaves its first episode playing.
  void openShow();
  // Follows the first, and goes on from a place within it.
  void playSecondEpisode();
  void stopAndClose(int film);
  // Opens the newest of the viewer's shows there, which goes on with the film where it stopped.
  void goOnFromRecentShows(int film);
  void signIn();
  // Leaves the first episode playing, from a place within it.
  void watchSignedIn();
  // Returns once the service has the place.
  void stopSignedIn();
  void quit();

  desktop::Stage& mStage;
  Viewer mViewer;
  std::vector<std::string> mEpisodes;  // their video ids
  service::Account mAccount;
  double mStoppedAt = 0;  // seconds into the episode
};

}  // namespace tour
