// The facade with its views, the real engine and stack, and scripted renderers.

#include <gmock/gmock.h>

#include <QDialog>
#include <QTest>
#include <QUrlQuery>

#include <list>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/PlayCenter/cast_engine/cast_engine.h"
#include "app/PlayCenter/cast_player/device_list_view.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "common/osal/whole_file.h"
#include "multiscreen/dlna/control_point_state.h"
#include "sdk/support/reachability.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/renderer/scripted_renderer.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;
using support::runUntil;
using support::ScriptedRenderer;
using Engine = MXCoreMultiScreevIzudirInternal;
using Overlay = MXCoreWirelessPlayerView;

// Keeps the callbacks in the order in which they came, so a test can compare the whole course at
// once. A chosen device is entered by its uuid.
struct Listener : QObject, MXCoreSchemeWirelesslayerDelegate, MultiScreenDeviceListDelegate {
  void schemeWirelessPlayerPreparePlay(Sender) override { events += "prepare"; }
  void schemeWirelessPlayerStartPlay(Sender) override { events += "start"; }
  void schemeWirelessPlayerEndPlay(Sender) override { events += "end"; }
  bool multiScreenDeviceSelected(const std::optional<QVariantMap>& device) override {
    events += device.value()["uuid"].toString();
    return true;
  }
  QStringList events;
};

// Waits for an action that begins with this text, so "Seek" fits a seek to anywhere. Earlier
// actions count as well: a second wait for the same text returns at once.
bool got(const ScriptedRenderer& renderer, const std::string& action) {
  return runUntil([&] {
    return std::ranges::any_of(renderer.actions(), [&](auto& a) { return a.starts_with(action); });
  });
}

// Written on a renderer's threads.
class Steps {
 public:
  void add(const std::string& step) {
    const std::lock_guard lock(mLock);
    mText += step;
  }
  // Returns a copy made under the lock, so the test can compare it while the renderer's threads go
  // on writing.
  std::string text() const {
    const std::lock_guard lock(mLock);
    return mText;
  }

 private:
  mutable std::mutex mLock;
  std::string mText;
};

// The engine outlives a test, and so must its network.
uint16_t ssdpPort() {
  // Made on the first call and shared by the tests after it, so the renderers of every test speak
  // on the port that the engine listens to.
  static const support::PrivateNetwork network;
  return network.ssdpPort();
}

// Replaces the monitor's question about the network with a fixed answer, then has it ask, so that
// the change takes effect without waiting.
void setConnected(bool connected) {
  ReachabilityMonitor::sharedManager()->isConnected = [connected] { return connected; };
  ReachabilityMonitor::sharedManager()->check();
}

// Sets up one listed renderer, a local statistics service and the shared engine. Polling rests
// until a test calls poll(), and the engine's clock runs ahead by `skipped`, so long silences take
// no real time.
class Cast : public testing::Test {
 public:
  Cast() {
    player.wirelessDelegate = &listener;
    engine.now = [this] { return Engine::Clock::now() + skipped; };
    // An hour is longer than a test runs, so no poll gets in the way of what the test has set up.
    engine.positionTimer.setInterval(1h);
    EXPECT_TRUE(isListed(tv));
  }
  // The engine is shared between tests: the cast must be ended, and the clock put back, because
  // the lambda refers to this fixture.
  ~Cast() override {
    engine.deInit();
    engine.now = Engine::Clock::now;
  }

