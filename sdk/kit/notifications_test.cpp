/*
 * Checks that observers hear only their own name while their context lives, and that queued
 * notifications merge only when they carry no object.
 */
#include "sdk/kit/notifications.h"

#include <gmock/gmock.h>

#include <QCoreApplication>

#include <memory>

using kit::Notifications;

TEST(Notifications, ReachObserversWhileTheirContextLives) {
  std::vector<int> seen;
  const auto note = [&](const QVariant& object) { seen.push_back(object.toInt()); };
  auto context = std::make_unique<QObject>();
  Notifications::observe("volume", context.get(), note);
  Notifications::observe("speed", context.get(), note);

  Notifications::post("volume", 1);
  Notifications::post("other", 2);
  context.reset();
  Notifications::post("volume", 3);

  EXPECT_THAT(seen, testing::ElementsAre(1));
}

TEST(Notifications, WaitInTheQueueOnceUnlessTheyCarryAnObject) {
  QObject context;
  QVariantList seen;
  Notifications::observe("refresh", &context, [&](const QVariant& object) { seen << object; });

  // The first round queues an empty notification and 0. In the second, the empty one is dropped
  // because its like still waits, and 1 is added.
  for (int i = 0; i < 2; ++i) {
    Notifications::postQueued("refresh");
    Notifications::postQueued("refresh", i);
  }
  EXPECT_TRUE(seen.isEmpty());
  QCoreApplication::processEvents();
  EXPECT_EQ(seen, QVariantList({QVariant(), 0, 1}));

  // Once delivered, the name may wait again.
  Notifications::postQueued("refresh");
  QCoreApplication::processEvents();
  EXPECT_EQ(seen.size(), 4);
}
