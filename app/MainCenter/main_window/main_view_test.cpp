/*
 * Drives a whole main view with drops, keys and clicks while a local service in the same process
 * answers its requests. The tests check what comes out at the other end: posted commands, the text
 * of the search field, the focus, scroll positions and visible windows. Each test has its own
 * service and view. Content comes in asynchronously, so tests that need it wait with runUntil
 * before they look, and those that expect a posted command let the event loop run first.
 */
#include "app/MainCenter/main_window/main_view.h"

#include <QAccessible>
#include <QDropEvent>
#include <QMimeData>
#include <QPushButton>
#include <QScrollBar>

#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/DB/realm_fetcher.h"
#include "app/MainCenter/cms_components/component_view.h"
#include "app/MainCenter/cms_items/poster_view.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/cms_page/container.h"
#include "app/MainCenter/cms_page/page_view.h"
#include "app/MainCenter/main_window/top_bar.h"
#include "app/MainCenter/main_window/window_chrome.h"
#include "app/NUVNotification/commands.h"
#include "sdk/kit/notifications.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

class MainView : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    NUVRealmFetcher::sharedInstance()->setup();
    describeViewsToScreenReaders();
  }
  MainView() { view.resize(1256, 785); }
  // Done while the view is still whole; the members are destroyed after this body.
  ~MainView() override { view.closeAndRelaseViewController(); }

  // What becomes of it for the program that it comes from.
  static Qt::DropAction drop(QWidget* target, const QStringList& addresses) {
    // Plays the part of the other program: offers a copy or a move, and sends the drop only if the
    // offer was accepted, as Qt does. The result is the action that program would be told.
    QMimeData data;
    data.setUrls(QUrl::fromStringList(addresses));
    data.setText(addresses.join('\n'));
    const Qt::DropActions offered = Qt::CopyAction | Qt::MoveAction;
    QDragEnterEvent enter({1, 1}, offered, &data, Qt::LeftButton, {});
    // A move is proposed and the event starts as refused, so both the copy and the acceptance must
    // come from the target.
    enter.setDropAction(Qt::MoveAction);
    enter.ignore();
    QCoreApplication::sendEvent(target, &enter);
    if (!enter.isAccepted()) return Qt::IgnoreAction;
    QDropEvent event({1, 1}, offered, &data, Qt::LeftButton, {});
    event.setDropAction(enter.dropAction());
    QCoreApplication::sendEvent(target, &event);
    return event.dropAction();
  }

  // The order counts: the service must run before its address is set, and the address must be set
  // before the view is built. They are taken down the other way round.
  service::LocalService service;
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  MainViewController view;
};

TEST_F(MainView, PlaysAFilmWhereverItIsDroppedAndLeavesTheFileWhereItIs) {
  QStringList played;
  QObject listener;
  kit::Notifications::observe(commands::kPlayLocalVideo, &listener, [&](const QVariant& request) {
    played << request.toMap()[command_keys::kFilepath].toString();
  });
  // In turn: an address with encoded letters and a space, a film in capitals between other files,
  // a file that is no film, and a name without a suffix.
  const std::pair<QStringList, QString> cases[] = {
      {{"file:///a/%E5%B1%B1%20.mkv"}, "/a/山 .mkv"},
      {{"file:///a/b.txt", "file:///a/C.MP4", "file:///a/d.mp4"}, "/a/C.MP4"},
      {{"file:///a/b.txt"}, {}},
      {{"file:///a"}, {}}};
  // A line edit accepts dropped text by itself, so the search field is tried as well; it must play
  // the film and not take in the address.
  for (QWidget* target : QList<QWidget*>{&view, view.topContentView->searchField}) {
    for (const auto& [files, film] : cases) {
      played.clear();
      EXPECT_EQ(drop(target, files), film.isNull() ? Qt::IgnoreAction : Qt::CopyAction);
      QCoreApplication::processEvents();
      // With nothing played, value(0) gives an empty text, which equals the null film of the last
      // two cases.
      EXPECT_EQ(played.value(0), film);
    }
  }
  EXPECT_TRUE(view.topContentView->searchField->text().isEmpty());
  // The suffix alone is not enough: an address on the web has no local path.
  EXPECT_EQ(drop(&view, {"https://example.org/film.mkv"}), Qt::IgnoreAction);
}

