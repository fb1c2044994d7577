#include "app/kit/desktop.h"

#include <xcb/screensaver.h>
#include <xcb/xcb.h>

#include <QApplication>
#include <QDialog>
#include <QScreen>
#include <QWidget>
#include <QWindow>

#include <cstdlib>
#include <memory>
#include <optional>
#include <string>
#include <utility>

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

xcb_atom_t atomOf(xcb_connection_t* server, const std::string& name) {
  const auto reply = owned(xcb_intern_atom_reply(
      server, xcb_intern_atom(server, /*only_if_exists=*/0, name.size(), name.data()), nullptr));
  return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

// A compositor owns a selection that is named after its screen.
std::string compositorSelection() {
  char* host = nullptr;
  int display = 0;
  int screen = 0;
  if (xcb_parse_display(nullptr, &host, &display, &screen)) std::free(host);
  return "_NET_WM_CM_S" + std::to_string(screen);
}

// Nothing when the window has no such property.
std::optional<uint32_t> numberOf(xcb_connection_t* server, xcb_window_t window, const char* name) {
  const auto reply = owned(xcb_get_property_reply(
      server,
      xcb_get_property(server, /*delete=*/0, window, atomOf(server, name), XCB_ATOM_CARDINAL, 0, 1),
      nullptr));
  if (!reply || xcb_get_property_value_length(reply.get()) < int(sizeof(uint32_t))) return {};
  return *static_cast<uint32_t*>(xcb_get_property_value(reply.get()));
}

xcb_window_t rootOf(xcb_connection_t* server) {
  return xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
}

void askWindowManager(xcb_connection_t* server, xcb_window_t window, const char* wish,
                      uint32_t first, uint32_t second) {
  xcb_client_message_event_t message{};
  message.response_type = XCB_CLIENT_MESSAGE;
  message.format = 32;
  message.window = window;
  message.type = atomOf(server, wish);
  message.data.data32[0] = first;
  message.data.data32[1] = second;
  xcb_send_event(server, /*propagate=*/0, rootOf(server),
                 XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                 reinterpret_cast<const char*>(&message));
}

// Many window managers unmap the windows of the other virtual desktops, and Qt activates none of
// those. One that is minimised is unmapped too, and may belong to all desktops.
void bringToThisDesktop(xcb_window_t window) {
  xcb_connection_t* const server = xServer();
  if (!server) return;
  const auto state = owned(
      xcb_get_window_attributes_reply(server, xcb_get_window_attributes(server, window), nullptr));
  if (!state || state->map_state == XCB_MAP_STATE_VIEWABLE) return;

  constexpr const char* kDesktop = "_NET_WM_DESKTOP";
  constexpr uint32_t kAll = 0xffffffff;
  constexpr uint32_t kByTheViewer = 2;
  const auto current = numberOf(server, rootOf(server), "_NET_CURRENT_DESKTOP");
  if (!current || numberOf(server, window, kDesktop) == kAll) return;
  askWindowManager(server, window, kDesktop, *current, kByTheViewer);
}

// The server tells its time only in events, and Qt takes those of its own connection.
xcb_timestamp_t presentTime() {
  const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> owner(
      xcb_connect(nullptr, nullptr), xcb_disconnect);
  xcb_connection_t* const server = owner.get();
  if (xcb_connection_has_error(server)) return XCB_TIME_CURRENT_TIME;
  const xcb_window_t window = xcb_generate_id(server);
  constexpr uint32_t kMask = XCB_EVENT_MASK_PROPERTY_CHANGE;
  xcb_create_window(server, XCB_COPY_FROM_PARENT, window, rootOf(server), 0, 0, 1, 1, 0,
                    XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &kMask);
  xcb_change_property(server, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                      0, nullptr);
  xcb_flush(server);
  while (const auto event = owned(xcb_wait_for_event(server))) {
    if (event->response_type == XCB_PROPERTY_NOTIFY)
      return reinterpret_cast<const xcb_property_notify_event_t*>(event.get())->time;
  }
  return XCB_TIME_CURRENT_TIME;
}

// Until a window has come to the front for it.
xcb_timestamp_t calledAt = XCB_TIME_CURRENT_TIME;

const QDialog* newestDialogOver(const QWidget& window) {
  const QDialog* newest = nullptr;
  for (const QDialog* dialog : window.findChildren<QDialog*>()) {
    if (dialog->isVisible()) newest = dialog;
  }
  return newest;
}

}  // namespace

bool windowsCanBeTranslucent() {
  xcb_connection_t* const server = xServer();
  if (!server) return true;
  const xcb_atom_t selection = atomOf(server, compositorSelection());
  const auto reply = owned(
      xcb_get_selection_owner_reply(server, xcb_get_selection_owner(server, selection), nullptr));
  return reply && reply->owner != XCB_NONE;
}

bool suspendXScreenSaver(bool suspend) {
  xcb_connection_t* const server = xServer();
  // Null if the server has gone, as at a logout.
  const auto* saver = server ? xcb_get_extension_data(server, &xcb_screensaver_id) : nullptr;
  // Asking for an extension that is missing would end the connection.
  if (!saver || !saver->present) return false;
  return !owned(xcb_request_check(server, xcb_screensaver_suspend_checked(server, suspend)));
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

void openOverParent(QDialog* dialog) {
  const QWidget* blocked = dialog->parentWidget();
  if (blocked) {
    QObject::connect(
        qApp, &QGuiApplication::focusWindowChanged, dialog, [=](const QWindow* window) {
          const bool isBlocked = window && (window == blocked->window()->windowHandle() ||
                                            isPopoverOf(window, blocked));
          // The newest blocks the others, and would fight with them for the keyboard.
          if (isBlocked && dialog == newestDialogOver(*blocked->window())) dialog->activateWindow();
        });
  }
  dialog->open();
}

void noteCallFromOutside() {
  if (xServer()) calledAt = presentTime();
}

void bringToFront(QWidget* window) {
  const auto id = xcb_window_t(window->winId());
  bringToThisDesktop(id);
  window->raise();
  window->activateWindow();
  // Qt has named the time of the last event that it got, which may be long ago.
  constexpr uint32_t kByTheApplication = 1;
  if (const auto time = std::exchange(calledAt, XCB_TIME_CURRENT_TIME))
    askWindowManager(xServer(), id, "_NET_ACTIVE_WINDOW", kByTheApplication, time);
}

void growInBlack(const QWindow& window) {
  xcb_connection_t* const server = xServer();
  if (!server) return;
  constexpr uint32_t kBlack = 0;
  xcb_change_window_attributes(server, xcb_window_t(window.winId()), XCB_CW_BACK_PIXEL, &kBlack);
}

}  // namespace kit