  bool isListed(const ScriptedRenderer& renderer) {
    return runUntil([&] {
      // Announced again on each try, since SSDP runs over UDP and a single message may be lost.
      renderer.announce();
      return engine.getMultiScreenDevByUuid(renderer.udn().c_str()) != nullptr;
    });
  }
  // The default film has a query with an ampersand, so the tag can be added and the escaping has
  // something to do. The length is 100 seconds, against which the tests measure the end.
  void cast(const ScriptedRenderer& renderer, double start = 0, const QString& film = "1?a&b") {
    const QVariantMap device{{"type", "dlna"}, {"uuid", renderer.udn().c_str()}, {"name", "TV"}};
    player.playWithUrl("http://films/" + film, device, {{"videoId", id}}, start, 100, nullptr);
  }
  void poll() { engine.positionTimer.setInterval(50ms); }
  // Until the renderer has been heard to play there.
  void playAt(int seconds) {
    cast(tv);
    ASSERT_TRUE(got(tv, "Play"));
    // The position is set before polling starts, so the first poll reads it. Seconds above 59 are
    // written as they stand: 94 gives 0:00:94.
    tv.set("RelTime", "0:00:" + std::to_string(seconds));
    poll();
    ASSERT_TRUE(
        runUntil([&] { return engine.isEverGetPlayingState && player.currentTime() == seconds; }));
  }
  bool shows(Overlay::Mode mode) {
    return runUntil([&] { return player.view()->curViewMode() == mode; });
  }
  // Of the events about the cast itself, sorted.
  QString statistics() const {
    QStringList names;
    for (const service::HttpRequest& request : service.requests()) {
      const QString name = QUrlQuery(QUrl(request.target.c_str())).queryItemValue("url");
      // News of devices and the details of errors are left out. The rest lose their prefix:
      // tp_req_succ becomes req_succ.
      if (name.startsWith("tp_") && name != "tp_new_dev" && name != "tp_proj_errinfo")
        names += name.mid(3);
    }
    names.sort();
    return names.join(' ');
  }

  // The order of these members matters: the service must run before the variable can name its
  // address, and both must stand before the engine is first asked for.
  service::LocalService service;
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  ScriptedRenderer tv{ssdpPort(), "\n  Tom &amp;\n  Jerry\n"};
  // The comma sets the network to connected before the engine is fetched, which for the first test
  // is also when it is created.
  Engine& engine = (setConnected(true), *Engine::shardeInstance());
  MXCoreWirelessPlayer player;
  Listener listener;
  std::chrono::seconds skipped{0};
  QString id = "v1";
};

// One way for a renderer to behave, with what must follow: the listener's events in order, the
// mode of the overlay and the statistics sent. The lambdas capture nothing, as a plain function
// pointer requires, and reach the fixture through their argument.
const struct Course {
  const char* name;
  void (*act)(Cast&);
  const char* events;
  Overlay::Mode mode;
  const char* statistics;
} kCourses[] = {
    {"RefusesTheAddress",
     [](Cast& t) {
       // The address itself is refused, so "start" doesn't come. The statistics still have
       // req_succ, because startRejected() reports its code through the same call as an
       // acceptance.
       t.tv.script("SetAVTransportURI", support::soapFault(716));
       t.cast(t.tv);
     },
     "prepare", Overlay::kFailed, "req req_succ"},
    {"AnswersNonsense",
     [](Cast& t) {
       // An answer that can't be parsed ends as a refusal does.
       t.tv.script("SetAVTransportURI", {.body = "<<nonsense"});
       t.cast(t.tv);
     },
     "prepare", Overlay::kFailed, "req req_succ"},
    {"StaysStopped",
     [](Cast& t) {
       // The address is accepted, which is enough for "start", but the film never runs, so none of
       // the succ events follow.
       t.tv.script("Play", support::soapFault(701));
       t.poll();
       t.cast(t.tv);
     },
     "prepare start", Overlay::kFailed, "req req_succ"},
    {"StopsHalfWay",
     [](Cast& t) {
       // One second short of what counts as the end: of 100 seconds, a stop at 94 is a failure and
       // a stop at 95 is the end.
       t.playAt(94);
       t.tv.set("TransportState", "STOPPED");
     },
     "prepare start", Overlay::kFailed, "req req_succ succ succ_ex succ_play"},
    {"IsSwitchedOffAndOn",
     [](Cast& t) {
       t.playAt(50);
       // After the film has been heard playing, a renderer without media has lost it. Before that,
       // the same state is waited out, as ARendererMayTakeItsTimeToOpenTheAddress shows.
       t.tv.set("TransportState", "NO_MEDIA_PRESENT");
     },
     "prepare start", Overlay::kFailed, "req req_succ succ succ_ex succ_play"},
    {"StopsAtTheEnd",
     [](Cast& t) {
       // The stop is taken for the end of the film, so the listener gets "end" and the overlay
       // doesn't offer a retry.
       t.playAt(95);
       t.tv.set("TransportState", "STOPPED");
     },
     "prepare start end", Overlay::kCasting, "req req_succ succ succ_ex succ_play"},
    {"StopsAtTheEndOfAFile",
     [](Cast& t) {
       // Set before playAt(), which casts with it.
       t.id = "";
       t.playAt(95);
       t.tv.set("TransportState", "STOPPED");
     },
     "prepare start end", Overlay::kCasting, "req req_succ succ succ_ex succ_play"},
    {"FallsSilent",
     [](Cast& t) {
       t.playAt(50);
       for (auto action : {"GetPositionInfo", "GetTransportInfo"})
         t.tv.script(action, {.cutHeadAfter = 0});
       // Every look at the condition moves the clock on by a second, until the engine gives up and
       // stops polling.
       ASSERT_TRUE(runUntil([&] { return t.skipped += 1s, !t.engine.positionTimer.isActive(); }));
     },
     "prepare start", Overlay::kFailed, "alive_timeout req req_succ succ succ_ex succ_play"},
    {"SaysGoodbyeBeforeTheClick",
     [](Cast& t) {
       // Without its description the renderer can't be listed again between the goodbye and the
       // cast.
       t.tv.server().serve("/description.xml", support::HttpReply{.status = 404});
       ASSERT_TRUE(runUntil([&] {
         t.tv.sayByebye();
         return !t.engine.getMultiScreenDevByUuid(t.tv.udn().c_str());
       }));
       // startProjection() returns before it announces that it is preparing, so neither the
       // listener nor the statistics hear of this cast.
       t.cast(t.tv);
     },
     "", Overlay::kFailed, ""},
};