TEST_F(MainView, TheSearchFieldShowsWhatALinkHasSearched) {
  NUVNotification::syncPostNotify(commands::kShowSearchPage, QVariantMap{{"searchKey", "山"}});
  EXPECT_EQ(view.topContentView->searchField->text(), "山");
  // A page other than the search page clears the word again.
  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  EXPECT_EQ(view.topContentView->searchField->text(), "");
}

TEST_F(MainView, TheSearchFieldLeavesTheButtonsBesideItFree) {
  constexpr int kEndOfWindowButtons = 73;
  TopBar& bar = *view.topContentView;
  view.show();
  // 640 and 800 lie below the width at which the logo is hidden, 1256 above it, so the field is
  // measured with both layouts of the bar.
  for (const int width : {640, 800, 1256}) {
    view.resize(width, 400);
    for (const bool isSignedIn : {true, false}) {
      isSignedIn ? bar.showUser("山", {}, {}) : bar.showGuest();
      const QRect field = bar.searchBackingView->geometry();
      EXPECT_GT(field.left(), kEndOfWindowButtons) << width;
      EXPECT_LT(field.right(), bar.subscirbeButton->x()) << width;
      EXPECT_GT(field.width(), 200) << width;
    }
  }
}

TEST_F(MainView, SearchesPastedTextWithoutItsLineEnds) {
  QString searched;
  QObject listener;
  kit::Notifications::observe(commands::kShowSearchPage, &listener, [&](const QVariant& request) {
    searched = request.toMap()[command_keys::kSearchKey].toString();
  });
  // The wide blank and the no-break space become one plain space each, and "\r\n" becomes two at
  // the end. No popup is needed, as the handler does not use its first parameter.
  view.searchBoxDidSelectWithTitle(nullptr, "\u3000山\u00a0来\r\n");
  QCoreApplication::processEvents();
  EXPECT_EQ(searched, " 山 来  ");
}

TEST_F(MainView, ThePageScrollsByTheKeysWhateverHasTheFocus) {
  view.show();
  const CMSView& page = *view.cmsContainerVC->cmsVC;
  QScrollBar* position = page.list->scrollView->verticalScrollBar();
  // Until the list has come and is taller than its view, there is nothing to scroll and the checks
  // below would say nothing.
  ASSERT_TRUE(support::runUntil([&] { return position->maximum() > 0; }));
  const QList<QWidget*> parts = page.list->tableView->findChildren<QWidget*>();
  const auto posters = std::ranges::find_if(
      parts, [](QWidget* part) { return dynamic_cast<CMSTileComponentView*>(part) != nullptr; });
  ASSERT_NE(posters, parts.end());
  QWidget* channels = view.cmsContainerVC->channelVC->channelView->tableView;
  // The container, the row of channels, a row of posters and a part of the top bar: keys must
  // reach the page from inside it and from outside.
  for (QWidget* focused :
       QList<QWidget*>{view.cmsContainerVC, channels, *posters, view.topContentView->backView}) {
    position->setValue(0);
    QTest::keyClick(focused, Qt::Key_PageDown);
    EXPECT_GT(position->value(), 0);
    QTest::keyClick(focused, Qt::Key_End);
    EXPECT_EQ(position->value(), position->maximum());
    QTest::keyClick(focused, Qt::Key_Home);
    EXPECT_EQ(position->value(), 0);
  }
}

