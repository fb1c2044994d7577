/*
 * Checks the service clients against a test server that works out the signatures for itself. The
 * fixture points the clients at that server, captures the log and registers the networking
 * plug-in; the callbacks then append a short word to a list. A test typically makes a call, waits
 * in outcome() for that word, and reads what was sent from the server's latest request. The
 * clients are shared instances, while the home folder, the server and the list are new for each
 * test.
 */
#include <gmock/gmock.h>

#include <QProcess>
#include <QTest>

#include "app/ComponentCenter/network/gateway_interface.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/ComponentCenter/network/web_abstract_api.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/text_additions.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace {

using support::HttpReply;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

constexpr char kRouter[] = "/router/rest.json";
constexpr const char* kPlayLogPaths[] = {"/playlog/open/get.json", "/playlog/open/push.json",
                                         "/playlog/open/delete.json"};
// The first word is what the log is searched for. The slash, plus, ampersand, space and equals
// sign would spoil a query or a signature if they were encoded wrongly.
const QString kToken = "PLANTED/a+b&c d=~";

// The type says HTML although the bodies are meant as JSON, so a client that insisted on a JSON
// type would fail here.
HttpReply json(const std::string& body) {
  return {.body = body, .headers = {"Content-Type: text/html"}};
}

// The service's side of the signatures, which shares no code with the client's.
namespace verifier {

using Pairs = std::multimap<QByteArray, QByteArray>;  // equal keys in the order of insertion

// With -r the digest comes first in the output, and its 32 hex digits are all that is kept.
// Closing the write channel tells openssl that the text is complete; without it the endless wait
// would not return.
QByteArray openssl(const QByteArray& text, const QStringList& options = {}) {
  QProcess process;
  process.start("openssl", QStringList{"dgst", "-md5", "-r"} + options);
  process.write(text);
  process.closeWriteChannel();
  process.waitForFinished(-1);
  return process.readAllStandardOutput().left(32);
}

// Removes the pair as well, because a signature is worked out over what remains without it.
// "missing" can't equal a digest of 32 hex digits, so an unsigned request is refused.
QByteArray take(Pairs& pairs, const char* key) {
  const auto node = pairs.extract(key);
  return node ? node.mapped() : "missing";
}

Pairs queryOf(const support::HttpRequest& request) {
  Pairs pairs;
  for (QByteArray item : QByteArray::fromStdString(request.target).split('?').last().split('&')) {
    const qsizetype equals = item.indexOf('=');
    // A plus becomes a space before the percent signs are decoded, so "a%2Bb+c" gives "a+b c". In
    // the other order the encoded plus would be lost too.
    pairs.emplace(item.left(equals),
                  QByteArray::fromPercentEncoding(item.mid(equals + 1).replace('+', ' ')));
  }
  return pairs;
}

// The map yields its pairs sorted by key. With a = "1 x" and b = "/", the text "a1 xb/" is encoded
// to "a1+xb%2F"; then the secret follows as it is, and the whole is digested. Real plus signs are
// %2B by the time the spaces turn into pluses.
QByteArray signatureOf(const Pairs& pairs, const QByteArray& secret) {
  QByteArray text;
  for (const auto& [key, value] : pairs) text += key + value;
  return openssl(text.toPercentEncoding(" ").replace(' ', '+') + secret);
}

// Takes a copy, so that removing the sign leaves the caller's pairs whole. The decoded values are
// joined as "a=1&b=2" and digested with the key as an HMAC.
bool hasRightPaySignature(Pairs business) {
  const QByteArray sign = take(business, "sign");
  QByteArrayList items;
  for (const auto& [key, value] : business) items.append(key + '=' + value);
  return sign == openssl(items.join('&'), {"-hmac", service_keys::kPayInfoSigningKey.builtIn});
}

HttpReply verdict(bool right) { return right ? json(R"({"e":0})") : HttpReply{.status = 403}; }

HttpReply openApi(const support::HttpRequest& request) {
  Pairs business = queryOf(request);
  QVariantMap system = toDictionary(take(business, "opensysparams")).toMap();
  const QByteArray sign = system.take("sign").toByteArray();
  Pairs all;
  for (const QString& key : system.keys()) all.emplace(key.toUtf8(), system[key].toByteArray());
  // A pay call's own sign is still among the business pairs, so the outer signature covers it.
  // Left out are the system's sign and the raw opensysparams, whose contents were added one by one
  // above.
  all.insert(business.begin(), business.end());
  const QByteArray secret = QByteArray::fromBase64(service_keys::kOpenApiClientSecret.builtIn);
  const bool isPay = system["action"] == "mirvo.videos.pay.info.get";
  return verdict(sign == signatureOf(all, secret) && (!isPay || hasRightPaySignature(business)));
}

HttpReply playLog(const support::HttpRequest& request) {
  Pairs pairs = queryOf(request);
  const QByteArray sign = take(pairs, "sign");
  return verdict(sign == signatureOf(pairs, service_keys::kPlayLogSecret.builtIn));
}

}  // namespace verifier

