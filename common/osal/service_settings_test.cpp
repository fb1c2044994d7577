#include "common/osal/service_settings.h"

#include <gmock/gmock.h>

#include <fstream>

#include "common/osal/product_folders.h"
#include "tests/support/temp_folder.h"

namespace {

constexpr Service kOpen{"open"};
constexpr Service kSignedIn{"signed_in", true};

class ServiceSettings : public testing::Test {
 protected:
  static void Store(const std::string& text) {
    std::ofstream(FolderPath(ProductFolder::kConfig) / "services.json") << text;
  }

  const support::TempHome mHome;
  const support::ScopedVariable mNoCommonAddress{"MIRVO_SERVICE", std::nullopt};
};

}  // namespace

TEST_F(ServiceSettings, TheFileComesBeforeTheCommonAddressAndNothingIsMadeUp) {
  Store(R"({"addresses": {"open": "a.example:8443/"}})");
  EXPECT_FALSE(AddressOf(kSignedIn));
  EXPECT_THAT(AddressOf(kSignedIn).error, testing::HasSubstr("\"signed_in\" is not set"));

  const support::ScopedVariable common("MIRVO_SERVICE", "http://127.0.0.1:80");
  EXPECT_EQ(AddressOf(kOpen).base, "https://a.example:8443");
  EXPECT_EQ(AddressOf(kSignedIn).base, "http://127.0.0.1:80");

  Store("[");
  EXPECT_THAT(AddressOf(kOpen).error, testing::HasSubstr("damaged"));
  EXPECT_TRUE(AreServiceSettingsDamaged());
}

TEST_F(ServiceSettings, TokensNeverCrossTheNetworkInTheClear) {
  const struct {
    const char* address;
    bool open, signedIn;
  } cases[] = {
      {"https://a.example", true, true},
      {"http://localhost:1", true, true},
      {"http://127.3.2.1", true, true},
      {"http://[::1]:1", true, true},
      {"http://a.example", true, false},
      {"http://127.0.0.1.example", true, false},
      {"http://localhost:1@a.example", true, false},
      {"http://localhost:1\\.a.example", true, false},
      {"http://127.0.0.1:a.example:80", true, false},
      {"file:///etc", false, false},
      {"https://", false, false},
  };
  for (const auto& c : cases) {
    const support::ScopedVariable common("MIRVO_SERVICE", c.address);
    EXPECT_EQ(bool(AddressOf(kOpen)), c.open) << c.address;
    EXPECT_EQ(bool(AddressOf(kSignedIn)), c.signedIn) << c.address;
  }
}

TEST_F(ServiceSettings, AKeyIsTheBuiltInOneUntilItIsSet) {
  constexpr ServiceKey kKey{"key", "built in"};
  EXPECT_EQ(ValueOf(kKey), "built in");
  Store(R"({"keys": {"key": "own"}})");
  EXPECT_EQ(ValueOf(kKey), "own");
  Store(R"({"keys": ["key"]})");
  EXPECT_EQ(ValueOf(kKey), "built in");
}
