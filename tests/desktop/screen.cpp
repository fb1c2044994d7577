#include "tests/desktop/screen.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

#include <algorithm>
#include <cstring>
#include <sstream>
#include <stdexcept>

#include "tests/support/wait_until.h"

namespace desktop {
namespace {

using Clock = std::chrono::steady_clock;

constexpr long kRemove = 0;
constexpr long kFromAPager = 2;  // The window manager obeys those without question.

}  // namespace

Screen::Screen() : mDisplay(XOpenDisplay(nullptr)) {
  if (!mDisplay) throw std::runtime_error("there is no display");
  XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
  XSelectInput(mDisplay, root(), StructureNotifyMask);  // for the answers to pings
  XAutoRepeatOff(mDisplay);  // or a key would repeat when a busy machine delays its release
}

Screen::~Screen() { XCloseDisplay(mDisplay); }

WindowId Screen::root() const { return DefaultRootWindow(mDisplay); }

std::string Screen::property(WindowId window, const char* name) const {
  Atom type = None;
  int format = 0;
  unsigned long count = 0, rest = 0;
  unsigned char* data = nullptr;
  XGetWindowProperty(mDisplay, window, XInternAtom(mDisplay, name, False), 0, 1024, False,
                     AnyPropertyType, &type, &format, &count, &rest, &data);
  if (!data) return {};
  const std::string bytes(data, data + count * (format == 32 ? sizeof(long) : 1));
  XFree(data);
  return bytes;
}

std::vector<WindowId> Screen::windowsIn(const char* rootProperty) const {
  const std::string bytes = property(root(), rootProperty);
  std::vector<WindowId> all(bytes.size() / sizeof(WindowId));
  std::ranges::copy(bytes, reinterpret_cast<char*>(all.data()));
  return all;
}

bool Screen::hasWindowManager() const { return !property(root(), "_NET_WORKAREA").empty(); }

std::vector<WindowId> Screen::windows() const {
  std::vector<WindowId> all = windowsIn("_NET_CLIENT_LIST_STACKING");
  std::erase_if(all, [this](WindowId window) {
    XWindowAttributes attributes{};
    return !XGetWindowAttributes(mDisplay, window, &attributes) ||
           attributes.map_state != IsViewable;
  });
  return all;
}

std::optional<WindowId> Screen::find(const std::string& partOfTitle) const {
  for (const WindowId window : windows()) {
    if (title(window).find(partOfTitle) != std::string::npos) return window;
  }
  return std::nullopt;
}

std::optional<WindowId> Screen::active() const {
  const std::vector<WindowId> named = windowsIn("_NET_ACTIVE_WINDOW");
  return named.empty() || named[0] == None ? std::nullopt : std::optional(named[0]);
}

std::string Screen::title(WindowId window) const { return property(window, "_NET_WM_NAME"); }

bool Screen::isFramed(WindowId window) const {
  return std::ranges::any_of(property(window, "_NET_FRAME_EXTENTS"), [](char c) { return c != 0; });
}

Area Screen::frame(WindowId window) const {
  XWindowAttributes attributes{};
  if (!XGetWindowAttributes(mDisplay, window, &attributes)) return {};
  Area area{0, 0, attributes.width, attributes.height};
  Window child = None;
  XTranslateCoordinates(mDisplay, window, root(), 0, 0, &area.x, &area.y, &child);
  return area;
}

Picture Screen::look(WindowId window, Area area) const {
  const Area origin = frame(window);
  if (origin.width == 0) return {};
  XImage* image = XGetImage(mDisplay, root(), origin.x + area.x, origin.y + area.y, area.width,
                            area.height, AllPlanes, ZPixmap);
  if (!image) return {};
  Picture picture{area.width, {}};
  for (int y = 0; y < area.height; ++y) {
    for (int x = 0; x < area.width; ++x) {
      const unsigned long pixel = XGetPixel(image, x, y);
      picture.pixels.push_back({static_cast<unsigned char>(pixel >> 16),
                                static_cast<unsigned char>(pixel >> 8),
                                static_cast<unsigned char>(pixel)});
    }
  }
  XDestroyImage(image);
  return picture;
}

void Screen::send(WindowId to, WindowId about, const char* type, std::vector<long> values) const {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = about;
  event.xclient.message_type = XInternAtom(mDisplay, type, False);
  event.xclient.format = 32;
  std::ranges::copy(values, event.xclient.data.l);
  XSendEvent(mDisplay, to, False, to == root() ? SubstructureRedirectMask : NoEventMask, &event);
  XSync(mDisplay, False);
}

bool Screen::awaitWindowManager(std::chrono::milliseconds limit) const {
  // It answers this question even for a window that is never shown.
  const WindowId window = XCreateSimpleWindow(mDisplay, root(), 0, 0, 1, 1, 0, 0, 0);
  send(root(), window, "_NET_REQUEST_FRAME_EXTENTS", {});
  const bool answered =
      support::waitUntil([&] { return !property(window, "_NET_FRAME_EXTENTS").empty(); }, limit);
  XDestroyWindow(mDisplay, window);
  return answered;
}

std::optional<std::chrono::milliseconds> Screen::ping(WindowId window,
                                                      std::chrono::milliseconds limit) const {
  const auto question = static_cast<long>(XInternAtom(mDisplay, "_NET_WM_PING", False));
  XSync(mDisplay, True);  // drops late answers
  const auto start = Clock::now();
  send(window, window, "WM_PROTOCOLS", {question, CurrentTime, static_cast<long>(window)});
  bool answered = false;
  std::ignore = support::waitUntil(
      [&] {
        for (XEvent event; XCheckTypedEvent(mDisplay, ClientMessage, &event);) {
          answered |= event.xclient.data.l[0] == question;
        }
        return answered || frame(window).width == 0;
      },
      limit);
  if (!answered) return std::nullopt;
  return duration_cast<std::chrono::milliseconds>(Clock::now() - start);
}

void Screen::activate(WindowId window) const {
  send(root(), window, "_NET_ACTIVE_WINDOW", {kFromAPager});
}

void Screen::close(WindowId window) const {
  send(root(), window, "_NET_CLOSE_WINDOW", {CurrentTime, kFromAPager});
}

void Screen::place(WindowId window, Area onScreen) const {
  // Else the window manager would keep its size.
  for (const char* state : {"FULLSCREEN", "MAXIMIZED_HORZ", "MAXIMIZED_VERT"}) {
    const std::string name = std::string("_NET_WM_STATE_") + state;
    send(root(), window, "_NET_WM_STATE",
         {kRemove, static_cast<long>(XInternAtom(mDisplay, name.c_str(), False)), 0, kFromAPager});
  }
  XMoveResizeWindow(mDisplay, window, onScreen.x, onScreen.y, onScreen.width, onScreen.height);
  XSync(mDisplay, False);
}

void Screen::point(WindowId window, Point at) const {
  const Area origin = frame(window);
  // In two steps, so that the pointer has moved even when it was there before.
  for (const int beside : {1, 0}) {
    XTestFakeMotionEvent(mDisplay, -1, origin.x + at.x + beside, origin.y + at.y, CurrentTime);
  }
  XSync(mDisplay, False);
}

void Screen::hold(Button button, bool isDown) const {
  XTestFakeButtonEvent(mDisplay, static_cast<unsigned>(button), isDown, CurrentTime);
  XSync(mDisplay, False);
}

void Screen::click(Button button) const {
  XTestFakeButtonEvent(mDisplay, static_cast<unsigned>(button), True, CurrentTime);
  hold(button, false);
}

void Screen::pressTogether(const std::vector<KeySym>& symbols) const {
  for (const bool isDown : {true, false}) {
    for (const KeySym symbol : symbols) {
      XTestFakeKeyEvent(mDisplay, XKeysymToKeycode(mDisplay, symbol), isDown, CurrentTime);
    }
  }
  XSync(mDisplay, False);
}

void Screen::press(const std::string& keys) const {
  std::vector<KeySym> symbols;
  std::istringstream names(keys);
  for (std::string name; std::getline(names, name, '+');) {
    symbols.push_back(XStringToKeysym(name.c_str()));
  }
  pressTogether(symbols);
}

void Screen::type(const std::string& text) const {
  for (const KeySym symbol : text) {
    const KeySym unshifted = XkbKeycodeToKeysym(mDisplay, XKeysymToKeycode(mDisplay, symbol), 0, 0);
    pressTogether(unshifted == symbol ? std::vector{symbol}
                                      : std::vector<KeySym>{XK_Shift_L, symbol});
  }
}

}  // namespace desktop