class ARendererThat : public Cast, public testing::WithParamInterface<Course> {};

// Lets a failure name the course; without it the test library would print the bytes of the struct.
void PrintTo(const Course& course, std::ostream* out) { *out << course.name; }

TEST_P(ARendererThat, EndsTheCastAsItShould) {
  const Course& course = GetParam();
  course.act(*this);
  EXPECT_TRUE(runUntil([&] { return listener.events.join(' ') == course.events; }))
      << listener.events.join(' ').toStdString();
  EXPECT_TRUE(shows(course.mode));
  // The retry button is visible in the failed mode and hidden in the others.
  EXPECT_EQ(player.view()->retryButton->isHidden(), course.mode != Overlay::kFailed);
  // Waited for, because the statistics may reach the service after the overlay has changed.
  EXPECT_TRUE(runUntil([&] { return statistics() == course.statistics; }))
      << statistics().toStdString();
}

INSTANTIATE_TEST_SUITE_P(Cast, ARendererThat, testing::ValuesIn(kCourses));

// The first renderer holds its answer back until the second is casting, and then refuses. The
// refusal belongs to a cast that is over and must not turn the overlay to failed.
TEST_F(Cast, ALateFaultOfTheRendererBeforeChangesNothing) {
  ScriptedRenderer slow(ssdpPort());
  std::atomic<bool> mayAnswer = false;
  slow.server().serve("/AVTransport/control", [&](const auto&) {
    // The wait ends after 30 seconds at the latest, so a failed test doesn't leave this thread
    // hanging.
    for (int waited = 0; !mayAnswer && waited < 3000; ++waited) std::this_thread::sleep_for(10ms);
    return support::soapFault(716);
  });
  ASSERT_TRUE(isListed(slow));
  cast(slow);
  // Another renderer means a fresh turn, so this cast starts although the slow one still owes its
  // answer.
  cast(tv);
  EXPECT_TRUE(runUntil([&] { return listener.events.contains("start"); }));
  mayAnswer = true;
  // The control point reports the fault after it has completed the request.
  EXPECT_TRUE(runUntil([&] {
    return std::ranges::any_of(service.requests(), [](auto& r) {
      return r.target.find("dlna_error_set_avt") != r.target.npos;
    });
  }));
  EXPECT_EQ(player.view()->curViewMode(), Overlay::kCasting);
}