// Global because Qt takes a plain function pointer as its message handler, and a lambda that
// captures can't become one.
QString gLog;

struct Clients : testing::Test {
  Clients() {
    gLog.clear();
    qInstallMessageHandler(
        [](QtMsgType, const auto&, const QString& line) { gLog += line + '\n'; });
    server.serve(kRouter, verifier::openApi);
    for (const char* path : kPlayLogPaths) server.serve(path, verifier::playLog);
    VNManager::sharedInstance()->registerPlugin(std::make_shared<VNAFNetworking2Plugin>(),
                                                "VNAFNetworking2Plugin");
  }
  ~Clients() override { qInstallMessageHandler(nullptr); }

  // "ok", "no error" or the error's code.
  std::string outcome() {
    // The wait runs the event loop, which lets replies arrive. The oldest outcome is taken and
    // later ones stay for the next call.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !outcomes.isEmpty(); }, 30'000));
    return outcomes.isEmpty() ? "silence" : outcomes.takeFirst().toStdString();
  }
  support::HttpRequest latest() const { return server.requests().back(); }
  // "key=value" of the latest request, decoded, for each of the keys that it has.
  std::string fields(std::initializer_list<const char*> keys) const {
    verifier::Pairs pairs = verifier::queryOf(latest());
    QByteArrayList found;
    for (const char* key : keys) {
      // The brackets matter: key + '=' alone would move the pointer instead of joining text.
      if (pairs.contains(key)) found.append(key + ('=' + verifier::take(pairs, key)));
    }
    return found.join('|').toStdString();
  }
  static void configure(const std::string& settings) {
    // A failed ASSERT leaves this function but not the test that called it. Tests rewrite the file
    // between calls, so they rely on the clients taking up the new settings.
    ASSERT_TRUE(WriteWholeFile(FolderPath(ProductFolder::kConfig) / "services.json", settings));
  }

  std::vector<std::function<void()>> callsWithTokens() {
    const QVariantMap record{{"v", "X1"}, {"po", 12}, {"tp", "1"}};
    // The last two calls copy the record, which ends with this function; the others need nothing
    // but the fixture.
    return {
        [&] { api.openapiUserCookieToken(kToken, kToken, kToken, ok, failed); },
        [&] { api.openapiUserAuthorizeVerifycookie("ip", "a (b)", kToken, "", "", ok, failed); },
        [&] { api.openapiVipGenauthcode(kToken, kToken, kToken, "ip", "ua", ok, failed); },
        [&] { api.openapiUserMyinfo(kToken, ok, failed); },
        [&] { api.openapiUserLevelInfo(kToken, ok, failed); },
        [&] { api.openapiAccountMyTickets(kToken, "1", "2", "3", "4", ok, failed); },
        [&] { api.openapiGetPayInfos(kToken, "7", "XMQ==", "1.0", "a b", "ip", ok, failed); },
        [&] { api.openapiUserPlaylogList({}, kToken, {}, "7", "user", "9", ok, failed); },
        [=, this] { api.openapiUsersPlaylogPush("7", "user", kToken, record, ok, failed); },
        [=, this] { api.openapiUsersPlaylogDele("7", "user", kToken, record, ok, failed); },
    };
  }

