/*
 * Runs the UPnP client against a scripted renderer on loopback sockets and checks the returned
 * codes and what is reported along the way. The event callback and the error callback both write
 * text lines into one journal, so a check compares plain strings. Taking the journal also empties
 * it, which keeps the reports of one step out of the next. Tests that need events or client calls
 * run start() first; sending an action, fetching a description and the server classes are
 * exercised without it.
 */
#include "multiscreen/upnp/upnp.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <atomic>

#include "multiscreen/upnp/event_server.h"
#include "multiscreen/upnp/http_client.h"
#include "multiscreen/upnp/mini_server.h"
#include "multiscreen/upnp/settings.h"
#include "multiscreen/upnp/soap.h"
#include "tests/renderer/journal.h"
#include "tests/renderer/scripted_renderer.h"

namespace upnp {
namespace {

using namespace std::chrono_literals;
using support::HttpReply;
using support::waitUntil;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

constexpr char kService[] = "urn:schemas-upnp-org:service:AVTransport:1";
// Shared by all tests, because the captureless lambda given to SetErrorCallback has no object to
// reach it through.
support::Journal gJournal;

// The alternative held by the event decides the wording; the type serves only to tell a failed
// renewal from the answer to a subscription. A SubscriptionEvent with error -301 reads "lost -301"
// under kAutoRenewalFailed and "subscription -301" under another type. std::get throws if an
// alternative is added and not handled here.
std::string describe(EventType type, const Event& event) {
  if (const auto* state = std::get_if<StateEvent>(&event)) {
    return "event " + state->changedVariables.findFirst("TransportState")->text().value();
  }
  if (const auto* outcome = std::get_if<SubscriptionEvent>(&event)) {
    return (type == EventType::kAutoRenewalFailed ? "lost " : "subscription ") +
           std::to_string(outcome->error);
  }
  return "action " + std::to_string(std::get<ActionEvent>(event).error);
}

int note(EventType type, const Event& event, void*) {
  gJournal.write(describe(type, event));
  return 0;
}

// Returns while the connection still waits in the listener's queue. The kernel completes it
// without an accept, so one thread can play both ends.
Socket connectionTo(const Socket& listener) {
  Socket client = Socket::tcp();
  const sockaddr_in endpoint = Endpoint("127.0.0.1", listener.port());
  // The result is dropped because the wait below is the real check: the listener turns readable
  // only once a connection has arrived.
  std::ignore =
      connect(client.descriptor(), reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint);
  EXPECT_TRUE(listener.waitReadable(30s));
  return client;
}

class Upnp : public testing::Test {
 protected:
  Upnp() {
    // Throws away what an earlier test may have left behind.
    gJournal.take();
    SetErrorCallback([](const char* tag, const char* detail) {
      gJournal.write(std::string(tag) + ": " + detail);
    });
  }
  // This body runs before the members are destroyed, so the renderer and its network still exist
  // while the library finishes. The error callback goes last, so that reports made during the
  // finish still find it.
  ~Upnp() override {
    UpnpFinish();
    SetErrorCallback(nullptr);
  }

  // A failed ASSERT leaves only this function; the calling test goes on.
  void start() {
    ASSERT_EQ(UpnpInit(), kSuccess);
    ASSERT_EQ(UpnpRegisterClient(note, mClient), kSuccess);
  }
  int play(const std::string& url) { return SoapSendAction(url, kService, mPlay, {}).error; }

