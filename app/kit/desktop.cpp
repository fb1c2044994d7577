#include "app/kit/desktop.h"

#include <xcb/xcb.h>

#include <QApplication>
#include <QScreen>
#include <QWidget>
#include <QWindow>

#include <cstdlib>
#include <memory>
#include <string>

namespace kit {
namespace {

template <class Reply>
auto owned(Reply* reply) {
  return std::unique_ptr<Reply, void (*)(void*)>(reply, std::free);
}

// Null on other platforms, where asking for X11's interface may crash.
xcb_connection_t* xServer() {
  if (QGuiApplication::platformName() != "xcb") return nullptr;
  return qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->connection();
}

// A compositor owns a selection that is named after its screen.
std::string compositorSelection() {
  char* host = nullptr;
  int display = 0;
  int screen = 0;
  if (xcb_parse_display(nullptr, &host, &display, &screen)) std::free(host);
  return "_NET_WM_CM_S" + std::to_string(screen);
}

}  // namespace

bool windowsCanBeTranslucent() {
  xcb_connection_t* const server = xServer();
  if (!server) return true;
  const std::string name = compositorSelection();
  const auto selection = owned(xcb_intern_atom_reply(
      server, xcb_intern_atom(server, /*only_if_exists=*/0, name.size(), name.data()), nullptr));
  if (!selection) return false;
  const auto reply = owned(xcb_get_selection_owner_reply(
      server, xcb_get_selection_owner(server, selection->atom), nullptr));
  return reply && reply->owner != XCB_NONE;
}

QRect fittedOntoScreen(const QRect& frame) {
  const QScreen* screen = QGuiApplication::screenAt(frame.center());
  return fittedInto(frame,
                    (screen ? screen : QGuiApplication::primaryScreen())->availableGeometry());
}

QRect fittedInto(QRect frame, const QRect& room) {
  frame.setSize(frame.size().boundedTo(room.size()));
  frame.moveLeft(std::clamp(frame.x(), room.x(), room.x() + room.width() - frame.width()));
  frame.moveTop(std::clamp(frame.y(), room.y(), room.y() + room.height() - frame.height()));
  return frame;
}

bool hasWindowOnTop() {
  return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* widget) {
    return widget->isVisible() && !widget->isMinimized() && widget->windowType() == Qt::Window &&
           widget->windowHandle()->flags().testFlag(Qt::WindowStaysOnTopHint);
  });
}

bool isPopoverOf(const QWindow* window, const QWidget* view) {
  return window && window->type() == Qt::Tool &&
         window->transientParent() == view->window()->windowHandle();
}

void growInBlack(const QWindow& window) {
  xcb_connection_t* const server = xServer();
  if (!server) return;
  constexpr uint32_t kBlack = 0;
  xcb_change_window_attributes(server, xcb_window_t(window.winId()), XCB_CW_BACK_PIXEL, &kBlack);
}

}  // namespace kit
