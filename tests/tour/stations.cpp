/*
 * Plays one evening in a fixed order and checks each step by the pixels of the window, the
 * service's records, the television's actions or the disk. browse starts the client and leaves the
 * filter page open, from which switchQualityAndLanguage opens its film; searchAndWatch leaves the
 * second episode open for signInAndComment and downloadAndWatchOffline. The latter stops the
 * service, which restartAndResume starts again. State passes on through mSecondEpisode, set by the
 * constructor, mAccount, set by signIn, and mStoppedAt, the place where the second episode was
 * paused before the restart.
 */
#include "tests/tour/stations.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "tests/desktop/places.h"
#include "tests/support/shell.h"
#include "tests/support/wait_until.h"

namespace tour {
namespace {

namespace fs = std::filesystem;
using desktop::Colour;
using desktop::isClockGround;
using desktop::kClockFilmSeconds;
namespace main_window = desktop::main_window;
namespace play_window = desktop::play_window;
namespace sign_in_window = desktop::sign_in_window;
namespace download_window = desktop::download_window;
namespace downloaded_show_window = desktop::downloaded_show_window;
using Clock = std::chrono::steady_clock;

constexpr char kViewerName[] = "Ann";
constexpr int kLocalFilm = 3;
constexpr double kSlackSeconds = 5;  // key frames, and the width of a pixel on the progress bar
constexpr int kPixelsOfAText = 50;

// In red, for the whole film.
constexpr char kSubtitleFile[] = R"([Script Info]
ScriptType: v4.00+
PlayResX: 960
PlayResY: 540

[V4+ Styles]
Format: Name, Fontsize, PrimaryColour, Alignment, MarginV
Style: Default,48,&H000000FF,2,60

[Events]
Format: Layer, Start, End, Style, Text
Dialogue: 0,0:00:00.00,0:10:00.00,Default,HELLO THERE
)";

// The windows and the placeholders of pictures are grey.
bool isColourful(Colour c) {
  // The spread between the strongest and the weakest channel tells colour from grey: 120, 110, 100
  // has 20 and is grey, 200, 100, 60 has 140 and is colourful.
  return std::max({c.red, c.green, c.blue}) - std::min({c.red, c.green, c.blue}) > 25;
}
// The subtitle script gives its colour as &H000000FF, in the order alpha, blue, green, red, which
// is full red. The limits leave room for blended pixels.
bool isRed(Colour c) { return c.red > 180 && c.green < 70 && c.blue < 70; }
// Fits the comments of addComments: 16776960 is 0xFFFF00, full red and green without blue.
bool isYellow(Colour c) { return c.red > 180 && c.green > 180 && c.blue < 70; }
bool isWhite(Colour c) { return c.red > 180 && c.green > 180 && c.blue > 180; }
bool isButtonBlue(Colour c) { return c.red < 80 && c.green > 110 && c.blue > 220; }

bool shows(const Viewer& viewer, Area area, desktop::ColourTest colour) {
  return viewer.look(area).share(colour) > 0.6;
}

bool showsPosters(const Viewer& viewer, std::span<const Area> posters) {
  return std::ranges::all_of(posters, [&](Area area) { return shows(viewer, area, isColourful); });
}

Point onProgressBar(double share) {
  const Area bar = play_window::kProgressBar;
  // A bar from x = 100 with a width of 500 gives x = 350 for a share of 0.5; fractions of a pixel
  // are cut off.
  return {bar.x + static_cast<int>(bar.width * share), bar.y};
}

// A film that has gone on from `position`, at some time since `since`, can be only so far.
bool wentOnFrom(double position, Clock::time_point since, double seen) {
  const double passed = std::chrono::duration<double>(Clock::now() - since).count();
  // From a position of 10 seconds, with 3 seconds passed, a reading above 5 and below 18 will do.
  // The upper end grows with the time that has passed, so a slow machine does not fail the check.
  return seen > position - kSlackSeconds && seen < position + passed + kSlackSeconds;
}

bool hasDownloadedFilm() {
  std::error_code notYet;
  // The error code keeps the iterator from throwing when the folder does not exist yet; it is then
  // an end iterator, and the answer is no.
  return std::ranges::any_of(
      fs::directory_iterator(FolderPath(ProductFolder::kWorking) / "VideoCache", notYet),
      [](const auto& file) { return file.path().extension() == ".qvx"; });
}

// The last of the television's actions that starts so; empty when there is none.
std::string lastAction(const support::ScriptedRenderer& television, const std::string& start) {
  std::string last;
  for (const std::string& action : television.actions()) {
    if (action.starts_with(start)) last = action;
  }
  return last;
}

std::string argumentOf(const std::string& action, const std::string& name) {
  const size_t begin = action.find(name + "=") + name.size() + 1;
  return action.substr(begin, action.find(' ', begin) - begin);
}

// Qt writes texts in UTF-16 too.
bool holds(const std::string& bytes, const std::string& text) {
  std::string wide;
  for (const char c : text) wide += {c, '\0'};
  // The last zero is dropped so that the text is found in either byte order: "ab" becomes a, 0, b,
  // which is part of both a, 0, b, 0 and 0, a, 0, b. The text must not be empty.
  wide.pop_back();
  return bytes.find(text) != bytes.npos || bytes.find(wide) != bytes.npos;
}

}  // namespace

