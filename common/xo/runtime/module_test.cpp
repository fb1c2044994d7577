#include "common/xo/runtime/module.h"

#include <gtest/gtest.h>

#include <memory>

#include "common/xo/runtime/singleton.h"

using namespace xo::common;

namespace {
struct Talker : Module {
  explicit Talker(const char* text) : m_text(text) { name("talker"); }
  using Module::dump;
  std::string dump(int level) override { return m_text + std::to_string(level); }
  const std::string m_text;
};

class Modules : public testing::Test {
 protected:
  Modules() { Module::mm_ = &m_manager; }
  ~Modules() override { Module::mm_ = nullptr; }
  std::string Dump(const char* name = nullptr, int level = 0) {
    std::ostringstream out;
    return m_manager.dump(out, name, level).str();
  }
  Module_Manager m_manager;
};
}  // namespace

TEST_F(Modules, TableShowsWhoIsAlive) {
  const std::string heading =
      "current active modules:\n\tIndex\tName\t\tState\t\tType\tAddress\t\tSize\n\n";
  EXPECT_EQ(Dump(), heading);
  {
    Module module;
    module.name("console");
    module.type(7);
    std::ostringstream row;
    row << "\t1\tconsole\t\tFINISHED\t\t\t7\t" << &module << "\t48\n";
    EXPECT_EQ(Dump(), heading + row.str());
    module.state(9);
    EXPECT_NE(Dump().find("\t\tUnknown\t\t"), std::string::npos);
  }
  EXPECT_EQ(Dump(), heading);
}

TEST_F(Modules, FirstOfANameTellsAboutItself) {
  const Talker talkers[] = {Talker("a"), Talker("b")};
  EXPECT_EQ(Dump("talker", 3), "a3");
  EXPECT_EQ(Dump("Talker"), "");
}

TEST_F(Modules, OnesMadeBeforeTheManagerStayApart) {
  Module::mm_ = nullptr;
  auto early = std::make_unique<Talker>("early");
  EXPECT_EQ(Dump(), "module manager is not useable.\n\n");
  Module::mm_ = &m_manager;
  EXPECT_EQ(Dump("talker"), "");
  early.reset();
}

TEST(Singleton, IsOneObjectUntilAnotherIsInstalled) {
  struct Counted {
    explicit Counted(int* deleted = nullptr) : m_deleted(deleted) {}
    ~Counted() {
      if (m_deleted) ++*m_deleted;
    }
    int* const m_deleted;
  };
  using Single = Singleton<Counted>;
  Counted* const own = Single::instance();
  EXPECT_EQ(Single::instance(), own);

  int deleted = 0;
  Counted lent(&deleted);
  Single::singleton_.reset(&lent, false);
  EXPECT_EQ(Single::instance(), &lent);
  Single::singleton_.reset(new Counted(&deleted), true);
  EXPECT_EQ(deleted, 0);
  Single::singleton_.reset(nullptr, false);
  EXPECT_EQ(deleted, 1);
  EXPECT_EQ(Single::instance(), own);
}
