#include "service/local_service.h"

#include <gtest/gtest.h>

#include <QTest>

#include "app/ComponentCenter/network/open_api.h"
#include "tests/support/temp_folder.h"

namespace {

// Empty when the call fails.
template <typename Action, typename... Arguments>
QVariantMap answerOf(Action action, const Arguments&... arguments) {
  std::optional<QVariantMap> answer;
  (MirvoOpenApi_V3::sharedClient()->*action)(
      arguments..., [&](const QVariantMap& given) { answer = given; },
      [&](const auto&) { answer.emplace(); });
  EXPECT_TRUE(QTest::qWaitFor([&] { return answer.has_value(); }, 60'000));
  return answer.value_or(QVariantMap());
}

TEST(OpenApi, TheLocalServiceAcceptsEachKindOfSignature) {
  using Api = MirvoOpenApi_V3;
  const support::TempHome home;
  service::LocalService service;
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  const service::Account ann = service.viewers().signIn("Ann");
  const QString token = QString::fromStdString(ann.accessToken());

  EXPECT_EQ(answerOf(&Api::openapiUserMyinfo, token)["user"].toMap()["name"], "Ann");
  EXPECT_TRUE(answerOf(&Api::openapiUserLevelInfo, token).contains("result"));
  EXPECT_TRUE(answerOf(&Api::openapiVipGenauthcode, token, "", "", "::1", "Mirvo/1 (a+b; ~*)")
                  .contains("content"));
  EXPECT_EQ(answerOf(&Api::openapiShowsVideos, service::samples::kLongShow, "", "正片", "1",
                     "40")["total"],
            "130");
  EXPECT_TRUE(answerOf(&Api::openapiGetPayInfos, token, "1", service::samples::kPaidFilm, "1.0",
                       "7", "1")["result"]
                  .toMap()
                  .contains("buy_link"));

  const QVariantMap play{{"v", service::samples::kFilm}, {"po", "5000"}, {"tp", "0"}};
  answerOf(&Api::openapiUsersPlaylogPush, "1", "user", QString::fromStdString(ann.stoken()), play);
  ASSERT_EQ(service.viewers().plays(ann.id).size(), 1u);
  EXPECT_EQ(service.viewers().plays(ann.id)[0].milliseconds, 5000);
}

}  // namespace
