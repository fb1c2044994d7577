/*
 * Registers a class under one name and checks that only this name makes an object of it.
 */
#include "sdk/kit/factory.h"

#include <gtest/gtest.h>

TEST(Factory, MakesKnownClassesOnly) {
  struct Base {
    virtual ~Base() = default;
  };
  struct Sprite : Base {};
  kit::Factory<Base>::add<Sprite>("Sprite");

  EXPECT_TRUE(dynamic_cast<Sprite*>(kit::Factory<Base>::make("Sprite").get()));
  EXPECT_FALSE(kit::Factory<Base>::make("Spirit"));
}