TEST_F(Cast, AnAnswerOfTheRendererBeforeDoesNotMoveTheNextCast) {
  playAt(42);
  // Shared, because the handler belongs to the fixture's renderer and lives on after this
  // function's variables.
  const auto isAsked = std::make_shared<std::atomic<bool>>();
  const auto mayAnswer = std::make_shared<std::atomic<bool>>();
  tv.server().serve("/AVTransport/control", [=](const auto&) {
    *isAsked = true;
    for (int waited = 0; !*mayAnswer && waited < 3000; ++waited) std::this_thread::sleep_for(10ms);
    return support::soapAnswer("GetPositionInfo", "<RelTime>0:00:42</RelTime>");
  });
  // One poll is now under way and unanswered; with the long interval set next, no other follows to
  // blur the result.
  ASSERT_TRUE(runUntil([&] { return isAsked->load(); }));
  engine.positionTimer.setInterval(1h);
  const ScriptedRenderer other(ssdpPort());
  ASSERT_TRUE(isListed(other));
  cast(other);
  ASSERT_TRUE(got(other, "Play"));
  *mayAnswer = true;
  // There is no event to wait for when nothing should happen, so the late answer is given half a
  // second to do harm. The new cast began at 0 and must still be there, not at 42.
  QTest::qWait(500);
  EXPECT_EQ(player.currentTime(), 0);
}

TEST_F(Cast, QuickCastsReachASlowRendererInOrderAndOnlyTheLastOfThoseThatWait) {
  const auto steps = std::make_shared<Steps>();
  tv.server().serve("/AVTransport/control", [steps](const support::HttpRequest& request) {
    const size_t film = request.body.find("http://films/");
    // Only stops and addresses are written down; other requests get a fault and leave no trace in
    // the steps.
    if (film == std::string::npos && request.body.find(":Stop") == std::string::npos)
      return support::soapFault(401);
    const bool isStop = film == std::string::npos;
    steps->add(isStop ? "stop" : request.body.substr(film + 13, 1));
    // The name is written on arrival and the comma once the request is done. If two requests
    // overlapped, two names would stand without a comma between them.
    std::this_thread::sleep_for(200ms);
    steps->add(", ");
    return support::soapAnswer(isStop ? "Stop" : "SetAVTransportURI", "");
  });
  cast(tv, 0, "a");
  cast(tv, 0, "b");
  cast(tv, 0, "c");
  EXPECT_TRUE(shows(Overlay::kCasting));
  cast(tv, 0, "d");
  cast(tv, 0, "e");
  EXPECT_TRUE(shows(Overlay::kCasting));
  // Films b and d are missing because each was replaced before its address had gone out. A stop
  // stands before c and before e, since the renderer might be playing by then.
  EXPECT_EQ(steps->text(), "a, stop, c, stop, e, ");
}

TEST_F(Cast, AStartPositionThatTheRendererDroppedIsSoughtAgain) {
  // The renderer says yes to a seek without moving, so its position stays what the test sets.
  tv.script("Seek", support::soapAnswer("Seek", ""));
  cast(tv, 42);
  ASSERT_TRUE(got(tv, "Play"));
  poll();
  ASSERT_TRUE(got(tv, "Seek"));
  // A second after the start instead of 42: this shows the engine that the seek had no effect, and
  // the same target must be sent once more.
  tv.set("RelTime", "0:00:01");
  EXPECT_TRUE(runUntil([&] {
    return std::ranges::count(tv.actions(), "Seek InstanceID=0 Unit=REL_TIME Target=00:00:42") == 2;
  }));
}

