// Bullet comments in the play window, against the local service. The test tells the film's time.

#include <gmock/gmock.h>

#include <QApplication>
#include <QDialog>
#include <QJsonDocument>
#include <QLabel>
#include <QLineEdit>
#include <QTest>

#include "app/ComponentCenter/settings/data_manager.h"
#include "app/PlayCenter/barrage_engine/sprite_view.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/play_window/root_view.h"
#include "app/UserCenter/session/gateway_login.h"
#include "app/UserCenter/session/user_manager.h"
#include "common/osal/service_settings.h"
#include "service/interface.h"
#include "service/local_service.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"

namespace {

constexpr char kProfile[] = "mopen.mirvo.danmu.profile";
constexpr char kList[] = "mopen.mirvo.danmu.list";
constexpr char kSend[] = "mopen.mirvo.danmu.send";

std::string jsonOf(const QVariant& value) {
  return QJsonDocument::fromVariant(value).toJson().toStdString();
}

// Text that is no JSON object gives an empty map, so a later comparison fails instead of crashing.
QVariantMap mapOf(const QByteArray& json) {
  return QJsonDocument::fromJson(json).toVariant().toMap();
}

// The result is itself JSON text inside the outer JSON, so it is encoded twice. A code other than
// 1 makes it a refusal, such as the -104 below.
service::Script answering(const QVariantMap& data, int code = 1) {
  const QString result = jsonOf(QVariantMap{{"code", code}, {"data", data}}).c_str();
  return {.body = jsonOf(QVariantMap{{"ret", QStringList{"SUCCESS::"}},
                                     {"data", QVariantMap{{"result", result}}}})};
}

// The time goes out in milliseconds, so second 10 becomes 10'000. The position is wrapped in a
// JSON text of its own, spelt as the key stands here.
QVariant comment(const QString& text, int second, int position = 3) {
  return QVariantMap{{"content", text},
                     {"playat", second * 1000},
                     {"propertis", QString(R"({"pos": %1})").arg(position)}};
}

template <class Condition>
bool eventually(Condition holds) {
  // Runs the event loop between the checks and returns as soon as the condition holds. The
  // condition is called many times, so what it does must bear repeating.
  return QTest::qWaitFor(holds, 60'000);
}

// Its text; the alert is closed.
QString nextAlert() {
  // Without an alert the text is empty, which fails the caller's comparison. Deleting the alert
  // ends its modal state, so the next call can't find the same one again.
  if (!eventually([] { return QApplication::activeModalWidget(); })) return {};
  QWidget* alert = QApplication::activeModalWidget();
  const QString text = alert->findChildren<QLabel*>().last()->text();
  delete alert;
  return text;
}

// Stands in for the player. A click on the picture arrives as a pause or a resume, and both are
// counted alike. Nothing here changes the window's state, so a test has to set that itself.
class Playback : public QObject, public RootLayerViewControllerDelegate {
 public:
  void rlStopPlay() override {}
  void rlResumePlay() override { ++clicks; }
  void rlPausePlay() override { ++clicks; }
  void rlSeek(int) override {}
  void rlVolumeChange(int) override {}
  void rlFullScreen() override {}
  QVariantMap rlReportVideoParam() override { return {}; }
  QString rlShareVideoParam() override { return {}; }
  void rlUpdateViewSize() override {}
  void rlCoveredHeightChanged(int) override {}
  void rlProjCurrentVideo(const QVariantMap&) override {}
  void rlDidSelectedSubtitlePath(const QString&) override {}
  QString currentVid() override { return "film"; }

  int clicks = 0;
};

class Comments : public testing::Test {
 protected:
  Comments() {
    service.script(kProfile, answering({{"m_points", "1111"}}));
    root.delegate = &playback;
    root.resize(1200, 600);
    root.show();
    setState(PlayState::Playing);
  }

  // The control bar and the root view each keep the state, so both are told.
  void setState(PlayState state) {
    root.playerControllerBarController()->updateState(state);
    root.updateState(state);
  }

  // Switches them on, and plays the first seconds until a comment of the second one shows.
  void start(QVariantList comments = {}) {
    comments.prepend(comment("first", 2, 6));
    // The answer is set before the comments are switched on, since that may already ask for the
    // list.
    service.script(kList, answering({{"result", comments}}));
    root.showBarrage(true);
    ASSERT_TRUE(eventually([&] {
      if (shown("first")) return true;
      // The list arrives at some point during these rounds. Going back to second 1 makes second 2
      // come anew each time, so the comment isn't missed if the list was late.
      root.updateTime(1);
      root.updateTime(2);
      QTest::qWait(50);
      return false;
    }));
  }

  template <class View>
  QList<View*> all() const {
    QList<View*> views;
    // The cast is done by hand so that it also works for a view class without its own Qt
    // meta-object, which findChildren couldn't tell from its base.
    for (QWidget* child : root.findChildren<QWidget*>())
      if (auto* view = dynamic_cast<View*>(child); view && view->isVisible()) views << view;
    return views;
  }

  BarrageSpriteView* shown(const QString& text) const {
    for (BarrageSpriteView* view : all<BarrageSpriteView>())
      if (view->text() == text) return view;
    return nullptr;
  }

  // A frame that comes over half a second late drops its comments, so the second is played again.
  bool showsAt(int second, const QString& text) {
    return eventually([&] {
      // Back to the start, so that the wanted second is entered again on each try.
      root.updateTime(0);
      root.updateTime(second);
      return QTest::qWaitFor([&] { return shown(text) != nullptr; }, 2000);
    });
  }

  void type(const QString& text) {
    // Takes the first visible line edit, so the send view must have been opened before.
    all<QLineEdit>().first()->setText(text);
    QTest::keyClick(all<QLineEdit>().first(), Qt::Key_Return);
  }

  // Members are destroyed from the last to the first: the window goes before its delegate and
  // before the service that it talks to.
  service::LocalService service;
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  Playback playback;
  RootLayerViewController root;
};

TEST_F(Comments, ComeAtTheirSecondFreezeInAPauseAndLetClicksThrough) {
  const QString markup = "<img src=x><b>";
  start({comment(markup, 10), comment("top", 10, 4), comment("third", 10),
         comment("one\u2028\u2028line", 70)});
  EXPECT_FALSE(shown(markup));
  // The markup is compared as it was sent, so it must appear as plain text and not be rendered.
  ASSERT_TRUE(showsAt(10, markup));
  setState(PlayState::Paused);
  EXPECT_FALSE(shown("third")) << "a signed-out viewer owns no comment";
  ASSERT_TRUE(shown("top"));
  // A border marks the viewer's own comment, as the test of a sent one shows.
  EXPECT_FALSE(shown("top")->borderColor.isValid());

  const int x = shown(markup)->x();
  // The click aims at the middle of a comment but must reach the picture below it. The window
  // stays paused, so the moving comment has to keep its x.
  QTest::mouseClick(root.windowHandle(), Qt::LeftButton, {},
                    shown("top")->mapTo(&root, shown("top")->rect().center()));
  EXPECT_TRUE(eventually([&] { return playback.clicks == 1; }));
  EXPECT_EQ(shown(markup)->x(), x);

  setState(PlayState::Playing);
  EXPECT_TRUE(eventually([&] { return !shown(markup) || shown(markup)->x() < x; }));
  // Two line separators in a row become a single space.
  EXPECT_TRUE(showsAt(70, "one line"));
  root.showBarrage(false);
  EXPECT_TRUE(all<BarrageSpriteView>().isEmpty());
}

TEST_F(Comments, ACrowdedMinuteIsAskedForOnceAlsoAfterALostProfile) {
  service.script(kProfile, {.status = 500});
  root.showBarrage(true);
  ASSERT_TRUE(eventually([&] { return !service.requests(kProfile).empty(); }));
  // The error report shows that the lost profile has been dealt with. Only then is a good one
  // offered, so the second attempt is the one that gets it.
  ASSERT_TRUE(eventually([&] {
    return std::ranges::any_of(service.requests(), [](const auto& request) {
      return request.target.find("mvmac_barrage_profile_error") != std::string::npos;
    });
  }));
  service.script(kProfile, answering({{"m_points", "11"}}));

  QVariantList crowd;
  // Spreads 100 comments over each of the seconds 3 to 52. Numbers 40 and 140 both fall on 3 + 40
  // = 43, where only the earlier one finds room.
  for (int i = 0; i < 5000; ++i) crowd << comment(QString::number(i), 3 + i % 50);
  start(crowd);
  EXPECT_TRUE(showsAt(43, "40"));
  EXPECT_FALSE(shown("140"));
  // The replays inside showsAt() must not ask for the same minute again.
  EXPECT_EQ(service.requests(kList).size(), 1u);
}

TEST_F(Comments, ASentOneIsSignedAndEchoedAndARefusalIsTold) {
  // No such position is offered: the message that is sent further down must hold 3 instead.
  THDataManager::sharedManager()->importWithObject(99, settings_keys::BarragePos);
  start();
  root.showBarrageSendView();
  type("hello");
  EXPECT_EQ(nextAlert(), "亲~请先登录后发送弹幕哦");
  KgateService::getInstance()->installCustomLoginModule(KGateLogin::sharedInstantce());
  UserManager::sharedInstance()->is_login = true;
  UserManager::sharedInstance()->user_info.stoken = "session";
  type(" \t ");
  EXPECT_EQ(nextAlert(), "亲~请先添加弹幕内容");
  // One character over the limit of 40.
  type(QString(41, 'x'));
  EXPECT_EQ(nextAlert(), "亲~你的弹幕太长了,最多40字哦");

  // Exactly 40 characters, though 120 bytes in UTF-8, so the limit must count characters. The
  // blank and the tab added when it is typed have to be trimmed first.
  const QString text(40, u'好');
  service.script(kSend, answering({}, -104));
  all<BarrageSendView>().first()->colorArray[1].button->click();
  root.updateTime(5);
  root.playerControllerBarController()->updateDuration(60);
  // Half of 60 seconds is 30, and the comment must carry this place rather than the 5 seconds last
  // reported.
  root.playerControllerBarController()->progressSeekToDouble(0.5);
  type(' ' + text + '\t');
  EXPECT_EQ(nextAlert(), "亲~请先进行实名认证哦~");
  EXPECT_EQ(all<BarrageSendView>().first()->barrageStr(), text) << "it can't be sent again";
  // The sender sees the comment although the service refused it.
  ASSERT_TRUE(showsAt(31, text));
  EXPECT_EQ(shown(text)->borderColor, QColor(0xB59143));
  EXPECT_EQ(BarrageSendView().colorValue(), 0xFFB59143) << "the choice is kept";

  // The three earlier attempts were stopped in the window and never reached the service.
  ASSERT_EQ(service.requests(kSend).size(), 1u);
  EXPECT_EQ(service.requests(kSend)[0].headers["x-sid"], "session");
  const QVariantMap data =
      mapOf(service::parseQuery(service.requests(kSend)[0].body, true)["data"].c_str());
  // The signature is the MD5 of the encoded message followed by the secret. The shell's md5sum
  // computes it independently of the app; its first 32 characters are the digest, and the file
  // name after them is cut off.
  const std::string signedText =
      data["msg"].toString().toStdString() + ValueOf(service_keys::kBarrageAppSecret);
  EXPECT_EQ(support::runShell("printf %s '" + signedText + "' | md5sum").substr(0, 32),
            data["sign"].toString().toStdString());
  const QVariantMap sent = mapOf(QByteArray::fromBase64(data["msg"].toByteArray()));
  EXPECT_EQ(sent["playat"], 30'000);
  EXPECT_EQ(sent["content"], text);
  EXPECT_EQ(mapOf(sent["propertis"].toByteArray()),
            (QVariantMap{{"pos", 3}, {"color", 0xFFB59143ll}, {"alpha", 1}, {"size", 1}}));

  QTest::keyClick(root.windowHandle(), Qt::Key_Escape);
  EXPECT_FALSE(root.isBSendViewShow());
}

// For the address sanitizer: the answers are caught at different points of their way.
TEST_F(Comments, WindowsCloseWhileAnswersAreUnderWay) {
  service.script(kList, answering({{"result", QVariantList(500, comment("hi", 2))}}));
  for (int round = 0; round < 50; ++round) {
    RootLayerViewController window;
    window.delegate = &playback;
    window.showBarrage(true);
    const size_t asked = service.requests(kList).size();
    int second = 0;
    ASSERT_TRUE(eventually([&] {
      // Stays below second 50, so that the rounds remain within the first minute.
      window.updateTime(++second % 50);
      // Every fifth round goes on at once, perhaps before the list was asked for. The others wait
      // for the request, then for 0 to 6 ms more, and odd rounds also reset the window before it
      // is destroyed.
      return round % 5 == 0 || service.requests(kList).size() > asked;
    }));
    QTest::qWait(round % 7);
    if (round % 2) window.resetController();
  }
  // The fixture's own window must still get and show its comments afterwards.
  start();
}

}  // namespace
