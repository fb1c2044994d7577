#include "bench/soak_driver/rough_user.h"

#include "tests/desktop/clock_film.h"
#include "tests/support/wait_until.h"

namespace soak {
namespace {

using desktop::Area;
using desktop::Button;
using std::to_string;

constexpr const char* kKeys[] = {"space", "Left",   "Right",  "Right", "Up",
                                 "Down",  "Escape", "Return", "Tab",   "BackSpace"};
constexpr const char* kWords[] = {"Journey", "Ann", service::samples::kPassword, "%s <b>'\"&"};
constexpr const char* kVideos[] = {service::samples::kFilm, service::samples::kPaidFilm,
                                   service::samples::kLockedFilm, "sampleSeries9e1", "unknown"};

}  // namespace

std::string RoughUser::act() {
  static constexpr struct {
    int percent;
    std::string (RoughUser::*action)();
  } kActions[] = {
      {55, &RoughUser::click},      {2, &RoughUser::doubleClick}, {4, &RoughUser::drag},
      {6, &RoughUser::scroll},      {14, &RoughUser::pressKey},   {3, &RoughUser::typeWord},
      {4, &RoughUser::resize},      {3, &RoughUser::close},       {5, &RoughUser::changeWindow},
      {2, &RoughUser::openAddress}, {1, &RoughUser::openFile},    {1, &RoughUser::startAgain},
  };
  const auto shown = mScreen.windows();
  if (shown.empty()) return startAgain();
  const auto chooser = mScreen.find("选择");
  mWindow = chooser.value_or(shown.back());
  const std::string where = "\"" + mScreen.title(mWindow) + "\": ";
  if (chooser) return where + close();

  int draw = upTo(100);
  const auto* chosen = kActions;
  while ((draw -= chosen->percent) >= 0) ++chosen;
  return where + (this->*chosen->action)();
}

std::string RoughUser::pointSomewhere() {
  const Area frame = mScreen.frame(mWindow);
  const int rows[] = {15 + upTo(20), frame.height - 12 - upTo(36), upTo(frame.height),
                      upTo(frame.height)};
  const int columns[] = {upTo(300), frame.width - upTo(300), upTo(frame.width)};
  const desktop::Point at{oneOf(columns), oneOf(rows)};
  mScreen.point(mWindow, at);
  return to_string(at.x) + "," + to_string(at.y);
}

std::string RoughUser::click() {
  const std::string at = pointSomewhere();
  mScreen.click();
  return "click " + at;
}

std::string RoughUser::doubleClick() {
  const std::string first = click();
  mScreen.click();
  return "double " + first;
}

std::string RoughUser::drag() {
  const std::string from = pointSomewhere();
  mScreen.hold(Button::kLeft, true);
  const std::string to = pointSomewhere();
  mScreen.hold(Button::kLeft, false);
  return "drag " + from + " to " + to;
}

std::string RoughUser::scroll() {
  const std::string at = pointSomewhere();
  const Button direction = upTo(3) == 0 ? Button::kWheelUp : Button::kWheelDown;
  for (int steps = 1 + upTo(20); steps > 0; --steps) mScreen.click(direction);
  return "scroll at " + at;
}

std::string RoughUser::pressKey() {
  const std::string key = oneOf(kKeys);
  mScreen.press(key);
  return "press " + key;
}

std::string RoughUser::typeWord() {
  const std::string word = oneOf(kWords);
  mScreen.type(word);
  mScreen.press("Return");
  return "type " + word;
}

std::string RoughUser::resize() {
  const Area frame{upTo(200), upTo(100), 300 + upTo(1400), 200 + upTo(750)};
  mScreen.place(mWindow, frame);
  return "resize to " + to_string(frame.width) + "x" + to_string(frame.height);
}

std::string RoughUser::close() {
  mScreen.close(mWindow);
  return "close";
}

std::string RoughUser::changeWindow() {
  const auto shown = mScreen.windows();
  if (!shown.empty()) mScreen.activate(oneOf(shown));
  return "change the window";
}

std::string RoughUser::openAddress() {
  const std::string address = std::string("id_") + oneOf(kVideos) + ".html";
  const auto before = mScreen.active();
  mScreen.press("Control_L+u");
  if (!support::waitUntil([&] { return mScreen.active() != before; }, std::chrono::seconds(1))) {
    return "ask in vain for the address window";
  }
  mScreen.type(address);
  mScreen.press("Return");
  return "open " + address;
}

std::string RoughUser::openFile() {
  mStage.startAgain({desktop::clockFilm(1)}).wait();
  return "open a file";
}

std::string RoughUser::startAgain() {
  mStage.startAgain().wait();
  return "start again";
}

}  // namespace soak
