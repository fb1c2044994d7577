#include "app/PlayCenter/barrage_service/barrage_service.h"

#include <gtest/gtest.h>

#include <QJsonDocument>
#include <QTest>

#include "app/PlayCenter/barrage_models/sdk_configs.h"
#include "common/osal/service_settings.h"
#include "sdk/kit/serial_queue.h"
#include "service/interface.h"
#include "service/local_service.h"
#include "tests/support/temp_folder.h"

namespace {

constexpr char kList[] = "mopen.mirvo.danmu.list";
constexpr char kFlood[] = R"({"ret": ["FAIL_LOCAL_ERROR_ZORA_ZIZ_RERI::系统繁忙，请稍后重试"]})";

service::Script answering(const QString& result) {
  const QVariantMap body{{"ret", QStringList{"SUCCESS::"}},
                         {"data", QVariantMap{{"result", result}}}};
  return {.body = QJsonDocument::fromVariant(body).toJson().toStdString()};
}

class BarrageService : public testing::Test {
 protected:
  struct Answer {
    QList<MVUserBarrageGroupData> groups;
    BarrageError error;
  };

  BarrageService() {
    MVBarrageSDK::setAppConfigs({"10002", ValueOf(service_keys::kBarrageAppSecret).c_str(), "UA"});
  }

  static MVUserBarrageListRequest requestFor(int minute) {
    MVUserBarrageListRequest request;
    request.videoId = "v";
    request.minuteAt = minute;
    request.minuteCount = 2;
    return request;
  }

