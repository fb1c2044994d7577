#include "app/kit/desktop.h"

#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QScreen>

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