Tour::Tour(desktop::Stage& stage) : mStage(stage), mViewer(stage) {
  // Made now, so that none of the client's time-outs runs meanwhile.
  service::FilmLibrary& films = stage.service().films();
  require("the sample can be made", films.find(service::samples::kFilmInEnglish) != nullptr);
  // at throws when the show or its second episode is missing, so a wrong stage fails here rather
  // than as a wait that runs out.
  mSecondEpisode = films.catalogue()->search(stage.kShow).at(0).title.videos.at(1).id;
  addComments();
}

void Tour::addComments() {
  // Comments stand at 2, 6, 10 seconds and so on, so wherever the later seek lands within the
  // film, one is soon due.
  for (int second = 2; second < kClockFilmSeconds; second += 4) {
    mStage.service().viewers().addComment(mSecondEpisode,
                                          {0, "1", "HELLO " + std::to_string(second), second * 1000,
                                           R"({"pos":3,"color":16776960})"});
  }
}

void Tour::browse() {
  using namespace main_window;
  mStage.startClient();
  mViewer.turnTo(main_window::kTitle);
  mViewer.await("the home page has posters", [&] { return showsPosters(mViewer, kHomePosters); });

  // Taken only when the posters are loaded; a picture arriving late would otherwise pass for
  // scrolling.
  const desktop::Picture top = mViewer.look(kHomePosters[3]);
  mViewer.screen.press("Next");
  mViewer.await("the page scrolls by keys", [&] { return mViewer.look(kHomePosters[3]) != top; });
  mViewer.screen.press("Prior");

  // The viewer's own channel comes with the online list, and moves the others down.
  mViewer.insist(
      "the film channel has posters", [&] { mViewer.click(kFilmChannel); },
      [&] {
        // Posters alone could still be those of the home page, so the request for the channel must
        // be there too. A click that the moving list has led astray is repeated by insist.
        return mViewer.asked("/columnbus", "电影") && showsPosters(mViewer, kChannelPosters);
      });

  mViewer.click(kAllFilms);
  mViewer.await("the filter page has posters below its rows", [&] {
    return mViewer.asked("mirvo.content.shows.by_category.mininuv.new", "电影") &&
           mViewer.look(kFilterRows).count(isColourful) == 0 &&
           showsPosters(mViewer, kFilterPosters);
  });
}

// Only a sample has several of both.
void Tour::switchQualityAndLanguage() {
  using namespace play_window;
  mViewer.click(main_window::kFilterPosters[0].centre());
  mViewer.turnTo("远山来信");
  mViewer.await("the film is shown", [&] { return shows(mViewer, kLandscape, isColourful); });
  mViewer.awaitMotion(kLandscape);

  const auto switchTo = [&](const std::string& segments, Point button, Point choice) {
    // A request made earlier would satisfy the wait below at once and prove nothing about the
    // switch.
    require(segments + " is not played at first", !mViewer.asked("/media/", segments));
    mViewer.choose(button, choice);
    mViewer.await(segments + " is fetched", [&] { return mViewer.asked("/media/", segments); });
  };
  // The slash ends the name, so that segments of a longer name with the same beginning do not
  // count.
  switchTo(std::string(service::samples::kFilm) + "/", kQuality, kBestQuality);
  // Until then the window refuses another switch.
  mViewer.await("the switch ends",
                [&] { return std::ranges::count(mStage.output(), "qualitySwitchEnd") > 0; });
  mViewer.awaitMotion(kLandscape);
  switchTo(service::samples::kFilmInEnglish, kLanguage, kSecondLanguage);
  mViewer.awaitMotion(kLandscape);
  mViewer.closeWindow();
}

