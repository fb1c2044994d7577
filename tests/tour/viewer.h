#pragma once

#include <functional>
#include <string>

#include "tests/desktop/clock_film.h"
#include "tests/desktop/stage.h"

namespace tour {

using desktop::Area;
using desktop::Point;
using desktop::WindowId;
using Clock = std::chrono::steady_clock;
using Condition = std::function<bool()>;

// Throws unless it holds.
void require(const std::string& what, bool holds);

// Whether a film that has gone on from `position`, at some time since `since`, can be where it was
// seen.
bool wentOnFrom(double position, Clock::time_point since, double seen);

// Somebody at the stage, who works in one window at a time and is patient. What does not come about
// in time, or the client's end while waiting for it, throws.
class Viewer {
 public:
  explicit Viewer(desktop::Stage& where) : stage(where), screen(where.screen()) {}

  void await(const std::string& what, const Condition& happened) const;
  // For where the screen does not tell when the action will be understood: repeats it now and then.
  void insist(const std::string& what, const std::function<void()>& action,
              const Condition& happened) const;

  // Waits for the window, and brings it to the front.
  void turnTo(const std::string& partOfTitle);
  void awaitClosing() const;
  void closeWindow() const;

  void point(Point at) const;
  void click(Point at) const;
  void enter(const std::string& text) const;
  // Clicks what opens a popover, and then into that.
  void choose(Point opener, Point inPopover) const;
  void awaitPopover() const;

  desktop::Picture look(Area area) const { return screen.look(mWindow, area); }
  bool shows(Area area, desktop::ColourTest colour) const;
  void awaitMotion(Area area) const;

  // The first reading of that clock film.
  double awaitClock(int film) const;
  void awaitPlaying(int film) const;
  // Where it stands.
  double awaitStandstill(int film) const;
  // Clicks the progress bar there, and sees to it that the film goes on from there.
  void seek(int film, double share) const;
  // In red.
  void awaitSubtitle() const;
  std::optional<desktop::ClockReading> clock() const { return readClock(screen, mWindow); }

  // Whether the service was asked, with that text in the decoded address or body.
  bool asked(const std::string& interface, const std::string& text = "") const;

  desktop::Stage& stage;
  const desktop::Screen& screen;

 private:
  bool happensWithin(std::chrono::seconds limit, const Condition& happened) const;
  void letTheClientCatchUp() const;

  WindowId mWindow = 0;
};

}  // namespace tour
