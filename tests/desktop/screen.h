#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "tests/desktop/picture.h"

struct _XDisplay;

namespace desktop {

using WindowId = unsigned long;

enum class Button : unsigned { kLeft = 1, kWheelUp = 4, kWheelDown = 5 };

// The X display of the environment, with the one pointer and keyboard. Points and areas count from
// the named window's corner. A window may go at any time; what is asked of it then has no effect.
class Screen {
 public:
  Screen();
  ~Screen();
  Screen(const Screen&) = delete;
  Screen& operator=(const Screen&) = delete;

  bool hasWindowManager() const;
  WindowId root() const;
  // Those that are shown, the topmost last.
  std::vector<WindowId> windows() const;
  std::optional<WindowId> find(const std::string& partOfTitle) const;
  std::optional<WindowId> active() const;
  std::string title(WindowId window) const;
  // By the window manager, with a title bar.
  bool isFramed(WindowId window) const;
  // On the screen.
  Area frame(WindowId window) const;
  // What a viewer sees there, so also what lies above the window.
  Picture look(WindowId window, Area area) const;

  // Until the window manager has handled what came before. It holds back each click for a moment,
  // and keys would overtake that. False after the limit.
  bool awaitWindowManager(std::chrono::milliseconds limit) const;
  // How long the window's program takes to get to an event that is sent now. Nothing when the
  // window goes, or after the limit.
  std::optional<std::chrono::milliseconds> ping(WindowId window,
                                                std::chrono::milliseconds limit) const;

  void activate(WindowId window) const;
  void close(WindowId window) const;
  void place(WindowId window, Area onScreen) const;

  void point(WindowId window, Point at) const;
  void hold(Button button, bool isDown) const;
  void click(Button button = Button::kLeft) const;
  // X's names of keys that are held together: "space", "Control_L+q".
  void press(const std::string& keys) const;
  // ASCII only.
  void type(const std::string& text) const;

 private:
  std::string property(WindowId window, const char* name) const;
  std::vector<WindowId> windowsIn(const char* rootProperty) const;
  void send(WindowId to, WindowId about, const char* type, std::vector<long> values) const;
  void pressTogether(const std::vector<unsigned long>& symbols) const;

  _XDisplay* const mDisplay;
};

}  // namespace desktop