void Tour::searchAndWatch() {
  mViewer.turnTo(main_window::kTitle);
  mViewer.click(main_window::kSearchField);
  mViewer.enter(mStage.kShow);
  mViewer.await("the search finds the show",
                [&] { return shows(mViewer, main_window::kFirstSearchHit, isClockGround); });
  mViewer.click(main_window::kFirstSearchHit.centre());
  mViewer.turnTo("第1集");
  mViewer.awaitPlaying(1);

  mViewer.screen.press("space");
  const double paused = mViewer.awaitStandstill(1);
  // Taken before the key is pressed, so the time that passed is never measured too short for
  // wentOnFrom.
  const auto resumed = Clock::now();
  mViewer.screen.press("space");
  mViewer.awaitPlaying(1);
  require("it goes on after the pause", wentOnFrom(paused, resumed, mViewer.awaitClock(1)));

  const auto seek = [&](int film, double share) {
    const auto clicked = Clock::now();
    mViewer.click(onProgressBar(share));
    // The old place may stay on the screen for a while after the click, so the clock is read again
    // until it fits. In a film of 100 seconds, a share of 0.6 expects 60.
    mViewer.await("the seek arrives", [&] {
      return wentOnFrom(kClockFilmSeconds * share, clicked, mViewer.awaitClock(film));
    });
    mViewer.awaitPlaying(film);
  };
  seek(1, 0.6);

  const auto clicked = Clock::now();
  mViewer.click(play_window::kNextEpisode);
  mViewer.turnTo("第2集");
  require("the next episode starts at its beginning",
          wentOnFrom(0, clicked, mViewer.awaitClock(2)));
  mViewer.awaitPlaying(2);
  seek(2, 0.3);
}

void Tour::signIn() {
  mViewer.turnTo(main_window::kTitle);
  mViewer.click(main_window::kSignIn);
  mViewer.turnTo(sign_in_window::kTitle);
  mViewer.await("the form is shown",
                [&] { return shows(mViewer, sign_in_window::kButton, isButtonBlue); });
  mViewer.click(sign_in_window::kName);
  mViewer.enter(kViewerName);
  mViewer.awaitClosing();
  mViewer.turnTo(main_window::kTitle);
  mViewer.await("the viewer's picture is shown",
                [&] { return shows(mViewer, main_window::kAvatar, isColourful); });
  // The account is fetched from the service under the same name. Its id identifies the viewer's
  // comment and plays later, and its tokens are what quitWithoutATrace looks for.
  mAccount = mStage.service().viewers().signIn(kViewerName);
}

void Tour::signInAndComment() {
  using namespace play_window;
  signIn();
  mViewer.turnTo("第2集");
  mViewer.awaitPlaying(2);
  // Only because no yellow is there now can yellow pixels later be taken for comments.
  require("comments are off at first", mViewer.look(kCommentBand).count(isYellow) == 0);
  mViewer.click(kComments);
  int before = 0, steps = 0;
  mViewer.await("comments move to the left", [&] {
    const int now = mViewer.look(kCommentBand).leftmost(isYellow);
    // Counts the looks at which the leftmost yellow pixel lies further left than before: 700, 690,
    // 640 makes two steps. When a comment leaves and the next becomes the leftmost, the jump to
    // the right is not counted and takes nothing away.
    steps += now < std::exchange(before, now);
    return steps >= 5;
  });

  mViewer.click(kWriteComment);
  mViewer.enter("What a view");
  mViewer.await("the service has the comment", [&] {
    return std::ranges::any_of(
        mStage.service().viewers().comments(mSecondEpisode),
        [&](const auto& each) { return each.text == "What a view" && each.userId == mAccount.id; });
  });
  mViewer.screen.press("Escape");
}

void Tour::downloadAndWatchOffline() {
  using namespace download_window;
  mViewer.click(play_window::kDownload);
  mViewer.turnTo(download_window::kTitle);
  mViewer.insist(
      "the first episode is chosen", [&] { mViewer.click(kFirstEpisode.centre()); },
      [&] { return shows(mViewer, kFirstEpisode, isButtonBlue); });
  mViewer.click(kStart);
  mViewer.awaitClosing();
  mViewer.await("the episode is on the disk", hasDownloadedFilm);

  mViewer.turnTo("第2集");
  // Paused first, so that the place read here is still the place when the window closes and can be
  // compared with what the service stores.
  mViewer.screen.press("space");
  mStoppedAt = mViewer.awaitStandstill(2);
  mViewer.closeWindow();
  mViewer.await("the service knows where the viewer has stopped", [&] {
    const auto plays = mStage.service().viewers().plays(mAccount.id);
    return !plays.empty() && plays[0].videoId == mSecondEpisode &&
           std::abs(static_cast<double>(plays[0].milliseconds) / 1000 - mStoppedAt) < kSlackSeconds;
  });

  mViewer.turnTo(main_window::kTitle);
  mViewer.click(main_window::kDownloads);
  mViewer.await("the download is listed with its picture",
                [&] { return shows(mViewer, main_window::kFirstDownload, isClockGround); });
  // From here until restartAndResume nothing can be fetched from the service, so what plays comes
  // from the disk.
  mStage.stopService();
  mViewer.click(main_window::kFirstDownload.centre());
  mViewer.turnTo(mStage.kShow);
  mViewer.await("the episode is listed", [&] {
    return shows(mViewer, downloaded_show_window::kFirstEpisode, isClockGround);
  });
  // The file is there a moment before the list knows of it.
  mViewer.insist(
      "the episode opens", [&] { mViewer.click(downloaded_show_window::kFirstEpisode.centre()); },
      [&] { return mViewer.screen.find("第1集").has_value(); });
  mViewer.turnTo("第1集");
  mViewer.awaitPlaying(1);
}