  // The order of these members counts. The address needs the running server's url, and the clients
  // are fetched once the home folder and the address are in place.
  support::TempHome home;
  support::HttpServer server;
  support::ScopedVariable serverAddress{"MIRVO_SERVICE", server.url("")};
  MirvoOpenApi_V3& api = *MirvoOpenApi_V3::sharedClient();
  MVJsonClient& client = *MVJsonClient::sharedInstance();
  QStringList outcomes;
  std::function<void(const QVariant&)> ok = [this](auto&) { outcomes.append("ok"); };
  // A failure may come with an empty error, which the tests tell apart from one with a code.
  ServiceFailure failed = [this](const ServiceError& error) {
    outcomes.append(error ? QString::number(error->code) : "no error");
  };
};

TEST_F(Clients, SignSoThatTheServiceAgrees) {
  for (const auto& call : callsWithTokens()) {
    call();
    // The server answers with success only when its own digest equals the one sent, so this word
    // vouches for the whole signature.
    EXPECT_EQ(outcome(), "ok") << latest().target;
    // Compares two booleans: a call goes by POST exactly when its target names genauth.
    EXPECT_EQ(latest().method == "POST", latest().target.find("genauth") != std::string::npos);
    EXPECT_FALSE(latest().headers.contains("accept-language"));
    EXPECT_THAT(latest().headers["user-agent"], EndsWith(";NUVCID/NUV"));
  }
}

TEST_F(Clients, AreRefusedWithAWrongSecret) {
  for (const std::string key : {"open_api_client_secret", "pay_info_signing_key"}) {
    // The settings change the client's key while the server keeps to the built-in one, so it
    // answers 403. The file is replaced as a whole, which leaves one wrong key at a time.
    configure(R"({"keys": {")" + key + R"(": "d3Jvbmc="}})");
    api.openapiGetPayInfos("", "", "X1", "1.0", "s", "ip", ok, failed);
    EXPECT_EQ(outcome(), "-1011") << key;
    // The two empty arguments must be left out of the query, not sent without a value.
    EXPECT_THAT(latest().target, Not(testing::AnyOf(HasSubstr("mxid"), HasSubstr("access_token"))));
  }
  configure(R"({"keys": {"play_log_secret": "wrong"}})");
  api.openapiUserPlaylogList({}, {}, {}, "7", "guid", "9", ok, failed);
  EXPECT_EQ(outcome(), "-1011");
}

TEST_F(Clients, LogNoTokenWhateverFails) {
  // These fail in different ways: an error status, a body that is no JSON, JSON of the wrong
  // shape, a reply cut short, and a redirect to another scheme that carries the word in its
  // address.
  const HttpReply faults[] = {{.body = "PLANTED", .status = 500},
                              json("PLANTED"),
                              json("[\"PLANTED\"]"),
                              {.body = "PLANTED", .cutAfter = 1},
                              {.headers = {"Location: ftp://x/?t=PLANTED"}, .status = 302}};
  for (const HttpReply& fault : faults) {
    server.serve(kRouter, fault);
    for (const char* path : kPlayLogPaths) server.serve(path, fault);
    for (const auto& call : callsWithTokens()) {
      call();
      EXPECT_NE(outcome(), "ok");
    }
  }
  client.getChannelPayInfo({{"t", kToken}}, 1, ok, failed);
  EXPECT_NE(outcome(), "ok");
  // Proves that failures were logged and captured. On an empty log the next check would pass
  // without showing anything.
  EXPECT_THAT(gLog.toStdString(), HasSubstr("openapiUserMyinfo failure:"));
  EXPECT_THAT(gLog.toStdString(), Not(HasSubstr("PLANTED")));
}

