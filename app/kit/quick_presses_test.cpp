/*
 * Checks that a new object takes over the latest press of another.
 */
#include "app/kit/quick_presses.h"

#include <gtest/gtest.h>

#include <QMouseEvent>

#include <memory>

TEST(QuickPresses, AWindowThatAPressHasMadeTellsTheNextFromALaterOne) {
  const auto pressAt = [](quint64 milliseconds) {
    auto press = std::make_unique<QMouseEvent>(QEvent::MouseButtonPress, QPointF(), QPointF(50, 50),
                                               Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    press->setTimestamp(milliseconds);
    return press;
  };
  kit::QuickPresses ofPoster;
  ofPoster.begin(*pressAt(5000));
  // Made after the press at 5000, so it starts from there.
  kit::QuickPresses ofFilm;
  EXPECT_TRUE(ofFilm.goOnWith(*pressAt(5900)));
  // Measured from 5900, not 5000: 1100 ms is too long.
  EXPECT_FALSE(ofFilm.goOnWith(*pressAt(7000)));
}
