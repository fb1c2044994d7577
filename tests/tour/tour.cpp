/*
 * Begins an evening and ends it. The constructor notes the video ids of the show's episodes,
 * starts the client and leaves its main window in front; quitWithoutATrace ends the client and
 * then looks for the account's tokens in the output and in the files of the home folder.
 */
#include "tests/tour/tour.h"

#include "common/osal/whole_file.h"
#include "tests/desktop/places.h"
#include "tests/support/wait_until.h"

namespace tour {
namespace {

// Qt writes texts in UTF-16 too.
bool holds(const std::string& bytes, const std::string& text) {
  std::string wide;
  for (const char c : text) wide += {c, '\0'};
  // Without its last zero the wide text fits either byte order; the text must not be empty.
  wide.pop_back();
  return bytes.find(text) != bytes.npos || bytes.find(wide) != bytes.npos;
}

}  // namespace

Tour::Tour(desktop::Stage& stage) : mStage(stage), mViewer(stage) {
  const auto catalogue = stage.service().films().catalogue();
  for (const auto& video : catalogue->search(stage.kShow).at(0).title.videos) {
    mEpisodes.push_back(video.id);
  }
  stage.startClient();
  mViewer.turnTo(desktop::main_window::kTitle);
}

void Tour::quit() {
  // Awaited, as the daemon may still be starting when an evening is short.
  mViewer.await("the client runs with its daemon", [&] { return mStage.processes().size() >= 2; });
  mViewer.turnTo(desktop::main_window::kTitle);  // another window may just be closing
  mViewer.screen.press("Control_L+q");
  require("the client ends well", mStage.client().wait() == 0);
  require("no process is left", support::waitUntil([&] { return mStage.processes().empty(); }));
  require("no sanitizer has complained", mStage.sanitizerReports().empty());
}

void Tour::quitWithoutATrace() {
  quit();
  // An evening without a sign-in has no tokens to look for.
  if (mAccount.id.empty()) return;
  for (const std::string& token :
       {mAccount.stoken(), mAccount.ptoken(), mAccount.mvtk(), mAccount.accessToken()}) {
    for (const std::string& line : mStage.output()) {
      require("no token is in the line " + line, !holds(line, token));
    }
    for (const auto& file : std::filesystem::recursive_directory_iterator(mStage.home())) {
      if (!file.is_regular_file()) continue;
      require("no token is in " + file.path().string(), !holds(ReadWholeFile(file).value(), token));
    }
  }
}

}  // namespace tour