TEST_F(Cast, ARendererThatHangsHoldsUpNoOther) {
  playAt(42);
  tv.server().serve("/AVTransport/control", support::HttpReply{.delay = 30s});
  const size_t before = tv.server().requests().size();
  int ticks = 0;
  QObject::connect(&engine.positionTimer, &QTimer::timeout, &listener, [&] { ++ticks; });
  // More than 30 polls fall due while the first answer is still out. They must not pile up as
  // requests, which the limit of four at the end checks.
  ASSERT_TRUE(runUntil([&] { return ticks > 30; }));
  const ScriptedRenderer other(ssdpPort());
  ASSERT_TRUE(isListed(other));
  cast(other);
  EXPECT_TRUE(got(other, "SetAVTransportURI"));
  EXPECT_LE(tv.server().requests().size(), before + 4);
}

TEST_F(Cast, ARendererThatLeavesForAMomentStaysInUse) {
  playAt(42);
  // A list, because adding to it moves none of the renderers already there.
  std::list<ScriptedRenderer> others;  // at first it is the only one
  // The first round has no other renderer listed and the second has one, so the return must work
  // in both situations.
  for (const int position : {50, 51}) {
    ASSERT_TRUE(runUntil([&] {
      tv.sayByebye();
      return !engine.getMultiScreenDevByUuid(tv.udn().c_str());
    }));
    ASSERT_TRUE(isListed(tv));
    EXPECT_EQ(player.currentPlayDeviceInfo()["uuid"], tv.udn().c_str());
    tv.set("RelTime", "0:00:" + std::to_string(position));
    // A new position can only come from a poll, so this proves that the returned renderer is being
    // asked again.
    EXPECT_TRUE(runUntil([&] { return player.currentTime() == position; }));
    ASSERT_TRUE(isListed(others.emplace_back(ssdpPort())));
  }
}

TEST_F(Cast, AfterTheNetworkHasReturnedARetryGoesOnAtThePosition) {
  playAt(42);
  setConnected(false);
  EXPECT_TRUE(shows(Overlay::kFailed));
  // The stack must have come down fully, or the network would return before its loss had been
  // dealt with.
  ASSERT_TRUE(runUntil([] { return dlna::State().stack == dlna::kStopped; }));
  setConnected(true);
  ASSERT_TRUE(isListed(tv));
  engine.positionTimer.setInterval(1s);  // it is stopped before it gets the film anew
  player.view()->retryButton->click();
  // The retry takes the position that was known before the network went, and seeks there in the
  // newly started film.
  EXPECT_TRUE(got(tv, "Seek InstanceID=0 Unit=REL_TIME Target=00:00:42"));
  EXPECT_TRUE(shows(Overlay::kCasting));

  player.setVolume(0.35f);
  EXPECT_TRUE(got(tv, "SetVolume InstanceID=0 Channel=Master DesiredVolume=35"));
  player.view()->stopButton->click();
  EXPECT_TRUE(got(tv, "Stop"));
  EXPECT_FALSE(player.view());
}

TEST_F(Cast, ARefusalEndsTheCastBeforeAndARetryCastsTheNewFilm) {
  playAt(42);
  ASSERT_TRUE(runUntil([&] {
    tv.sayByebye();
    return !engine.getMultiScreenDevByUuid(tv.udn().c_str());
  }));
  // As the window does for its next film.
  player.playWithUrl("http://films/refused", player.currentPlayDeviceInfo(), {{"videoId", "v2"}}, 0,
                     100, nullptr);
  // The cast to the absent renderer fails, but the film before has been given up all the same, so
  // nothing is polled any more.
  EXPECT_FALSE(engine.positionTimer.isActive());
  player.view()->retryButton->click();
  EXPECT_TRUE(player.view()->findChild<QDialog*>()) << "the viewer is not told why";

  ASSERT_TRUE(isListed(tv));
  // lastProjVid still names v1, since the refused cast never got as far as replacing it, so this
  // address would match. The stopped state of the new cast is what keeps the old film from being
  // taken up.
  engine.checkProjingUrl("http://films/1?vid=v1", tv.udn().c_str());
  EXPECT_FALSE(engine.positionTimer.isActive()) << "it shows the time of the film before";
  EXPECT_EQ(player.currentTime(), 0);
  player.view()->retryButton->click();
  // The address was stored before the refusal, so the retry casts the film that the viewer asked
  // for last.
  EXPECT_TRUE(got(tv, "SetAVTransportURI InstanceID=0 CurrentURI=http://films/refused"));
  EXPECT_TRUE(shows(Overlay::kCasting));
}

