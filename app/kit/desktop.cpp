#include "app/kit/desktop.h"

#include <xcb/xcb.h>

#include <QGuiApplication>

#include <cstdlib>
#include <memory>
#include <string>

namespace kit {
namespace {

template <class Reply>
auto owned(Reply* reply) {
  return std::unique_ptr<Reply, void (*)(void*)>(reply, std::free);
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
  // Asking another platform for its X11 interface may crash.
  if (QGuiApplication::platformName() != "xcb") return true;
  auto* server = qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->connection();
  const std::string name = compositorSelection();
  const auto selection = owned(xcb_intern_atom_reply(
      server, xcb_intern_atom(server, /*only_if_exists=*/0, name.size(), name.data()), nullptr));
  if (!selection) return false;
  const auto reply = owned(xcb_get_selection_owner_reply(
      server, xcb_get_selection_owner(server, selection->atom), nullptr));
  return reply && reply->owner != XCB_NONE;
}

}  // namespace kit
