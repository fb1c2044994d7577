/*
 * Works a desktop client through its windows, either at random or along scripted errands, with
 * draws from one seeded generator. act() settles mWindow first, since the random actions and the
 * steps of errands aim at it. The errand under way lives in mErrand, mNextStep and mTries: begin()
 * sets them, goOnWithErrand() moves them on by one step per call, and a null mErrand means that
 * none is under way. Actions return a short text of what they did, which act() hands on, mostly
 * with the window's title before it.
 */
#include "bench/soak_driver/rough_user.h"

#include <algorithm>
#include <thread>

#include "tests/desktop/clock_film.h"
#include "tests/desktop/places.h"
#include "tests/support/wait_until.h"

namespace soak {
namespace {

using desktop::Area;
using desktop::Button;
using std::to_string;

// "Right" stands here twice, so oneOf() draws it twice as often as another key.
constexpr const char* kKeys[] = {"space", "Left",   "Right",  "Right", "Up",
                                 "Down",  "Escape", "Return", "Tab",   "BackSpace"};
// The last one has characters that a format string or markup would take for its own.
constexpr const char* kWords[] = {"Journey", "Ann", service::samples::kPassword, "%s <b>'\"&"};
constexpr const char* kVideos[] = {service::samples::kFilm, service::samples::kPaidFilm,
                                   service::samples::kLockedFilm, "sampleSeries9e1", "unknown"};

constexpr char kAddressWindow[] = "打开网址";
constexpr int kActionsPerErrand = 8;
constexpr int kMostTries = 40;
constexpr int kPatience = 8;  // tries until a step before is taken again, an earlier one each time
constexpr int kOneInDistracts = 8;
constexpr int kOneInOpensAnother = 3;                    // A film that was downloaded offers less.
constexpr std::chrono::milliseconds kBeforeAClick{150};  // lets what follows the pointer open
constexpr std::chrono::milliseconds kUntilItIsFilled{700};
constexpr std::chrono::seconds kForAWindow{2};

}  // namespace

RoughUser::RoughUser(desktop::Stage& stage, unsigned seed, const std::string& partOfErrands)
    : mStage(stage), mRandom(seed), mErrands(errands()), mOnlyErrands(!partOfErrands.empty()) {
  // The empty text is found in every name, so without a part all errands stay.
  std::erase_if(mErrands, [&](const Errand& each) {
    return each.name.find(partOfErrands) == each.name.npos;
  });
  // oneOf() would read the first item of an empty list, so an empty choice has to end here.
  if (mErrands.empty()) throw std::runtime_error("there is no errand " + partOfErrands);
}

std::string RoughUser::act() {
  // The shares must add up to 100, or the draw below could run past the last row.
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
  // A file chooser goes before the window that is listed last, and is closed in the same call.
  mWindow = chooser.value_or(shown.back());
  const std::string where = "\"" + mScreen.title(mWindow) + "\": ";
  if (chooser) return where + close();
  // An errand that is under way is never replaced. Without one, the next begins at once if errands
  // are all that is wanted, else in one of eight calls.
  if (!mErrand && (mOnlyErrands || upTo(kActionsPerErrand) == 0)) begin(oneOf(mErrands));
  // In one of eight calls something random comes between two steps. The errand keeps its place and
  // goes on later.
  if (mErrand && (mOnlyErrands || upTo(kOneInDistracts) != 0)) return goOnWithErrand();

  int draw = upTo(100);
  // Takes shares off the draw until it falls below zero. A draw of 58 leaves 3 after click and 1
  // after doubleClick, and drag's 4 make it negative, so it drags.
  const auto* chosen = kActions;
  while ((draw -= chosen->percent) >= 0) ++chosen;
  return where + (this->*chosen->action)();
}

void RoughUser::finish(const std::string& errand) {
  // Looks in the full list, not in mErrands, so this also works when the constructor kept others.
  // It takes the whole name of an errand that exists.
  const auto found = std::ranges::find(errands(), errand, &Errand::name);
  // mErrand becomes null after the last step, but also when goOnWithErrand() gives up, so the loop
  // ends even if a window never comes.
  for (begin(*found); mErrand; std::this_thread::sleep_for(kForAWindow)) goOnWithErrand();
}

void RoughUser::startAtHome() {
  const auto closeAll = [this] {
    const auto shown = mScreen.windows();
    for (const desktop::WindowId window : shown) mScreen.close(window);
    // Tells what was there before this round of closing, so a further round has to find nothing
    // before the wait is over.
    return shown.empty();
  };
  // A question keeps the film's window open.
  std::ignore = support::waitUntil(closeAll, kForAWindow);
  startAgain();
  finish("go home");
}

bool RoughUser::isAtHome() const {
  const auto shown = mScreen.windows();
  return shown.size() == 1 && mScreen.title(shown[0]) == desktop::main_window::kTitle &&
         mScreen.frame(shown[0]) == desktop::main_window::kFrame;
}

void RoughUser::begin(const Errand& errand) {
  mErrand = &errand;
  mNextStep = 0;
  mTries = 0;
  ++mRuns[mErrand->name].begun;
  const std::string& window = mErrand->steps[0].window;
  // A missing window is asked for by opening an address. If a film's window is already there, one
  // errand in three still opens another.
  if (!findWindow(window) || (window == kAnyPlayWindow && upTo(kOneInOpensAnother) == 0)) {
    openAddress();
  }
}

// A step waits for its window by being tried again with the next actions. What should open the
// window may have come too early, or the window may have been closed since.
std::string RoughUser::goOnWithErrand() {
  // Refers to the errand in its list, so it stays good after mErrand is set to null below.
  const Errand& errand = *mErrand;
  const std::string name = errand.name + ", step " + to_string(mNextStep + 1);
  const auto found = findWindow(errand.steps[mNextStep].window);
  if (!found) {
    if (++mTries == kMostTries) {
      mErrand = nullptr;
    } else if (mTries % kPatience == 0) {
      // Goes back by one step after 8 vain tries, by two after 16, up to four after 32, but not
      // before the first. The 40th gives up. mTries isn't reset when a step succeeds, so a later
      // step inherits what earlier ones used up.
      mNextStep -= std::min<size_t>(mNextStep, mTries / kPatience);
    }
    return name + ": the window is missing";
  }
  mWindow = *found;
  takeStep(errand.steps[mNextStep]);
  if (++mNextStep == errand.steps.size()) {
    ++mRuns[errand.name].finished;
    mErrand = nullptr;
  }
  return name;
}

void RoughUser::takeStep(const Step& step) {
  // Steps that follow each other in one window prepare it once, which also keeps what the earlier
  // ones opened there.
  if (mNextStep == 0 || mErrand->steps[mNextStep - 1].window != step.window) prepareWindow(step);
  if (step.way == Step::kClose) return mScreen.close(mWindow);
  // Any point of the step's area will do: x = 100 with a width of 20 gives 100 to 119. An area
  // without width or height gives its corner.
  mScreen.point(mWindow,
                {step.where.x + upTo(step.where.width), step.where.y + upTo(step.where.height)});
  std::this_thread::sleep_for(kBeforeAClick);
  if (step.way == Step::kClick) mScreen.click();
  if (step.text.empty()) return;
  // Selects what the field holds, so that the text replaces it.
  mScreen.press("Control_L+a");
  mScreen.type(step.text);
  mScreen.press("Return");
}

// The places that a step names hold for a window that is filled, in the size in which it opens.
void RoughUser::prepareWindow(const Step& step) {
  mScreen.activate(mWindow);
  const bool isMain = step.window == desktop::main_window::kTitle;
  if (!isMain && step.window != kAnyPlayWindow) {
    return std::this_thread::sleep_for(kUntilItIsFilled);
  }
  const Area wanted = isMain ? desktop::main_window::kFrame : desktop::play_window::kFrame;
  mScreen.place(mWindow, wanted);
  // Goes on after the time even if the window has another size by then.
  std::ignore = support::waitUntil([&] { return mScreen.frame(mWindow) == wanted; }, kForAWindow);
}

std::optional<desktop::WindowId> RoughUser::findWindow(const std::string& title) const {
  // Whatever window is active counts as the opened one, unless it is the main window.
  if (title == kOpenedWindow) {
    const auto active = mScreen.active();
    return active == mScreen.find(desktop::main_window::kTitle) ? std::nullopt : active;
  }
  if (title != kAnyPlayWindow) return mScreen.find(title);
  // Those and the main window bring their own title bar.
  const auto plays = [this](desktop::WindowId window) {
    return !mScreen.isFramed(window) && mScreen.title(window) != desktop::main_window::kTitle;
  };
  const auto windows = mScreen.windows();
  const auto found = std::ranges::find_if(windows, plays);
  return found == windows.end() ? std::nullopt : std::optional(*found);
}

std::string RoughUser::describeErrands() const {
  std::string all;
  for (const auto& [name, runs] : mRuns) {
    all += "  " + name + ": " + to_string(runs.finished) + " of " + to_string(runs.begun) + "\n";
  }
  return all;
}

std::string RoughUser::pointSomewhere() {
  const Area frame = mScreen.frame(mWindow);
  // Two of the four rows lie near an edge. In a height of 600 they are 15 to 34 and 553 to 588.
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
  // The pointer stays where the first click was, so both hit the same point.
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
  // Sizes go from 300x200 to 1699x949, so layouts are tried both smaller and larger than usual.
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
  // Keys go to the active window, so it isn't enough that the address window exists.
  const auto isAsked = [this] {
    const auto window = mScreen.find(kAddressWindow);
    return window && mScreen.active() == window;
  };
  // If it is already being asked, pressing the shortcut again is left out.
  if (!isAsked()) mScreen.press("Control_L+u");
  if (!support::waitUntil(isAsked, kForAWindow)) {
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
