#pragma once

#include "tests/tour/viewer.h"

namespace tour {

// One evening with the program. Each station goes on from where the one before has ended.
class Tour {
 public:
  explicit Tour(desktop::Stage& stage);

  void browse();
  void switchQualityAndLanguage();
  void searchAndWatch();
  void signInAndComment();
  void downloadAndWatchOffline();
  void restartAndResume();
  void openFileAndCast();
  void quitWithoutATrace();

 private:
  void addComments();
  void signIn();
  void quit();

  desktop::Stage& mStage;
  Viewer mViewer;
  std::string mSecondEpisode;  // its video id
  service::Account mAccount;
  double mStoppedAt = 0;  // seconds into the second episode
};

}  // namespace tour