  // Must stay above mRenderer, whose initializer asks it for the port: members are built in the
  // order of their declaration.
  const support::PrivateNetwork mNetwork;
  support::ScriptedRenderer mRenderer{mNetwork.ssdpPort()};
  const XmlNode mPlay = UpnpMakeAction("Play", kService).value();
  ClientHandle mClient = kNoClient;
};

TEST_F(Upnp, EachWayAnActionFailsHasItsCodeAndReport) {
  const std::string sendFailed = "dlna_error_soap_send: soap send fail ";
  // A fault's own code, such as 701, is handed through. A fault that claims 0 or the library's own
  // kSocketConnect becomes kBadResponse, so a device cannot pass its fault off as success or as a
  // local error. An answer to "Stop" does not count for "Play", and a redirect is not followed.
  const struct {
    HttpReply reply;
    int code;
    std::vector<std::string> reports;
  } cases[] = {
      {support::soapAnswer("Play", ""), kSuccess, {}},
      {support::soapFault(701), 701, {"dlna_error_soap_response: soap send fail 3"}},
      {support::soapFault(0), kBadResponse, {}},
      {support::soapFault(kSocketConnect), kBadResponse, {}},
      {support::soapAnswer("Stop", ""), kBadResponse, {}},
      {{.body = "<s:Envelope"}, kBadResponse, {}},
      {{.headers = {"Location: http://127.0.0.1:1/"}, .status = 307}, kBadResponse, {}},
      {{.body = std::string(100, ' '), .cutAfter = 10}, kBadHttpMessage, {sendFailed + "-119"}},
      {{.body = std::string(10'000'000, ' '), .chunked = true}, kTooLarge, {sendFailed + "-502"}},
  };
  for (const auto& c : cases) {
    mRenderer.script("Play", c.reply);
    EXPECT_EQ(play(mRenderer.controlUrl()), c.code);
    EXPECT_EQ(gJournal.take(), c.reports);
  }

  // The address is refused for its scheme, and the report repeats it.
  EXPECT_EQ(play("file:///etc/passwd"), kInvalidUrl);
  EXPECT_THAT(gJournal.take(),
              ElementsAre("dlna_error_action_url: invalid actionr url file:///etc/passwd"));
  // A line break in the service type would start a new header line in the request. The message is
  // therefore not built, and the report comes from that step and not from sending.
  EXPECT_EQ(SoapSendAction(mRenderer.controlUrl(), "a\r\nb", mPlay, {}).error, kOutOfMemory);
  EXPECT_THAT(gJournal.take(), ElementsAre("dlna_error_http: http_MakeMessage erro"));
}

TEST_F(Upnp, ARefusedConnectionIsRepeatedAndReportedOnce) {
  StoreSettings(DlnaSettings{.connect_retry_count = 3});
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(play("http://" + support::unusedLoopbackAddress() + ":1/"), kSocketConnect);
  // With a retry count of 3, at least 300 ms must pass, which shows that the attempts are spaced
  // out. The journal still holds a single connect error, so the attempts in between stay silent.
  EXPECT_GE(std::chrono::steady_clock::now() - start, 300ms);
  EXPECT_THAT(gJournal.take(), ElementsAre("connect error: " + std::to_string(ECONNREFUSED),
                                           "dlna_error_soap_send: soap send fail -204"));
}

TEST_F(Upnp, ASlowDeviceIsToldFromOneThatTakesNoConnection) {
  UpnpSetNoblockingConnect(1, 1);
  // Nobody accepts: the first connection is made and never answered, and fills the backlog.
  const Socket mute = Socket::listening("127.0.0.1");
  // Calling listen again changes the backlog of a socket that already listens. On Linux a backlog
  // of 0 leaves room for one connection that nobody has accepted.
  ASSERT_EQ(listen(mute.descriptor(), 0), 0);
  const HttpRequest request{.url = "http://127.0.0.1:" + std::to_string(mute.port()),
                            .answerLimit = 1300ms};
  // The kernel makes this connection, so only the answer is missing and nothing is journaled. The
  // second request finds the queue full and fails while connecting, which has its own code and a
  // report with ETIMEDOUT.
  EXPECT_EQ(HttpExchange(request, {}).error, kTimedOut);
  EXPECT_THAT(gJournal.take(), IsEmpty());
  EXPECT_EQ(HttpExchange(request, {}).error, kSocketConnect);
  EXPECT_THAT(gJournal.take(), ElementsAre("connect error: " + std::to_string(ETIMEDOUT)));
}

TEST_F(Upnp, ADescriptionIsFetchedWithinLimitsAndPastAnyProxy) {
  // Nothing is expected to listen on port 1, so a download that obeyed this variable would fail
  // even in the first case.
  setenv("http_proxy", "http://127.0.0.1:1", 1);
  // "/case" redirecting to itself would go on for ever and has to end in an error. The filler
  // headers come to 2000 times 60, or 120,000 bytes, beside a body of 4 bytes, so the limit must
  // cover headers too.
  const struct {
    HttpReply reply;
    int code;
  } cases[] = {
      {{.headers = {"Location: /description.xml"}, .status = 302}, kSuccess},
      {{.headers = {"Location: /case"}, .status = 302}, kInvalidUrl},
      {{.headers = {"Location: file:///etc/passwd"}, .status = 302}, kBadHttpMessage},
      {{.body = "<a>" + std::string(10'000'000, 'x') + "</a>"}, kTooLarge},
      {{.body = "<a/>", .headers = std::vector(2000, "X-Filler: " + std::string(50, 'x'))},
       kTooLarge},
      {{.body = "<a/>", .status = 404}, kInvalidUrl},
      {{.body = "<a>"}, kInvalidDescription},
  };
  for (const auto& c : cases) {
    mRenderer.server().serve("/case", c.reply);
    std::optional<XmlNode> document;
    EXPECT_EQ(UpnpDownloadXmlDoc(mRenderer.server().url("/case"), document), c.code);
  }
  // The loop uses EXPECT and not ASSERT, so a failing case does not skip this and leave the
  // variable to later tests.
  unsetenv("http_proxy");
}

TEST_F(Upnp, FinishingBreaksOffARequestAndLetsGoOfItsCookie) {
  start();
  // With an hour's delay, only UpnpFinish can end the request within the test.
  mRenderer.script("Play", {.delay = 1h});
  const auto cookie = std::make_shared<int>();
  ASSERT_EQ(UpnpSendActionAsync(mClient, mRenderer.controlUrl(), kService, mPlay, note, cookie), 0);
  // Waits until the renderer has the request, so that the finish meets one under way and not one
  // still queued.
  ASSERT_TRUE(waitUntil([&] { return !mRenderer.actions().empty(); }));
  EXPECT_EQ(UpnpFinish(), kSuccess);
  // Read without waiting: the callback has to have run before UpnpFinish returns.
  EXPECT_THAT(gJournal.take(), ElementsAre("action -210"));
  // Only the test's own pointer is left, so the library has dropped its copy.
  EXPECT_EQ(cookie.use_count(), 1);
  EXPECT_EQ(UpnpSearchAsync(mClient, 5, "ssdp:all"), kNotStarted);
}

TEST_F(Upnp, ASubscriptionBringsEventsAndIsRenewedUntilTheDeviceRefuses) {
  start();
  ASSERT_EQ(UpnpSubscribeAsync(mClient, mRenderer.eventUrl(), 5, note, nullptr), kSuccess);
  EXPECT_EQ(gJournal.await("subscription"), "subscription 0");
  EXPECT_EQ(gJournal.await("event"), "event STOPPED");
  // The test has subscribed once, so the second entry comes about without its doing. The change to
  // PLAYING then shows that events still arrive afterwards.
  ASSERT_TRUE(waitUntil([&] { return mRenderer.actions().size() >= 2; }));
  mRenderer.set("TransportState", "PLAYING");
  EXPECT_EQ(gJournal.await("event"), "event PLAYING");

  // From here on the event address answers 412, so the next renewal is refused.
  mRenderer.server().serve("/AVTransport/event", HttpReply{.status = 412});
  EXPECT_EQ(gJournal.await("lost"), "lost -301");
}

TEST_F(Upnp, OnlyAWellFormedEventOfOurSubscriptionIsTaken) {
  const std::string head = "NOTIFY / HTTP/1.1\r\nNT: upnp:event\r\nNTS: upnp:propchange\r\nSID: ";
  // The chunks of 1 and 3 bytes join to the same "<a/>" as in the first case. "<a>" with length 3
  // is complete as HTTP but not as XML, hence 400.
  const struct {
    std::string request, status;
  } cases[] = {
      {head + "ours\r\nContent-Length: 4\r\n\r\n<a/>", "200"},
      {head + "ours\r\nTransfer-Encoding: chunked\r\n\r\n1\r\n<\r\n3\r\na/>\r\n0\r\n\r\n", "200"},
      {head + "theirs\r\nContent-Length: 4\r\n\r\n<a/>", "412"},
      {head + "ours\r\nContent-Length: 3\r\n\r\n<a>", "400"},
      {head + "ours\r\nContent-Length: 99999999999\r\n\r\n", "400"},
      {head + "ours\r\nContent-Length: -1\r\n\r\n", "400"},
      {"GET / HTTP/1.1\r\n\r\n", "501"},
  };
  const Socket listener = Socket::listening("127.0.0.1");
  for (const auto& c : cases) {
    const Socket client = connectionTo(listener);
    ASSERT_TRUE(client.send(c.request));
    const auto event =
        ReceiveEvent(listener.accept(), [](const std::string& id) { return id == "ours"; }, {});
    EXPECT_EQ(event.has_value(), c.status == "200");
    ASSERT_TRUE(client.waitReadable(30s));
    EXPECT_THAT(client.receive().value_or(""), StartsWith("HTTP/1.1 " + c.status));
  }
}

TEST_F(Upnp, TheMiniServerOutlivesConnectionsButGivesUpAfterSixPassesForNothing) {
  // Atomic because the server's handler counts while the test reads.
  std::atomic<int> connections = 0;
  MiniServer server(
      {Socket::listening("127.0.0.1"), Socket::udp(), Socket::udp(), Socket::udp("127.0.0.1")},
      {[](std::string) {}, [&](Socket) { ++connections; }});
  const auto sockets = server.sockets();
  const std::string url = "http://127.0.0.1:" + std::to_string(sockets->http.port());
  // "?" wakes the server through its stop socket without asking for anything. The wait ends when
  // the socket is drained, so every datagram has been read before the test goes on.
  const auto wakeForNothing = [&](int times) {
    while (times--) Socket::udp().sendTo("?", Endpoint("127.0.0.1", sockets->stop.port()));
    EXPECT_TRUE(waitUntil([&] { return !sockets->stop.waitReadable(0ms); }));
  };
  wakeForNothing(5);
  // The handler counts and then drops the socket, so the exchanges get no answer and their results
  // do not matter.
  for (int i = 0; i < 8; ++i) HttpExchange({.url = url}, {});
  EXPECT_EQ(connections, 8);
  // Five more idle passes make ten in all, past the limit of six. The server survives them only
  // because the connections in between started the count anew.
  wakeForNothing(5);
  EXPECT_THAT(gJournal.take(), IsEmpty());

  // The sixth idle pass in a row ends the server, and sockets() turns null. The test's own pointer
  // kept the sockets usable until then.
  wakeForNothing(1);
  EXPECT_NE(gJournal.await("miniserver error: "), "");
  EXPECT_EQ(server.sockets(), nullptr);
}

}  // namespace
}  // namespace upnp