TEST_F(MainView, AScreenReaderHasANameForAllThatTabLeadsTo) {
  view.show();
  const QScrollBar* position = view.cmsContainerVC->cmsVC->list->scrollView->verticalScrollBar();
  // Waits for the content, so that the walk leads through the page as well as the bar.
  ASSERT_TRUE(support::runUntil([&] { return position->maximum() > 0; }));
  QSet<const QWidget*> stops;
  for (;;) {
    QTest::keyClick(&view, Qt::Key_Tab);
    QWidget* stop = view.focusWidget();
    // A stop that was met before means that Tab has gone round.
    if (stops.contains(stop)) break;
    stops.insert(stop);
    const QAccessibleInterface* heard = QAccessible::queryAccessibleInterface(stop);
    // Client is the role Qt gives a plain widget, which tells a listener nothing about what it is
    // for.
    EXPECT_NE(heard->role(), QAccessible::Client) << heard->text(QAccessible::Name).toStdString();
    EXPECT_NE(heard->text(QAccessible::Name), "")
        << "stop " << stops.size() << " in a " << stop->parentWidget()->metaObject()->className()
        << " at " << stop->mapTo(&view, QPoint()).x();
    QCoreApplication::processEvents();
  }
  // Guards against a walk that closes after a few stops and so passes without having looked at the
  // page.
  EXPECT_GT(stops.size(), 50);
}

TEST_F(MainView, AChannelWithoutFilmsTellsInItsMiddleWhereTheyBelong) {
  const support::TempFolder films;
  const service::LocalService own({.films = films.path()});
  // Takes the place of the fixture's address until the test ends, so the channel is asked of the
  // service whose film folder is empty.
  const support::ScopedVariable ownAddress("MIRVO_SERVICE", own.baseAddress());
  view.show();
  view.cmsContainerVC->cmsVC->loadCmsChanel("我的影片");
  const ModuleList* list = view.cmsContainerVC->cmsVC->list;
  const QLabel* hint = nullptr;
  ASSERT_TRUE(support::runUntil([&] {
    for (const QLabel* label : list->findChildren<QLabel*>()) {
      // The hint is known by the folder's path in its text, whatever the words around it are.
      if (label->isVisible() && label->text().contains(films.path().c_str())) hint = label;
    }
    return hint != nullptr;
  }));
  // The distance between the two centres, in the coordinates of the list. Across it must be close
  // to nothing; downwards there is more play.
  const QPoint place = hint->mapTo(list, hint->rect().center()) - list->rect().center();
  EXPECT_LT(std::abs(place.x()), 10);
  EXPECT_LT(std::abs(place.y()), 60);
}

TEST_F(MainView, APopoverGoesWithItsWindow) {
  view.show();
  // Popovers are counted as visible top-level windows of the type Tool, since each has a window of
  // its own.
  const auto popovers = [] {
    return std::ranges::count_if(QApplication::topLevelWidgets(), [](const QWidget* window) {
      return window->isVisible() && window->windowType() == Qt::Tool;
    });
  };
  // Called directly in place of a real hover, with the button as its argument.
  view.topContentView->playRecord->enterAction(view.topContentView->playRecord);
  ASSERT_EQ(popovers(), 1);
  view.hide();
  EXPECT_EQ(popovers(), 0);
}

TEST_F(MainView, AHeldReturnClicksAButtonOfAPopoverOnce) {
  view.show();
  const QWidget* anchor = view.topContentView->playRecord;
  QCursor::setPos(anchor->mapToGlobal(anchor->rect().center()));
  view.topContentView->playRecord->enterAction(view.topContentView->playRecord);
  const QWidgetList windows = QApplication::topLevelWidgets();
  const auto popover = std::ranges::find_if(windows, [](const QWidget* window) {
    return window->isVisible() && window->windowType() == Qt::Tool;
  });
  ASSERT_NE(popover, windows.end());
  // Put inside the popover's content. It lives on the stack and is destroyed before the fixture's
  // view, so it leaves its parent in time.
  QPushButton button((*popover)->findChild<QWidget*>());
  button.setFocusPolicy(Qt::TabFocus);
  button.show();
  int clicks = 0;
  QObject::connect(&button, &QPushButton::clicked, &view, [&] { ++clicks; });
  // Sent to the main window, as if that had kept the keyboard; the view has to lead the key into
  // the popover, where it reaches the button.
  QTest::keyClick(view.windowHandle(), Qt::Key_Tab);
  // One real press and two repeats, as from a held key. Only the first may click.
  for (const bool isRepeat : {false, true, true}) {
    QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, {}, {}, isRepeat);
    QCoreApplication::sendEvent(view.windowHandle(), &press);
  }
  EXPECT_EQ(clicks, 1);
}