TEST_F(Cast, AFileIsOpenToItsRendererWhileThatPlaysIt) {
  EXPECT_EQ(engine.httpServerPort, 0) << "a port is open before the first file";
  const support::TempFolder folder;
  const std::string film = folder / "film.mp4";
  ASSERT_TRUE(WriteWholeFile(film, "film"));
  const QString url = player.getHttpFileUrl(film.c_str());
  // Fetches from the renderer's own network address, so to the file server the request looks like
  // the renderer's.
  const auto fetch = [&] {
    return support::runShell("curl -s --noproxy '*' --interface " + tv.address() + " " +
                             url.toStdString());
  };
  const auto castFile = [&] {
    player.playWithUrl(url, {{"type", "dlna"}, {"uuid", tv.udn().c_str()}}, {}, 0, 100, nullptr);
    return shows(Overlay::kCasting);
  };
  // Having an address isn't enough: the file is handed out only once a cast offers it.
  EXPECT_EQ(fetch(), "");
  ASSERT_TRUE(castFile());
  EXPECT_EQ(fetch(), "film");
  player.stopEx(true);
  // Ending the cast withdraws the offer, though the address itself hasn't changed.
  EXPECT_EQ(fetch(), "");

  ASSERT_TRUE(castFile());
  // A cast of an online film replaces the offer, so the same renderer can no longer fetch the
  // file.
  cast(tv, 0, "online");
  ASSERT_TRUE(shows(Overlay::kCasting));
  EXPECT_EQ(fetch(), "");

  // Counts the stops that one quit() adds. They can be read straight afterwards, since quit()
  // waits for the queued stop before it returns.
  const auto stopsAtQuit = [&] {
    const auto stops = [&] {
      return std::ranges::count_if(tv.actions(), [](auto& a) { return a.starts_with("Stop"); });
    };
    const auto before = stops();
    engine.quit();
    return stops() - before;
  };
  EXPECT_EQ(stopsAtQuit(), 0) << "a film from elsewhere goes on without the program";
  ASSERT_TRUE(castFile());
  EXPECT_EQ(stopsAtQuit(), 1);
  ASSERT_TRUE(castFile());
  // The renderer now names an address that isn't ours, and a stop would end somebody else's film.
  tv.set("URI", "http://phone/film");
  EXPECT_EQ(stopsAtQuit(), 0) << "somebody else casts to it by now";
}

TEST_F(Cast, ARendererThatNeverSaysStoppedIsLeftAloneAfterTheLastVideo) {
  playAt(99);
  // stop() only lets the delegate go, so the engine keeps polling while the renderer goes on
  // saying that it plays at 99 of 100 seconds.
  player.stop();  // as the window does at its end
  // Time runs on in steps of a second until the engine gives up by itself, which must take less
  // than 40 of them.
  ASSERT_TRUE(runUntil([&] { return skipped += 1s, !engine.positionTimer.isActive(); }));
  EXPECT_LT(skipped, 40s);
  EXPECT_EQ(player.currentTime(), player.duration()) << "it would go on there when opened again";
  EXPECT_GT(player.duration(), 0);
  EXPECT_THAT(tv.actions(), testing::Not(testing::Contains(testing::StartsWith("Stop"))));
}