  Answer list(int minute) {
    std::optional<Answer> answer;
    client.requestDMListInfo(requestFor(minute), [&](const auto& groups, const auto& error) {
      answer = {groups, error};
    });
    EXPECT_TRUE(QTest::qWaitFor([&] { return answer.has_value(); }, 60'000));
    return answer.value_or(Answer());
  }

  service::LocalService service;
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  MVBarrageService client;
};

TEST_F(BarrageService, EachBadAnswerHasItsError) {
  const struct {
    service::Script script;
    std::optional<int> code;
    const char* text = "";
  } cases[] = {{{.status = 419}, 419, "请检查网络后重试。"},
               {{.body = kFlood}, 420, "请检查网络后重试。"},
               {{.body = R"({"ret": ["FAIL::"]})"}, 0, "请检查网络后重试。"},
               {{.body = R"({"ret": ["SUCCESS::"]})"}, -400, "数据异常，请稍后重试！"},
               {answering("oops"), QJsonParseError::IllegalValue, "illegal value"},
               {answering("[1]"), -400, "数据异常，请稍后重试！"},
               {answering(R"({"message": "why"})"), -300, "why"},
               {answering(R"({"code": null})"), 0, "系统错误！"},
               {answering(R"({"code": "1"})"), std::nullopt}};
  int minute = 0;
  for (const auto& c : cases) {
    SCOPED_TRACE(++minute);
    service.script(kList, c.script);
    const BarrageError error = list(minute).error;
    EXPECT_EQ(error ? std::optional(error->code) : std::nullopt, c.code);
    EXPECT_EQ(error ? error->text.toStdString() : "", c.text);
  }
}

TEST_F(BarrageService, ARateLimitedMinuteIsNotAskedForAgain) {
  service.script(kList, {.status = 419});
  list(0);
  service.script(kList, answering(R"({"code": 1})"));
  client.requestDMListInfo(requestFor(0), [](const auto&, const auto&) { ADD_FAILURE(); });
  EXPECT_FALSE(list(1).error);
  EXPECT_EQ(service.requests(kList).size(), 2u);
  client.cancelRequest(requestFor(0));
  EXPECT_FALSE(list(0).error);
}

TEST_F(BarrageService, KeepsOnlyTheCommentsOfTheMinutesAskedFor) {
  service.script(kList, answering(R"({"code": 1, "data": {"result": [7,
      {"content": "a", "playat": 299000}, {"content": "b", "playat": 300000},
      {"content": "c", "playat": 419999}, {"content": "d", "playat": 420000}]}})"));
  const auto groups = list(5).groups;
  ASSERT_EQ(groups.size(), 2);
  EXPECT_EQ(groups[0].size() + groups[1].size(), 2 * MVUserBarrageInfo::size());
  EXPECT_EQ(groups[0].barragesOnSecond(0, BarrageType::User).value(0).contents, "b");
  EXPECT_EQ(groups[1].barragesOnSecond(59, BarrageType::User).value(0).contents, "c");
}

// What the request told beyond what all of them tell.
QVariantMap askedOf(const service::HttpRequest& request) {
  const QByteArray data = service::parseQuery(request.body, true)["data"].c_str();
  const QByteArray msg = QJsonDocument::fromJson(data)["msg"].toString().toUtf8();
  QVariantMap asked = QJsonDocument::fromJson(QByteArray::fromBase64(msg)).toVariant().toMap();
  for (const char* common : {"sver", "cver", "ctype", "ctime", "guid", "vid"})
    EXPECT_TRUE(asked.remove(common)) << common;
  return asked;
}

template <class Request>
Request onVideo(Request request) {
  request.videoId = "v";
  return request;
}

TEST_F(BarrageService, EveryOtherActionAsksForItsOwnAndReadsIt) {
  QString heard;
  const auto done = [&](const BarrageError& error) { heard = error ? error->text : "done"; };
  auto live = onVideo(MVLiveBarrageSendRequest());
  live.contents = "hi";
  live.activityId = "a";
  live.liveChannelId = 5;
  auto record = onVideo(MVSystemBarrageRecordRequest(MVSystemBarrageRecordRequest::kClicked));
  record.systemBarrageId = "s";
  auto event = onVideo(MVBarrageStarEventsRequest());
  event.activityId = "a";
  auto starList = onVideo(MVStarBarrageListRequest());
  starList.eventsInfo.eventsId = 8;
  starList.eventsInfo.starInfo = {{"7", "Star", {}}};
  auto like = onVideo(MVBarrageStarLikeRequest());
  like.dmID = "d";
  auto roles = onVideo(MVBarrageFetchUserRolesRequest());
  roles.taskId = "3";

  const struct {
    const char* api;
    std::function<void()> ask;
    QVariantMap asked;
    const char* answer;
    const char* heard;
  } cases[] = {
      {"mopen.mirvo.danmu.sendinstantdm",
       [&] { client.sendLiveDMInfo(live, done); },
       {{"playat", 0},
        {"content", "hi"},
        {"phoneVerify", true},
        {"type", 1},
        {"rid", 5},
        {"activityid", "a"}},
       R"({"code": -102})",
       "请登录后重试"},
      {"mopen.mirvo.danmu.sysdmlist",
       [&] {
         client.requestSystemBarrages(
             onVideo(MVSystemBarrageListRequest()),
             [&](const auto& barrages, auto&) { heard = barrages.value(0).nickname; });
       },
       {},
       R"({"code": 1, "data": {"results": [{"content": "c"}]}})",
       "Mirvo弹幕"},
      {"mopen.mirvo.danmu.sysdmclick",
       [&] { client.recordSystemBarrageAction(record, done); },
       {{"sysdmid", "s"}},
       R"({"code": -1})",
       "上报记录失败"},
      {"mopen.mirvo.danmu.getactivityinfo",
       [&] {
         client.requestStarEventsInfo(
             event, [&](const auto& info, auto&) { heard = info.value().starInfo[0].name; });
       },
       {{"activityid", "a"}},
       R"({"code": 1, "data": {"id": 8, "members": [1, {"name": "Star"}]}})",
       "Star"},
      {"mopen.mirvo.danmu.getstarwordslist",
       [&] {
         client.requestStarBarrages(starList, [&](const auto& barrages, auto&) {
           kit::postToMain([&heard, name = barrages.value(0).nickname] { heard = name; });
         });
       },
       {{"activityid", 8}},
       R"({"code": 1, "data": {"result": [{"content": "c", "uid": 7}]}})",
       "Star"},
      {"kgate.mirvo.danmu.starlike",
       [&] { client.sendStarLike(like, done); },
       {{"id", "d"}, {"real", false}},
       R"({"code": 1})",
       "done"},
      {"mopen.mirvo.danmu.v2.cosplay",
       [&] {
         client.requestCosplayInfo(
             onVideo(MVBarrageCosplayRequest()),
             [&](const auto& info, auto&) { heard = info.value().cosplayRoleById(4)->name; });
       },
       {{"bid", "cosplay"}},
       R"({"code": 1, "data": {"results": {"items": [{"id": 4, "name": "Role"}]}}})",
       "Role"},
      {"mopen.mirvo.danmu.fetchuserroles",
       [&] {
         client.requestUserRoles(roles, [&](const auto& response, auto&) {
           heard = QString::number(response.fetchInterval + response.taskRolesDict[3].roles.size());
         });
       },
       {{"bid", "cosplay"}, {"taskid", "3"}},
       R"({"code": 1, "data": {"results": {"fetchInterval": 1500, "taskRoles":
           [{"taskid": 3, "roles": [1]}, {"taskid": "3", "roles": [1, 2]}, {"taskid": 3}]}}})",
       "3.5"},
      {"mopen.mirvo.danmu.getdanmufile",
       [&] {
         client.requestOfflineDMFileConfigs(
             onVideo(MVBarrageGetDanmuFileRequest()),
             [&](const auto& file, auto&) { heard = file.value().fileUrl; });
       },
       {},
       R"({"code": 1, "data": {"file": "f", "fileSize": "12"}})",
       "f"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.api);
    heard.clear();
    service.script(c.api, answering(c.answer));
    c.ask();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !heard.isNull(); }, 60'000));
    EXPECT_EQ(heard.toStdString(), c.heard);
    ASSERT_EQ(service.requests(c.api).size(), 1u);
    EXPECT_EQ(askedOf(service.requests(c.api)[0]), c.asked);
  }
}

TEST(BarrageProfileResponse, TakesOnlySettingsWithinTheirLimits) {
  MVBarrageProfileResponse response;
  response.mergeFromJSON(MVBarrageUtil::parseJSONData(
      R"({"properties": {"speed": 2.5, "alpha": 0, "displayArea": 0.8, "hidden": 5}})"));
  EXPECT_EQ(response.defaultWatchingSettings, (QVariantMap{{"isBarrageSwitchOn", true},
                                                           {"MVBarrageWatchingType", 1},
                                                           {"viewingAlpha", 0},
                                                           {"displayArea", 0.8},
                                                           {"isFilteringTopBarrage", true},
                                                           {"isFilteringBottomBarrage", false},
                                                           {"isFilteringColorBarrage", true}}));
}

}  // namespace