TEST_F(MainView, AQuickClickWhereAnArrowOrAWindowHasJustGonePlaysNoFilm) {
  view.show();
  const QWidget* poster = nullptr;
  const auto isPosterInSight = [](QWidget* part) {
    // Only a poster that is wholly in sight will do, since the clicks go to its centre and near
    // it.
    return dynamic_cast<PosterView*>(part) && view::visibleRect(part) == part->rect();
  };
  ASSERT_TRUE(support::runUntil([&] {
    const QList<QWidget*> parts = view.findChildren<QWidget*>();
    const auto found = std::ranges::find_if(parts, isPosterInSight);
    if (found != parts.end()) poster = *found;
    return poster != nullptr;
  }));
  int played = 0;
  kit::Notifications::observe(commands::kPlayVideo, &view, [&](auto&) { ++played; });
  const auto click = [](QWidget& window, const QPoint& onScreen) {
    // Clicks on the window and not on the widget, because the event monitor works on what windows
    // receive.
    QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, window.mapFromGlobal(onScreen));
    QCoreApplication::processEvents();
  };

  // The same place is covered in two ways: by a button inside the main window, like a row's arrow,
  // and by a window of its own, like a film's. Each hides itself when it is clicked.
  QPushButton arrow(&view);
  arrow.setGeometry(QRect(poster->mapTo(&view, QPoint()), poster->size()));
  QPushButton film;
  film.setGeometry(QRect(poster->mapToGlobal(QPoint()), poster->size()));
  const QPoint place = film.geometry().center();
  for (QPushButton* button : {&arrow, &film}) {
    QObject::connect(button, &QPushButton::clicked, button, &QWidget::hide);
    button->show();
    played = 0;
    click(*button->window(), place);
    EXPECT_FALSE(button->isVisible());
    // Two clicks, as the first one that is dropped must not make the view forget what has gone.
    for (int again = 0; again < 2; ++again) click(view, place);
    EXPECT_EQ(played, 0);
    // Far enough off to count as a new click but still on the poster, so it plays at once without
    // a wait.
    click(view, place + QPoint(20, 20));
    EXPECT_EQ(played, 1);
  }
}

TEST_F(MainView, EndsWhileAWebPageFillsTheScreen) {
  view.show();
  view.cmsContainerVC->loadH5Channel(
      QString::fromStdString(service.baseAddress() + "/live/ilproom?id=1"), {});
  const MVWebView* page = view.cmsContainerVC->webViewInSight();
  ASSERT_TRUE(page);
  NUVNotification::syncPostNotify(commands::kFullScreenPlay);
  // The real check is the end of the test: the view must be taken down while its page is a window
  // of its own.
  ASSERT_TRUE(page->isWindow());
}

TEST_F(MainView, KeysOfTheSearchFieldLeaveTheFocusThereOverAWebPage) {
  view.show();
  NUVNotification::syncPostNotify(commands::kShowSearchPage,
                                  QVariantMap{{command_keys::kSearchKey, "a"}});
  ASSERT_TRUE(view.cmsContainerVC->webViewInSight());
  QWidget* field = view.topContentView->searchField;
  field->setFocus();
  // Page Down scrolls a page from elsewhere, but here it belongs to the field. Shift and Control
  // alone must not move the focus either.
  for (const Qt::Key key : {Qt::Key_Shift, Qt::Key_Control, Qt::Key_PageDown}) {
    QTest::keyClick(field, key);
    EXPECT_EQ(view.focusWidget(), field) << key;
  }
}

}  // namespace
