/*
 * Acts on one current window by pointer and keys and waits for what the screen or the service
 * shows. turnTo chooses that window, and later clicks and closings refer to it until the next
 * turnTo. Waiting goes through happensWithin: await looks until a condition holds, insist also
 * repeats its action, and both throw when patience runs out. Pointing and clicking end with
 * letTheClientCatchUp, so that the next step does not overtake the client.
 */
#include "tests/tour/viewer.h"

#include <algorithm>
#include <stdexcept>
#include <thread>

#include "common/osal/hex_text.h"
#include "tests/desktop/places.h"
#include "tests/support/wait_until.h"
#include "tests/tour/colours.h"

namespace tour {
namespace {

using namespace std::chrono_literals;
namespace play_window = desktop::play_window;

constexpr auto kPatience = support::kGenerousLimit;
constexpr auto kRepeatAfter = 10s;
constexpr auto kBetweenLooks = 40ms;
constexpr auto kStandstill = 1500ms;
constexpr int kPicturesOfAMotion = 4;
constexpr int kPixelsOfAText = 50;
constexpr double kSlackSeconds = 2;  // whole seconds, and the width of a pixel on the progress bar

}  // namespace

void require(const std::string& what, bool holds) {
  if (!holds) throw std::runtime_error("it is not so that " + what);
}

bool wentOnFrom(double position, Clock::time_point since, double seen) {
  const double passed = std::chrono::duration<double>(Clock::now() - since).count();
  return seen > position - kSlackSeconds && seen < position + passed + kSlackSeconds;
}

bool Viewer::happensWithin(std::chrono::seconds limit, const Condition& happened) const {
  return support::waitUntil(
      [&] {
        if (happened()) return true;
        // A client that has died ends the wait at once instead of using up the limit.
        require("the client runs", stage.clientRuns());
        std::this_thread::sleep_for(kBetweenLooks);
        return false;
      },
      limit);
}

void Viewer::await(const std::string& what, const Condition& happened) const {
  require(what, happensWithin(kPatience, happened));
}

void Viewer::insist(const std::string& what, const std::function<void()>& action,
                    const Condition& happened) const {
  // waited counts attempts of 10 seconds, not measured time. The action must bear repeating, as it
  // runs again after an attempt that fails.
  for (auto waited = 0s; waited < kPatience; waited += kRepeatAfter) {
    action();
    if (happensWithin(kRepeatAfter, happened)) return;
  }
  require(what, false);
}

// The answer to the first ping may overtake the events that came with it.
void Viewer::letTheClientCatchUp() const {
  require("the window manager answers", screen.awaitWindowManager(kPatience));
  for (int round = 0; round < 2; ++round) {
    // A window that has closed in the meantime cannot answer; a frame without width lets it pass.
    require("the client answers",
            screen.ping(mWindow, kPatience) || screen.frame(mWindow).width == 0);
  }
}

void Viewer::turnTo(const std::string& partOfTitle) {
  await("the window \"" + partOfTitle + "\" is in front", [&] {
    const auto found = screen.find(partOfTitle);
    if (!found) return false;
    mWindow = *found;
    // Asked again at each look, since another window may come to the front meanwhile; active is
    // compared only after the client has caught up.
    screen.activate(mWindow);
    letTheClientCatchUp();
    return screen.active() == mWindow;
  });
  letTheClientCatchUp();
}

void Viewer::awaitClosing() const {
  await("the window closes", [&] { return std::ranges::count(screen.windows(), mWindow) == 0; });
}

void Viewer::closeWindow() const {
  screen.close(mWindow);
  awaitClosing();
}

void Viewer::point(Point at) const {
  screen.point(mWindow, at);
  letTheClientCatchUp();
}

void Viewer::click(Point at) const {
  point(at);
  screen.click();
  letTheClientCatchUp();
}

void Viewer::enter(const std::string& text) const {
  screen.type(text);
  screen.press("Return");
}

void Viewer::awaitPopover() const {
  await("a popover opens", [&] {
    const std::vector<WindowId> shown = screen.windows();
    return !shown.empty() && shown.back() != mWindow;
  });
  letTheClientCatchUp();
}

void Viewer::choose(Point opener, Point inPopover) const {
  click(opener);
  awaitPopover();
  // mWindow is still the window that opened the popover, so this point is counted from that
  // window.
  click(inPopover);
}

bool Viewer::shows(Area area, desktop::ColourTest colour) const {
  return look(area).share(colour) > 0.6;
}

void Viewer::awaitMotion(Area area) const {
  desktop::Picture before;
  int pictures = 0;
  await("the picture moves", [&] {
    const desktop::Picture now = look(area);
    // The first look differs from the empty picture and counts, so more than 4 takes four changes
    // after it.
    pictures += std::exchange(before, now) != now;
    return pictures > kPicturesOfAMotion;
  });
}

double Viewer::awaitClock(int film) const {
  std::optional<desktop::ClockReading> reading;
  await("film " + std::to_string(film) + " is on the screen", [&] {
    reading = clock();
    return reading && reading->film == film;
  });
  return reading->seconds;
}

void Viewer::awaitPlaying(int film) const {
  const double start = awaitClock(film);
  await("the film goes on", [&] { return awaitClock(film) >= start + 1; });
}

double Viewer::awaitStandstill(int film) const {
  double position = -1;
  auto since = Clock::now();
  await("the film stands", [&] {
    letTheClientCatchUp();
    const double now = awaitClock(film);
    // A new reading starts the 1.5 seconds anew; the first one replaces -1 and does so too.
    if (std::exchange(position, now) != now) since = Clock::now();
    return Clock::now() - since > kStandstill;
  });
  return position;
}

void Viewer::seek(int film, double share) const {
  const double before = awaitClock(film);
  const auto clicked = Clock::now();
  click(play_window::onProgressBar(share));
  double seen = before;
  await("the film leaves its place", [&] {
    seen = awaitClock(film);
    // The old place may still be on the screen after the click. Only a reading that ordinary
    // playing cannot explain ends the wait, so the target has to lie outside that range: from 50
    // seconds, a seek to 51 would not be noticed.
    return !wentOnFrom(before, clicked, seen);
  });
  require("the film goes on where the bar was clicked, but at " + std::to_string(seen),
          wentOnFrom(share * desktop::kClockFilmSeconds, clicked, seen));
  awaitPlaying(film);
}

void Viewer::awaitSubtitle() const {
  await("the subtitle is shown",
        [&] { return look(play_window::kSubtitleBand).count(isRed) > kPixelsOfAText; });
}

bool Viewer::asked(const std::string& interface, const std::string& text) const {
  // Text in an address is percent-encoded, 电 as %E7%94%B5 for example, so target and body are
  // decoded before the search.
  return std::ranges::any_of(stage.service().requests(interface), [&](const auto& request) {
    return PercentDecoded(request.target + request.body).find(text) != std::string::npos;
  });
}

}  // namespace tour
