/*
 * Checks through the public calls alone that the manager keeps to its limit and lends a returned
 * handle again.
 */
#include "media/libnetcache/general/download_task_manager.h"

#include <gtest/gtest.h>

namespace {
TEST(DownloadTaskManager, LendsNoMoreThanItsLimitAndReusesIdleHandles) {
  const MVCacheConfig config;
  DownloadTaskManager manager(config);
  const auto unit = std::make_shared<MVSliceUnit>();
  const auto borrow = [&] { return manager.allocDownloadHandle(unit, DownloadHandle::kSingle); };

  manager.configTaskNumber(2);
  // The 0 leaves the limit at 2, so two loans succeed below and the third gives null.
  manager.configTaskNumber(0);
  DownloadHandle *first = borrow(), *second = borrow();
  ASSERT_TRUE(first && second);
  EXPECT_EQ(borrow(), nullptr);
  EXPECT_EQ(manager.getOwnerTask(second), unit);

  manager.configTaskNumber(1);
  manager.recycleDownloadHandle(first);
  // One handle is still out, which fills the new limit of 1.
  EXPECT_EQ(borrow(), nullptr);
  manager.recycleDownloadHandle(second);
  // A second return of the same handle must not count: the number stays 0, not -1.
  manager.recycleDownloadHandle(second);
  EXPECT_EQ(manager.getTaskNumber(), 0);
  EXPECT_EQ(manager.getOwnerTask(second), nullptr);
  EXPECT_EQ(borrow(), second);
  EXPECT_EQ(manager.setParameter(1234, DL_ENABLE_IPV6_INT, 1), -1);

  manager.recycleDownloadHandle(second);
  manager.release();
  EXPECT_EQ(borrow(), nullptr);
}
}  // namespace
