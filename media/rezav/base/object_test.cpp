/*
 * Checks that a query through one interface of an object reaches its others, and that a failed
 * Construct leaves no object behind.
 */
#include "media/rezav/base/object.h"

#include <gtest/gtest.h>

namespace {
class ILeft : public virtual IObject {
 public:
  static constexpr InterfaceId kId{{1, 2, 3, 4}};
  int left = 1;
};
class IRight : public virtual IObject {
 public:
  // Differs from the identifier of ILeft only in the last word, so a comparison that stopped early
  // would mix them up.
  static constexpr InterfaceId kId{{1, 2, 3, 5}};
  int right = 2;
};
class Both : public virtual CObject, public ILeft, public IRight {
 public:
  explicit Both(int32_t result) : mResult(result) { ++sLiving; }
  ~Both() override { --sLiving; }
  int32_t Construct() const { return mResult; }
  void* QueryInterface(const InterfaceId& id) override {
    void* answer = Answer<ILeft, IRight>(this, id);
    return answer ? answer : CObject::QueryInterface(id);
  }
  static inline int sLiving = 0;

 private:
  int32_t mResult;
};
}  // namespace

TEST(Object, EveryInterfaceLeadsToTheOthers) {
  const Owned<Both> object = CreateObject<Both>(ME_OK);
  ILeft* left = object.get();
  IRight* right = Query<IRight>(left);
  ASSERT_NE(right, nullptr);
  // The two bases lie at different addresses, so an answer without the cast to IRight could read
  // the 1 of ILeft here.
  EXPECT_EQ(right->right, 2);
  EXPECT_EQ(Query<IObject>(left), Query<IObject>(right));
  EXPECT_EQ(object->QueryInterface({{9, 9, 9, 9}}), nullptr);
  EXPECT_STREQ(left->GetObjectName(), "CObject");
  EXPECT_EQ(left->GetId(), -1);
}

TEST(Object, FailedConstructLeavesNothing) {
  EXPECT_EQ(CreateObject<Both>(ME_FAILED), nullptr);
  // The constructor had raised the count to 1 before Construct failed; 0 means that the destructor
  // ran.
  EXPECT_EQ(Both::sLiving, 0);
  SafeDeleteObject(nullptr);
}
