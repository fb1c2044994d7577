/*
 * Checks that a weak pointer to an interface outside the QObject hierarchy follows the QObject
 * that implements it, and tests false after its destruction.
 */
#include "sdk/kit/weak.h"

#include <gtest/gtest.h>

#include <memory>

TEST(Weak, IsNullOnceTheDelegateIsGone) {
  struct Delegate {
    virtual ~Delegate() = default;
    virtual int answer() = 0;
  };
  struct Owner : QObject, Delegate {
    int answer() override { return 42; }
  };
  auto owner = std::make_unique<Owner>();
  const kit::Weak<Delegate> delegate = owner.get();

  EXPECT_EQ(delegate->answer(), 42);
  owner.reset();
  EXPECT_FALSE(delegate);
}