TEST_F(Cast, WhatSomebodyElseCastsToTheRendererEndsOursAndPlaysOn) {
  // Fixes the address that the renderer names when it is asked what it is playing.
  const auto plays = [&](const std::string& url) {
    tv.script("GetMediaInfo",
              support::soapAnswer("GetMediaInfo", "<CurrentURI>" + url + "</CurrentURI>"));
  };
  const auto asked = [&] { return std::ranges::count(tv.actions(), "GetMediaInfo InstanceID=0"); };
  plays("http://mirror/film");  // where our address has led it
  playAt(99);
  tv.script("GetPositionInfo", support::soapFault(501));  // while its buffer is empty
  // Moves the clock on once, so that the failing position requests look like a silence of some
  // seconds.
  skipped = 6s;
  // Asked several times, the renderer names the same foreign address. As it did so from the start
  // of our cast, that must not count as a takeover.
  ASSERT_TRUE(runUntil([&] { return asked() > 3; }));
  EXPECT_EQ(player.view()->curViewMode(), Overlay::kCasting);

  // Now the address changes in the middle of the cast, and that does mean that somebody else has
  // taken over.
  plays("http://phone/film");
  EXPECT_TRUE(shows(Overlay::kFailed));
  player.view()->stopButton->click();
  cast(tv, 0, "later");
  EXPECT_TRUE(got(tv, "SetAVTransportURI InstanceID=0 CurrentURI=http://films/later"));
  // Neither the stop button nor the next cast may send a stop, because what plays there is no
  // longer ours.
  EXPECT_THAT(tv.actions(), testing::Not(testing::Contains(testing::StartsWith("Stop"))));
  // With an "end" the listener would take the film as finished, although it was cut off.
  EXPECT_THAT(listener.events, testing::Not(testing::Contains("end")));
}

TEST_F(Cast, APauseStaysWhileTheRendererStillSaysThatItPlays) {
  playAt(42);
  // The clock stands still from here, so any number of polls can pass without the pause growing
  // old.
  engine.now = [time = engine.now()] { return time; };
  const auto isAsked = std::make_shared<std::atomic<int>>();
  const auto isSent = std::make_shared<std::atomic<bool>>();
  const auto isPaused = std::make_shared<std::atomic<bool>>();
  tv.server().serve("/AVTransport/control", [=](const support::HttpRequest& request) {
    if (request.body.find(":GetTransportInfo") == std::string::npos)
      return support::soapAnswer("Pause", "");
    ++*isAsked;
    // The answer is held until the pause has been given, and so reports "PLAYING" from before it.
    for (int waited = 0; !*isSent && waited < 3000; ++waited) std::this_thread::sleep_for(10ms);
    const std::string state = *isPaused ? "PAUSED_PLAYBACK" : "PLAYING";
    return support::soapAnswer("GetTransportInfo",
                               "<CurrentTransportState>" + state + "</CurrentTransportState>");
  });
  // Pausing just now puts the command between a poll and its answer, which is the case under test.
  ASSERT_TRUE(runUntil([&] { return *isAsked == 1; }));
  player.pause();
  *isSent = true;
  int polls = 0;
  const auto counting = engine.positionTimer.callOnTimeout([&] { ++polls; });
  // More than ten polls go by, still saying "PLAYING", and the pause must outlast them.
  EXPECT_TRUE(runUntil([&] { return !player.isPausing() || polls > 10; }));
  EXPECT_TRUE(player.isPausing());
  QObject::disconnect(counting);

  *isPaused = true;
  // Three seconds later the renderer confirms the pause itself, and the state must not change then
  // either.
  engine.now = [time = engine.now() + 3s] { return time; };
  EXPECT_TRUE(runUntil([&] { return !player.isPausing() || *isAsked > 3; }));
  EXPECT_TRUE(player.isPausing());
}

TEST_F(Cast, ARendererMayTakeItsTimeToOpenTheAddress) {
  // The renderer accepts the address but reports no media however often it is asked.
  tv.script("GetTransportInfo",
            support::soapAnswer("GetTransportInfo",
                                "<CurrentTransportState>NO_MEDIA_PRESENT</CurrentTransportState>"));
  poll();
  cast(tv);
  // After more than 15 such answers the cast must still count as running, because the film hasn't
  // been heard to play yet.
  ASSERT_TRUE(runUntil(
      [&] { return std::ranges::count(tv.actions(), "GetTransportInfo InstanceID=0") > 15; }));
  EXPECT_EQ(player.view()->curViewMode(), Overlay::kCasting);
}

