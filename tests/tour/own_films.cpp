// The films on the viewer's disk, in the window and on the television.

#include "common/osal/whole_file.h"
#include "tests/desktop/places.h"
#include "tests/support/shell.h"
#include "tests/tour/colours.h"
#include "tests/tour/subtitles.h"
#include "tests/tour/tour.h"

namespace tour {
namespace {

namespace fs = std::filesystem;
using namespace desktop::play_window;

// clockFilm takes this number for the file, and awaitPlaying looks for the same number on the
// screen, which tells this film from the others.
constexpr int kLocalFilm = 3;
constexpr int kOwnFilm = 4;
constexpr char kFilmFile[] = "50% holiday.mp4";

// The last of the television's actions that starts so; empty when there is none.
std::string lastAction(const support::ScriptedRenderer& television, const std::string& start) {
  std::string last;
  for (const std::string& action : television.actions()) {
    if (action.starts_with(start)) last = action;
  }
  return last;
}

std::string argumentOf(const std::string& action, const std::string& name) {
  // Of "X A=12 B=3" and the name A, find gives 2, the value begins at 4 and the space at 6 ends
  // it: "12". The last argument has no space behind it and runs to the end. The action has to
  // contain the name.
  const size_t begin = action.find(name + "=") + name.size() + 1;
  return action.substr(begin, action.find(' ', begin) - begin);
}

}  // namespace

void Tour::findOwnFilm() {
  const fs::path folder = mStage.films() / "Holidays" / "Norway";
  create_directories(folder);
  const fs::path words = mStage.home() / "words.ass";
  writeSubtitles(words);
  // Copies film and subtitles into one file without encoding them again. The default flag matters,
  // as this station awaits the subtitle without choosing one.
  support::runShell("ffmpeg -v error -i '" + desktop::clockFilm(kOwnFilm).string() + "' -i '" +
                        words.string() + "' -c copy -disposition:s default 'Old Harbour.mkv'",
                    folder);
  // A search before the catalogue has the new file would come back empty, so the service is
  // watched first.
  mViewer.await("the service has seen the film", [&] {
    return !mStage.service().films().catalogue()->search("old harbour").empty();
  });
  search("old harbour");
  mViewer.click(desktop::main_window::kFirstSearchHit.centre());
  mViewer.turnTo("Old Harbour");
  mViewer.awaitPlaying(kOwnFilm);
  mViewer.awaitSubtitle();
}

void Tour::openFileWithSubtitles() {
  const auto film = mStage.home() / kFilmFile;
  const auto subtitles = mStage.home() / "words.ass";
  copy_file(desktop::clockFilm(kLocalFilm), film);
  writeSubtitles(subtitles);

  mViewer.turnTo(desktop::main_window::kTitle);
  mViewer.screen.press("Control_L+o");
  mViewer.turnTo("选择打开文件");
  mViewer.enter(film);
  mViewer.turnTo("50% holiday");
  mViewer.awaitPlaying(kLocalFilm);
  mViewer.choose(kSubtitles, kAddSubtitles);
  mViewer.turnTo("选择字幕");
  mViewer.enter(subtitles);
  // Needs the file dialogue to be the current window still, so it stands before the next turnTo.
  mViewer.awaitClosing();
  mViewer.turnTo("50% holiday");
  mViewer.awaitSubtitle();
}

void Tour::castAfterRefusal() {
  support::ScriptedRenderer& television = mStage.television();
  // The fault stands until the alert is seen; restore comes before the retry, which therefore gets
  // another answer.
  television.script("SetAVTransportURI", support::soapFault(716));
  mViewer.click(kCast);
  const auto tellsOfRefusal = [&] { return mViewer.look(kCastAlert).count(isOrange) > 10; };
  mViewer.insist(
      "the window tells that the television refuses", [&] { mViewer.click(kFirstRenderer); },
      tellsOfRefusal);
  television.restore("SetAVTransportURI");
  mViewer.click(kRetryCast);
  // An alert that stays would contradict the Play, so both are asked for.
  mViewer.await("the television plays",
                [&] { return !lastAction(television, "Play").empty() && !tellsOfRefusal(); });
  const std::string address = argumentOf(lastAction(television, "SetAVTransportURI"), "CurrentURI");
  require("the television can fetch the file", support::runShell("curl -sf '" + address + "'") ==
                                                   ReadWholeFile(mStage.home() / kFilmFile));

  const auto stops = [&] {
    return std::ranges::count_if(television.actions(),
                                 [](const auto& action) { return action.starts_with("Stop"); });
  };
  // Earlier Stops may be in the list, so only a higher count shows that this click has arrived.
  const auto stopsBefore = stops();
  mViewer.insist(
      "the television is stopped", [&] { mViewer.click(kLeaveCast); },
      [&] { return stops() > stopsBefore; });
  mViewer.awaitPlaying(kLocalFilm);
}

}  // namespace tour
