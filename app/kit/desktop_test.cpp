/*
 * Checks the desktop helpers against a real X server. Most tests open a second connection beside
 * Qt's, to play the window manager or to ask for the server's state. As requests on two
 * connections have no common order, the helper class makes a round trip after a change before Qt's
 * side may rely on it.
 */
#include "app/kit/desktop.h"

#include <gtest/gtest.h>
#include <unistd.h>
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
    // A QRect's bottom right is its last pixel, so going back 299 and 199 makes a 300 by 200 frame
    // end exactly there.
    const QRect lowerRight(room.bottomRight() - QPoint(299, 199), size);
    // In turn: a frame that fits stays put, two that stick out at opposite corners move back, and
    // one larger than the room shrinks to it. The shifts of 140 and 90 are less than half of 300
    // and 200, so the middle stays on the same screen.
    const std::pair<QRect, QRect> cases[] = {
        {{room.center(), size / 2}, {room.center(), size / 2}},
        {lowerRight.translated(140, 90), lowerRight},
        {{room.topLeft() - QPoint(140, 90), size}, {room.topLeft(), size}},
        {room.adjusted(-20, 30, 40, 50), room},
    };
    for (const auto& [saved, expected] : cases) EXPECT_EQ(kit::fittedOntoScreen(saved), expected);
  }
  // Its middle lies on no screen, so the main one is used.
  const QRect gone(50'000, 50'000, 300, 200);
  const QRect main = QGuiApplication::primaryScreen()->availableGeometry();
  EXPECT_TRUE(main.contains(kit::fittedOntoScreen(gone)));
}

namespace {

// The test itself, which reads what windows ask for.
class WindowManager {
 public:
  WindowManager() {
    constexpr uint32_t kMask = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
    // Wishes are sent to the root window with this mask among theirs, so selecting it is enough to
    // receive them.
    xcb_change_window_attributes(server.get(), root, XCB_CW_EVENT_MASK, &kMask);
    atomOf("_NET_WM_DESKTOP");  // Its answer comes after the change.
  }

  xcb_atom_t atomOf(const std::string& name) const {
    const std::unique_ptr<xcb_intern_atom_reply_t, void (*)(void*)> reply(
        xcb_intern_atom_reply(server.get(),
                              xcb_intern_atom(server.get(), 0, name.size(), name.data()), nullptr),
        std::free);
    return reply->atom;
  }

  void setNumber(xcb_window_t window, const char* name, uint32_t value) const {
    xcb_change_property(server.get(), XCB_PROP_MODE_REPLACE, window, atomOf(name),
                        XCB_ATOM_CARDINAL, 32, 1, &value);
    // The reply shows that the server has handled the property change, so the code under test will
    // read the new value.
    atomOf(name);
  }

  // The two numbers of the first wish of that kind.
  std::pair<uint32_t, uint32_t> awaitWish(const char* name) const {
    const xcb_atom_t kind = atomOf(name);
    std::optional<std::pair<uint32_t, uint32_t>> wish;
    EXPECT_TRUE(QTest::qWaitFor([&] {
      while (xcb_generic_event_t* event = xcb_poll_for_event(server.get())) {
        const auto& message = *reinterpret_cast<xcb_client_message_event_t*>(event);
        // The top bit marks events sent by another client, as these wishes are: 161 & 0x7f gives
        // 33, a client message. Later wishes are drained but do not replace the first.
        if ((event->response_type & 0x7f) == XCB_CLIENT_MESSAGE && message.type == kind && !wish)
          wish.emplace(message.data.data32[0], message.data.data32[1]);
        std::free(event);
      }
      return wish.has_value();
    }));
    return wish.value_or(std::pair(0, 0));
  }

  const std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)> server{
      xcb_connect(nullptr, nullptr), xcb_disconnect};
  // Must be declared after the connection, from which it is initialised.
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server.get())).data->root;
};

}  // namespace

TEST(Desktop, AWindowOnAnotherVirtualDesktopComesToThisOne) {
  QWidget window;
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
  const WindowManager manager;
  const auto id = xcb_window_t(window.winId());
  // A window that is viewable is left where it is, so it has to be unmapped first. Going past Qt
  // leaves the widget shown in Qt's eyes.
  xcb_unmap_window(manager.server.get(), id);
  const auto bring = [&](uint32_t from, uint32_t to) {
    manager.setNumber(id, "_NET_WM_DESKTOP", from);
    manager.setNumber(manager.root, "_NET_CURRENT_DESKTOP", to);
    kit::bringToFront(&window);
  };
  constexpr uint32_t kAll = 0xffffffff;
  // If this did send a wish, the check below would read 2 instead of 3, as the first wish counts.
  bring(kAll, 2);  // needs no wish
  bring(0, 3);
  EXPECT_EQ(manager.awaitWish("_NET_WM_DESKTOP").first, 3);
}

TEST(Desktop, AWindowThatIsCalledFromOutsideNamesTheTimeOfThat) {
  QWidget window;
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
  const WindowManager manager;
  const auto timeOfCall = [&] {
    kit::noteCallFromOutside();
    kit::bringToFront(&window);
    return manager.awaitWish("_NET_ACTIVE_WINDOW").second;
  };
  const uint32_t first = timeOfCall();
  // Zero stands for the current time in X11, which would mean that no time was noted.
  EXPECT_GT(first, 0);
  // Server time counts in milliseconds, so the pause makes the second call's time larger.
  QTest::qWait(20);
  EXPECT_GT(timeOfCall(), first);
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
  // The wait is well beyond the one second after which the screen would go blank.
  EXPECT_FALSE(QTest::qWaitFor(isBlank, 2500));
  EXPECT_TRUE(kit::suspendXScreenSaver(false));
  EXPECT_TRUE(QTest::qWaitFor(isBlank, 30'000));
}

// The connection is broken in the child process of a death test, so the other tests keep theirs.
TEST(Desktop, LetsTheScreenSleepThoughTheXServerHasGone) {
  const auto letSleepTwice = [] {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    close(xcb_get_file_descriptor(x11->connection()));
    kit::suspendXScreenSaver(false);  // may only notice it
    // False becomes exit code 0, while a crash would end the child otherwise. _Exit skips the
    // cleanup, which might still use the dead connection.
    std::_Exit(kit::suspendXScreenSaver(false));
  };
  EXPECT_EXIT(letSleepTwice(), testing::ExitedWithCode(0), "");
}
