/*
 * Sends a release at time 1000 and then one press, with fresh state for each case.
 */
#include "app/kit/key_repeats.h"

#include <gtest/gtest.h>

namespace {

TEST(KeyRepeats, AHeldKeyIsToldFromOneThatIsPressedAgain) {
  constexpr quint32 kReturn = 36;
  constexpr quint32 kSpace = 65;
  // The rows are a repeat that Qt missed, one it has marked already, a press one millisecond
  // later, and another key at the same time.
  const struct {
    quint32 key;
    quint64 time;
    bool isMarked;
    bool isMissed;
  } presses[] = {{kReturn, 1000, false, true},
                 {kReturn, 1000, true, false},
                 {kReturn, 1001, false, false},
                 {kSpace, 1000, false, false}};
  for (const auto& each : presses) {
    kit::KeyRepeats repeats;
    QKeyEvent release(QEvent::KeyRelease, Qt::Key_Return, {}, kReturn, 0, 0);
    release.setTimestamp(1000);
    EXPECT_EQ(repeats.missed(release), nullptr);
    QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, {}, each.key, 0, 0, "\r", each.isMarked);
    press.setTimestamp(each.time);
    const auto repeat = repeats.missed(press);
    ASSERT_EQ(repeat != nullptr, each.isMissed);
    // The replacement must still type the same text.
    EXPECT_TRUE(!repeat || (repeat->isAutoRepeat() && repeat->text() == "\r"));
  }
}

}  // namespace
