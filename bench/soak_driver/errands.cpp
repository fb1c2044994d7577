/*
 * Holds the table of errands for the soak driver, each a named row of steps that click, point,
 * type or close in a window of the client. Small helpers turn the places known from the desktop
 * tests into steps for the main window or a play window. The table is built at the first call of
 * errands() and shared by reference from then on.
 */
#include "bench/soak_driver/errands.h"

#include "tests/desktop/places.h"
#include "tests/desktop/stage.h"

namespace soak {
namespace {

using desktop::Area;
using desktop::Point;

// An area of one by one leaves a step, which may act anywhere in its area, just this point.
constexpr Area at(Point point) { return {point.x, point.y, 1, 1}; }

Step inMain(Area where, const std::string& text = {}, Step::Way way = Step::kClick) {
  return {desktop::main_window::kTitle, where, text, way};
}
// This overload can only click; to point without a click, a step needs at() and the way spelled
// out.
Step inMain(Point point, const std::string& text = {}) { return inMain(at(point), text); }
Step inPlay(Point point, const std::string& text = {}) { return {kAnyPlayWindow, at(point), text}; }

// From the last to the home page.
std::vector<Step> everyChannel() {
  using namespace desktop::main_window;
  std::vector<Step> steps;
  // Goes upwards by one channel height: from 400 to 100 in steps of 50 makes seven clicks. The
  // home page is included only if the distance is a multiple of the height. The loop's variable
  // hides the helper at(), so inMain gets the point itself.
  for (Point at = kDiscoverChannel; at.y >= kHomeChannel.y; at.y -= kChannelHeight)
    steps.push_back(inMain(at));
  return steps;
}

}  // namespace

const std::vector<Errand>& errands() {
  using namespace desktop::main_window;
  namespace play = desktop::play_window;
  namespace sign_in = desktop::sign_in_window;
  namespace download = desktop::download_window;
  // The names are keys as well: the soak run asks for "download a film" and "visit every channel"
  // by name, so renaming one means changing it there too. The errands from "download" to the end
  // begin in a play window and need one that is open already.
  static const std::vector<Errand> all = {
      {"visit a channel", {inMain(kChannels)}},
      {"visit every channel", everyChannel()},
      {"go home", {inMain(kHomeChannel)}},
      {"filter films",
       {inMain(kFilmChannel), inMain(kAllFilms), inMain(kFilterRows), inMain(kFilterPosters[0])}},
      {"watch a film for a moment",
       {inMain(kFilmChannel),
        inMain(kChannelPosters[0]),
        {kAnyPlayWindow, play::kProgressBar},
        {kAnyPlayWindow, {}, {}, Step::kClose}}},
      {"download a film",
       {inMain(kFilmChannel),
        inMain(kChannelPosters[0]),
        inPlay(play::kDownload),
        {download::kTitle, download::kFirstEpisode},
        {download::kTitle, at(download::kStart)},
        {kAnyPlayWindow, {}, {}, Step::kClose}}},
      {"read a web page", {inMain(kDiscoverChannel)}},
      {"search", {inMain(kSearchField, desktop::Stage::kShow), inMain(kFirstSearchHit)}},
      {"resume from the history",
       {inMain(at(kEmptyCorner), {}, Step::kPoint), inMain(at(kHistory), {}, Step::kPoint),
        inMain(kFirstInHistory)}},
      {"play a download",
       {inMain(kDownloads),
        inMain(kFirstDownload),
        {kOpenedWindow, desktop::downloaded_show_window::kFirstEpisode}}},
      {"sign in",
       {inMain(at(kSignIn), {}, Step::kPoint),
        inMain(kSignOut),  // whoever is signed in
        inMain(kSignIn),
        {sign_in::kTitle, at(sign_in::kName), "Ann"}}},
      {"sign out", {inMain(at(kSignIn), {}, Step::kPoint), inMain(kSignOut)}},
      {"download",
       {inPlay(play::kDownload),
        {download::kTitle, download::kFirstEpisode},
        {download::kTitle, at(download::kStart)}}},
      {"cast", {inPlay(play::kCast), inPlay(play::kFirstRenderer)}},
      {"leave the cast", {inPlay(play::kLeaveCast)}},
      {"comment", {inPlay(play::kComments), inPlay(play::kWriteComment, "What a view")}},
      {"change the quality", {inPlay(play::kQuality), inPlay(play::kBestQuality)}},
      {"change the language", {inPlay(play::kLanguage), inPlay(play::kSecondLanguage)}},
      {"seek", {{kAnyPlayWindow, play::kProgressBar}}},
      {"watch in full screen", {inPlay(play::kFullScreen), {kAnyPlayWindow, play::kLandscape}}},
      {"go to the next episode", {inPlay(play::kNextEpisode)}},
  };
  // The table is static and constant, so references to its errands stay valid until the program
  // ends.
  return all;
}

}  // namespace soak