TEST_F(Clients, SendNothingWithoutARequiredArgumentOrToAnUnsafeAddress) {
  api.openapiUserMyinfo({}, ok, failed);
  api.openapiCMSDataWithParam({}, ok, failed);
  api.openapiUserPlaylogList({}, {}, {}, "7", "user", "9", ok, failed);
  api.openapiUsersPlaylogPush("7", "guid", {}, QVariantMap(), ok, failed);
  client.reportPV({}, {}, 30, ok, failed);
  api.openapiGetPayInfos({}, "", "", "", "", "", ok, failed);
  client.reportWebApiErrorLog({{"api", "a"}}, ok, failed);
  // Nothing has waited yet, so the seven calls left these two outcomes while they ran. Emptying
  // the list keeps them from being taken for the next call's.
  EXPECT_EQ(std::exchange(outcomes, {}), (QStringList{"1000", "no error"}));
  EXPECT_THAT(gLog.toStdString(), HasSubstr("openapiUserMyinfo 接口参数异常"));

  configure(R"({"addresses": {"open_api": "http://example.invalid"}})");
  api.openapiUserMyinfo(kToken, ok, failed);
  EXPECT_EQ(outcome(), "-1000");
  // Covers the calls at the top as well, since the server has kept its requests from the start of
  // the test.
  EXPECT_TRUE(server.requests().empty());
}

TEST_F(Clients, FailWithoutAnErrorForAnAnswerThatIsNoFilledDictionary) {
  // An empty dictionary is refused like a list, null or an empty body.
  for (const char* body : {"{}", "[1]", "null", ""}) {
    server.serve(kRouter, json(body));
    api.openapiPlaylistsShow("1", ok, failed);
    EXPECT_EQ(outcome(), "no error") << body;
  }
}

TEST_F(Clients, TellThePlayLogWhoIsWatching) {
  const QVariantMap record{{"v", "X1"}, {"tp", 1}};
  api.openapiUsersPlaylogPush("7", "user", "a/b", record, ok, failed);
  // No outcome has been awaited yet, so the request must have reached the server by the time this
  // returns.
  http::finishChanges(std::chrono::seconds(30));
  EXPECT_EQ(server.requests().size(), 1u) << "a quit would lose the user's place";
  EXPECT_EQ(outcome(), "ok");
  // The token is encoded twice in the query: "a/b" becomes a%2Fb, whose percent sign then becomes
  // %25. The cookie below has it encoded once.
  EXPECT_THAT(latest().target, testing::ContainsRegex("stoken=a%252Fb&.*&sign=[0-9a-f]{32}$"));
  EXPECT_EQ(latest().headers["cookie"], "P_sck=a%2Fb");
  // Fields that were not sent are skipped, so this also shows that nlid and lang are absent.
  EXPECT_EQ(fields({"nlid", "tp", "v", "lang", "hwclass"}), "tp=1|v=X1|hwclass=1");

  api.openapiUserPlaylogList({}, "a", {}, "7", "guid", "9", ok, failed);
  EXPECT_EQ(outcome(), "ok");
  // With "guid" the id 7 travels as nlid, which the push for a "user" lacked. The empty token
  // leaves out stoken, and the push's cookie must not come along.
  EXPECT_EQ(fields({"stoken", "nlid", "os_ver", "pz"}), "nlid=7|os_ver=os_ver|pz=9");
  EXPECT_EQ(latest().headers["cookie"], "");

  api.openapiUsersPlaylogDele("", "guid", "", record, ok, failed);
  EXPECT_EQ(outcome(), "ok");
  // Without an id, the client supplies an nlid of 24 characters. This call does send its empty
  // stoken, unlike the list above.
  EXPECT_THAT(fields({"stoken", "nlid"}), testing::MatchesRegex("stoken=\\|nlid=.{24}"));

  client.useTicketByLink(QString::fromStdString(server.url("/ticket")), 30, ok, failed);
  outcome();
  // The call was given no token, yet it carries the one from the push. Its outcome is dropped
  // because only the request matters here.
  EXPECT_EQ(latest().headers["cookie"], "P_sck=a%2Fb");
}

TEST_F(Clients, SignARetryAsFullyAsTheFirstTry) {
  server.serve(kRouter, json("{}"));
  V3_Param_Helper list;
  list.insertParams("a", "1");
  const auto request = std::make_shared<VNRequest>();
  request->requestType = "VNAFNetworking2Plugin";
  request->retryErrorCodes = {"-100"};
  request->setParameter(QVariant::fromValue(list), "v3_param");
  request->completedBlock = [&](auto&, auto&, auto& error) { outcomes << error.value().code; };
  VNManager::sharedInstance()->enqueueWithRequest(request);
  EXPECT_EQ(outcome(), "-100");
  // One retry makes two requests. ASSERT stops the test here, as the next line would otherwise
  // index past the end.
  ASSERT_EQ(server.requests().size(), 2u);
  // Signing the already signed list once more would change the sign, so the targets must agree to
  // the last character.
  EXPECT_EQ(server.requests()[0].target, server.requests()[1].target);
}

TEST_F(Clients, ChainDetailAndEpisodesAndPassOnTheSecondFailure) {
  server.serve(kRouter, [](const support::HttpRequest& request) {
    // The method named in the target picks the reply. A detail call gets a show and the episode
    // list gets a 500, so a chain passes its first step and fails in its second.
    const bool fails = request.target.find("playlists.videos") != std::string::npos;
    return fails ? HttpReply{.status = 500} : json(R"({"results":[{"name":"show"}]})");
  });
  const auto named = [&](auto&, const QVariantMap& detail) {
    outcomes << detail["name"].toString();
  };
  WebAbstractAPI::client().videosInfoByShowid("5", named, failed);
  EXPECT_EQ(outcome(), "show");
  EXPECT_EQ(fields({"q", "pl"}),
            "q=show_id:5 state:normal,limited show_videotype:正片 show_videoinvisible:0|pl=40");
  WebAbstractAPI::client().videosInfoByFid("5", "1", "9", named, failed);
  EXPECT_EQ(outcome(), "-1011");
}

TEST_F(Clients, ReportInTheCollectorsForms) {
  server.serve("/pclog", json("{}"));
  server.serve("/mx/mx_pcclient.pv.log",
               {.body = "GIF89a", .headers = {"Content-Type: image/gif"}});
  client.reportPlayInfo({{"key", ""}, {"errcode", 7}}, 30, ok, failed);
  EXPECT_EQ(outcome(), "ok");
  // The empty key was replaced by "playerror", and the absent details and ext keep their places
  // with empty values.
  EXPECT_THAT(latest().target, EndsWith("&logtype=playinfo&maintype=play&subtype=play"
                                        "&key=playerror&errcode=7&details=&ext=&"));

  client.reportWebApiErrorLog({{"apitype", "a b"}, {"rbody", "x&y"}}, ok, failed);
  EXPECT_EQ(outcome(), "ok");
  EXPECT_THAT(latest().target,
              testing::StartsWith("/pclog?apitype=a%20b&subtype=&api=&apikey=&errcode=&apiret="
                                  "&pid=MirvoOfficial&rid="));
  // Three checks in one string: the method, the asn field, which adds nothing because it wasn't
  // sent, and the encoded body.
  EXPECT_EQ(latest().method + fields({"asn"}) + latest().body, "POSTrbody=x%26y");

  client.reportPV("page?a&b", {{"url", "replaced"}, {"own", 1}}, 30, ok, failed);
  // The image is no JSON, so the call fails although the request arrived. Its fields can still be
  // read: the page argument wins over the dictionary's url, and own is passed on.
  EXPECT_EQ(outcome(), "3840");
  EXPECT_EQ(fields({"url", "own", "obit"}), "url=page?a&b|own=1|obit=64");
}

TEST_F(Clients, StampCallsByTheServersClock) {
  constexpr qint64 kServerTime = 784111777;
  const qint64 before = QDateTime::currentSecsSinceEpoch();
  // This date is 784111777 in Unix time. The unreadable date after it must leave the clock as it
  // was set.
  MVJsonClient::serviceTimeStamp({.headers = {{"date", "Sun, 06 Nov 1994 08:49:37 GMT"}}});
  MVJsonClient::serviceTimeStamp({.headers = {{"date", "yesterday"}}});
  const qint64 stamp = V3_Param_Helper(0).params.at(0).value.toLongLong();
  EXPECT_GE(stamp, kServerTime);
  // Allows for the time the test takes: if two seconds pass, the stamp may be two larger.
  EXPECT_LE(stamp, kServerTime + QDateTime::currentSecsSinceEpoch() - before);
}

TEST_F(Clients, ReadTheGatewaysVerdict) {
  KgateSDKInterface gateway;
  gateway.initConfig();
  // Letter case matters neither in "Get" nor in "success", and "put" goes out as POST. The text
  // before the two colons is the code. Even a 202 with SUCCESS counts as a network error.
  const std::tuple<const char*, HttpReply, const char*> cases[] = {
      {"Get", json(R"({"ret":["success::fine"]})"), "GET ok"},
      {"put", json(R"({"ret":["FAIL_BUSY::later"]})"), "POST FAIL_BUSY"},
      {"get", json("<html>"), "GET BAD_RESPONSE"},
      {"get", {.body = R"({"ret":["SUCCESS::"]})", .status = 500}, "GET NETWORK_ERROR"},
      {"get", {.body = R"({"ret":["SUCCESS::"]})", .status = 202}, "GET NETWORK_ERROR"},
  };
  for (const auto& [method, reply, expected] : cases) {
    server.serve("/gw/my.api/1.0/", reply);
    gateway.requestWithApiName(
        "My.Api", {}, method, {{"a", "1"}, {"absent", QString()}}, 0,
        [&](auto&, auto&) { outcomes << "ok"; },
        [&](const ServiceError& error) { outcomes << error->userInfo["code"].toString(); });
    const std::string result = outcome();
    EXPECT_EQ(latest().method + ' ' + result, expected);
    // Joining target and body lets one check serve both methods, as the data ends the address of a
    // GET and the body of a POST. The null value is dropped, which leaves {"a":"1"}.
    EXPECT_THAT(latest().target + latest().body, EndsWith("data=%7B%22a%22%3A%221%22%7D"));
  }
}

TEST_F(Clients, FollowTheOnlineGatewaySwitch) {
  KgateSDKInterface gateway;
  gateway.initConfig();
  // The value's type counts: the number 1 and a missing setting both end at 1, while the text "1"
  // gives 4.
  const std::pair<QVariant, int> steps[] = {{QVariantMap{{"KGateDebugHost", 1}}, 1},
                                            {QVariant(), 1},
                                            {QVariantMap{{"KGateDebugHost", "1"}}, 4}};
  for (const auto& step : steps) {
    // Copies the step, because the shared source keeps this function after the loop has moved on.
    OnlineConfigSource::sharedInstance()->configWithKey = [step](auto&) { return step.first; };
    kit::Notifications::post("MVMACPrismoRefresh");
    EXPECT_EQ(QBSDKKGATEEnvConfig::shareInstance()->environment, step.second);
  }
}

TEST_F(Clients, HandAnAwardOnlyToTheOneWhoClaimedIt) {
  server.serve("/gw/kgate.com.mirvo.aplatform.securyset/1.0/", json(R"({"ret":["SUCCESS::"]})"));
  KgateSDKInterface gateway;
  gateway.initKgate();
  KgateExtRequestCallback bystander;
  KgateExtRequestCallback claimant;
  // Fails the test if the award reaches a callback that was not passed with the claim.
  bystander.installCallbackAction([](auto&) { ADD_FAILURE(); }, {});
  claimant.installCallbackAction(ok, {});
  // Its failure action was installed empty, so this must pass without trying to run one.
  bystander.failed({});
  gateway.KgateSecurySet("code", "name", "event", "source", &claimant);
  EXPECT_EQ(outcome(), "ok");
  // The quotes are escaped because the data holds a JSON text inside another.
  EXPECT_THAT(fields({"data"}), HasSubstr(R"(\"actename\":\"code\")"));
}

}  // namespace