void Tour::quit() {
  // Without this, a client that had never started its daemon would pass the check for leftover
  // processes.
  require("the client runs with its daemon", mStage.processes().size() >= 2);
  mViewer.screen.press("Control_L+q");
  require("no process is left",
          support::waitUntil([&] { return mStage.processes().empty(); }, std::chrono::minutes(1)));
  require("the client ends well", mStage.client().wait() == 0);
  // Read after the processes have ended, since a leak report is written only at exit.
  require("no sanitizer has complained", mStage.sanitizerReports().empty());
}

void Tour::restartAndResume() {
  quit();
  mStage.startClient();
  mViewer.turnTo(main_window::kTitle);
  // The client starts while the service is still down, and only then does the service return, so
  // the sign-in has to recover from a start without it.
  mStage.startService();
  mViewer.insist(
      "the viewer is signed in again with the service's return",
      [&] { mViewer.click(main_window::kRefresh); },
      [&] { return shows(mViewer, main_window::kAvatar, isColourful); });

  // The history opens under the pointer without a click. Coming from an empty corner makes sure
  // that the pointer enters it anew.
  mViewer.point(main_window::kEmptyCorner);
  mViewer.point(main_window::kHistory);
  mViewer.awaitPopover();
  mViewer.await("the history has a title", [&] {
    const desktop::Picture row = mViewer.look(main_window::kFirstInHistory);
    return row.count(isWhite) > 0 && row.share(isColourful) < 0.3;
  });
  const auto clicked = Clock::now();
  mViewer.click(main_window::kFirstInHistory.centre());
  mViewer.turnTo("第2集");
  require("the episode goes on where it stopped",
          wentOnFrom(mStoppedAt, clicked, mViewer.awaitClock(2)));
  mViewer.awaitPlaying(2);
}

void Tour::openFileAndCast() {
  using namespace play_window;
  const fs::path film = mStage.home() / "50% holiday.mp4";
  const fs::path subtitles = mStage.home() / "words.ass";
  copy_file(desktop::clockFilm(kLocalFilm), film);
  require("the subtitles are written", WriteWholeFile(subtitles, kSubtitleFile));

  mViewer.screen.press("Control_L+o");
  mViewer.turnTo("选择打开文件");
  mViewer.enter(film);
  mViewer.turnTo("50% holiday");
  mViewer.awaitPlaying(kLocalFilm);
  mViewer.choose(kSubtitles, kAddSubtitles);
  mViewer.turnTo("选择字幕");
  mViewer.enter(subtitles);
  mViewer.awaitClosing();
  mViewer.turnTo("50% holiday");
  mViewer.await("the subtitle is shown",
                [&] { return mViewer.look(kSubtitleBand).count(isRed) > kPixelsOfAText; });

  support::ScriptedRenderer& television = mStage.television();
  mViewer.click(kCast);
  mViewer.insist(
      "the television plays", [&] { mViewer.click(kFirstRenderer); },
      [&] { return !lastAction(television, "Play").empty(); });
  const std::string address = argumentOf(lastAction(television, "SetAVTransportURI"), "CurrentURI");
  require("the television can fetch the file",
          support::runShell("curl -sf '" + address + "'") == ReadWholeFile(film));

  const auto stops = [&] {
    return std::ranges::count_if(television.actions(),
                                 [](const auto& action) { return action.starts_with("Stop"); });
  };
  const auto stopsBefore = stops();
  mViewer.insist(
      "the television is stopped", [&] { mViewer.click(kLeaveCast); },
      [&] { return stops() > stopsBefore; });
  mViewer.awaitPlaying(kLocalFilm);
}

void Tour::quitWithoutATrace() {
  // Quits first, so that the files and the output are complete when they are searched.
  quit();
  for (const std::string& token :
       {mAccount.stoken(), mAccount.ptoken(), mAccount.mvtk(), mAccount.accessToken()}) {
    for (const std::string& line : mStage.output()) {
      require("no token is in the line " + line, !holds(line, token));
    }
    for (const auto& file : fs::recursive_directory_iterator(mStage.home())) {
      if (!file.is_regular_file()) continue;
      require("no token is in " + file.path().string(), !holds(ReadWholeFile(file).value(), token));
    }
  }
}

}  // namespace tour