TEST_F(Cast, AFileFromAnAddressThatThisMachineHasLostFailsAndARetryNamesTheNewOne) {
  const support::TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(folder / "film.mp4", "film"));
  const QString url = player.getHttpFileUrl((folder / "film.mp4").c_str());
  // Splitting at the colons leaves the port and the path from part 2 on, so only the host is
  // exchanged. The new host is one reserved for documentation, which this machine doesn't have.
  const QString before = "http://192.0.2.1:" + url.section(':', 2);
  player.playWithUrl(before, {{"type", "dlna"}, {"uuid", tv.udn().c_str()}}, {}, 0, 100, nullptr);
  ASSERT_TRUE(got(tv, "SetAVTransportURI InstanceID=0 CurrentURI=" + before.toStdString()));
  poll();
  // Polling is what brings the lost address to light, so it is switched on only after the renderer
  // has the film.
  EXPECT_TRUE(shows(Overlay::kFailed));
  player.view()->retryButton->click();
  // retryPlay() puts the present server address before the same path, which gives the address that
  // getHttpFileUrl() returned at first.
  EXPECT_TRUE(got(tv, "SetAVTransportURI InstanceID=0 CurrentURI=" + url.toStdString()));
}

TEST_F(Cast, ARendererIsStoppedWhenAnotherTakesOver) {
  const ScriptedRenderer other(ssdpPort(), "Television", "Xiaomi");
  ASSERT_TRUE(isListed(other));
  cast(tv);
  // The renderer must have been given the film, or there would be nothing to stop when the next
  // one takes over.
  ASSERT_TRUE(got(tv, "SetAVTransportURI"));
  cast(other);
  ASSERT_TRUE(got(other, "SetAVTransportURI"));
  EXPECT_TRUE(got(tv, "Stop"));
  // Going back must work the same way, with the second renderer as the one that is left.
  cast(tv);
  EXPECT_TRUE(got(other, "Stop"));
}

TEST_F(Cast, AnOpenPanelTakesLateArrivalsAndMarksThoseThatLeft) {
  MultiScreenDeviceListView panel(&listener);
  std::list<ScriptedRenderer> more;
  // These arrive while the panel is open, which makes seven renderers with the first.
  for (int i = 0; i < 6; ++i) ASSERT_TRUE(isListed(more.emplace_back(ssdpPort())));
  EXPECT_EQ(panel.height(), 429);
  EXPECT_EQ(panel.deviceArr[0].uuid, tv.udn().c_str()) << "the rows moved under the pointer";

  // Looks the row up afresh on each call, since its place and its view may change as renderers
  // come and go.
  const auto row = [&] {
    const auto found =
        std::ranges::find(panel.deviceArr, tv.udn().c_str(), &MVWirelessDevice::uuid);
    return static_cast<MultiScreeItemView*>(
        panel.tableView->rowView(found - panel.deviceArr.begin()));
  };
  row()->itemButton->click();
  tv.server().serve("/description.xml", support::HttpReply{.status = 404});
  // The goodbye is repeated on each try, as a single message may be lost. The row stays in the
  // panel and is marked instead of removed.
  ASSERT_TRUE(runUntil([&] { return tv.sayByebye(), row()->devItem->isOffline; }));
  // The description has line breaks and an escaped ampersand in the name; the button shows it on
  // one line and unescaped.
  EXPECT_EQ(row()->itemButton->text(), "Tom & Jerry（不在范围内）");
  row()->itemButton->click();
  // Two clicks but one entry: the click on the row that is out of reach chooses nothing.
  EXPECT_EQ(listener.events, QStringList{tv.udn().c_str()});
  EXPECT_TRUE(panel.listTitleView->refreshButton->isHidden()) << "it searches";
}

}  // namespace
