#include "app/kit/desktop.h"

#include <gtest/gtest.h>
#include <xcb/screensaver.h>
#include <xcb/xcb.h>

#include <QGuiApplication>
#include <QScreen>
#include <QTest>
#include <QWidget>

#include <cstdlib>
#include <memory>
#include <optional>
#include <string>

TEST(Desktop, FitsAFrameOntoTheScreenThatHasItsMiddle) {
  for (const QScreen* screen : QGuiApplication::screens()) {
    const QRect room = screen->availableGeometry();
    const QSize size(300, 200);
    const QRect lowerRight(room.bottomRight() - QPoint(299, 199), size);
    const std::pair<QRect, QRect> cases[] = {
        {{room.center(), size / 2}, {room.center(), size / 2}},
        {lowerRight.translated(140, 90), lowerRight},
        {{room.topLeft() - QPoint(140, 90), size}, {room.topLeft(), size}},
        {room.adjusted(-20, 30, 40, 50), room},
    };
    for (const auto& [saved, expected] : cases) EXPECT_EQ(kit::fittedOntoScreen(saved), expected);
  }
  const QRect gone(50'000, 50'000, 300, 200);
  const QRect main = QGuiApplication::primaryScreen()->availableGeometry();
  EXPECT_TRUE(main.contains(kit::fittedOntoScreen(gone)));
}

// The window manager is this test: it has unmapped the window, and waits for the wish.
TEST(Desktop, AWindowOnAnotherVirtualDesktopComesToThisOne) {
  QWidget window;
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
  const std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)> server(
      xcb_connect(nullptr, nullptr), xcb_disconnect);
  const auto atomOf = [&](const std::string& name) {
    const std::unique_ptr<xcb_intern_atom_reply_t, void (*)(void*)> reply(
        xcb_intern_atom_reply(server.get(),
                              xcb_intern_atom(server.get(), 0, name.size(), name.data()), nullptr),
        std::free);
    return reply->atom;
  };
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server.get())).data->root;
  constexpr uint32_t kMask = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  xcb_unmap_window(server.get(), xcb_window_t(window.winId()));
  xcb_change_window_attributes(server.get(), root, XCB_CW_EVENT_MASK, &kMask);
  const xcb_atom_t wish = atomOf("_NET_WM_DESKTOP");
  const auto bring = [&](uint32_t from, uint32_t to) {
    xcb_change_property(server.get(), XCB_PROP_MODE_REPLACE, xcb_window_t(window.winId()), wish,
                        XCB_ATOM_CARDINAL, 32, 1, &from);
    xcb_change_property(server.get(), XCB_PROP_MODE_REPLACE, root, atomOf("_NET_CURRENT_DESKTOP"),
                        XCB_ATOM_CARDINAL, 32, 1, &to);
    atomOf("_NET_WM_DESKTOP");  // Its answer comes after the changes.
    kit::bringToFront(&window);
  };

  constexpr uint32_t kAll = 0xffffffff;
  bring(kAll, 2);  // needs no wish
  bring(0, 3);
  std::optional<uint32_t> wished;
  EXPECT_TRUE(QTest::qWaitFor([&] {
    while (xcb_generic_event_t* event = xcb_poll_for_event(server.get())) {
      const auto& message = *reinterpret_cast<xcb_client_message_event_t*>(event);
      if ((event->response_type & 0x7f) == XCB_CLIENT_MESSAGE && message.type == wish && !wished)
        wished = message.data.data32[0];
      std::free(event);
    }
    return wished.has_value();
  }));
  EXPECT_EQ(wished, 3);
}

TEST(Desktop, TheScreenStaysOnWhileXsSaverIsSuspended) {
  const std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)> server(
      xcb_connect(nullptr, nullptr), xcb_disconnect);
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server.get())).data->root;
  const auto isBlank = [&] {
    const std::unique_ptr<xcb_screensaver_query_info_reply_t, void (*)(void*)> reply(
        xcb_screensaver_query_info_reply(server.get(),
                                         xcb_screensaver_query_info(server.get(), root), nullptr),
        std::free);
    return reply->state == XCB_SCREENSAVER_STATE_ON;
  };
  ASSERT_TRUE(kit::suspendXScreenSaver(true));
  constexpr int kSeconds = 1;
  xcb_set_screen_saver(server.get(), kSeconds, 0, XCB_BLANKING_PREFERRED, XCB_EXPOSURES_ALLOWED);
  EXPECT_FALSE(QTest::qWaitFor(isBlank, 2500));
  EXPECT_TRUE(kit::suspendXScreenSaver(false));
  EXPECT_TRUE(QTest::qWaitFor(isBlank, 30'000));
}
