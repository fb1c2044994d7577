/*
 * Checks the controls by driving them as a user would and then reading back what they show, call
 * or colour. Many tests build a TestWindow, put one or more views into it, send pointer or key
 * events and compare a log string that the callbacks have filled, so the order of calls is checked
 * along with their number. Tables of cases run one body over several inputs. Effects that arrive
 * through the event loop are awaited with runUntil or qWaitFor instead of being read at once.
 */
#include <QAccessible>
#include <QButtonGroup>
#include <QDialog>
#include <QElapsedTimer>
#include <QScreen>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/keyboard_walk.h"
#include "app/ComponentCenter/controls/popup_shadow.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/ComponentCenter/controls/window_controller.h"
#include "sdk/kit/notifications.h"
#include "tests/qt_main/test_window.h"

using support::colorAt;
using support::runUntil;
using support::TestWindow;

namespace {

constexpr QPoint kInside(10, 10);

// Notes the mouse events that reach it.
struct Listener : QWidget {
  // Without tracking, Qt delivers moves only while a button is held, and "move " would never be
  // noted.
  explicit Listener(QWidget* parent) : QWidget(parent) { setMouseTracking(true); }
  // The handlers do not call the base class, so the event stays accepted and goes no further up to
  // the parent.
  void mousePressEvent(QMouseEvent*) override { heard += "down "; }
  void mouseReleaseEvent(QMouseEvent*) override { heard += "up "; }
  void mouseMoveEvent(QMouseEvent* event) override {
    heard += event->buttons() ? "drag " : "move ";
  }
  void wheelEvent(QWheelEvent*) override { heard += "wheel "; }
  std::string heard;
};

}  // namespace

TEST(Theme, ColoursFollowTheModeAndAChangeIsAnnounced) {
  MVColorManager colors;
  QObject observer;
  QList<QColor> seen;
  // The observer reads the colour inside the notification, so the test also proves that the mode
  // has changed before it is announced.
  kit::Notifications::observe("mvColorChangeNotification", &observer,
                              [&](const QVariant&) { seen << colors.mainBackgroundColor(); });
  EXPECT_EQ(colors.mainBackgroundColor(), QColor(Qt::white));
  colors.changeModeWithMode(1);
  colors.changeModeWithMode(2);
  // Mode 2 has no background colour of its own here: the invalid QColor is the expected answer.
  EXPECT_EQ(seen, (QList{QColor(38, 43, 48), QColor()}));
}

TEST(Theme, ReadsColoursPairByPair) {
  // A pair that is no hex number counts as 0, and so does a missing one. "-1ff" splits into "-1",
  // "ff" and nothing, which gives 0, 255, 0.
  const std::pair<QString, QColor> cases[] = {{"2FB3FF", {47, 179, 255}},
                                              {"2fb3ff", {47, 179, 255}},
                                              {"2fzzff", {47, 0, 255}},
                                              {"-1ff", {0, 255, 0}},
                                              {"", {0, 0, 0}}};
  for (const auto& [text, color] : cases) EXPECT_EQ(colorWithString(text).rgba(), color.rgba());
  // The opacity becomes an alpha of 0.6 * 255 = 153.
  EXPECT_EQ(colorWithString(u"ffffff", 0.6).alpha(), 153);
}

TEST(Theme, MissingFontsGiveWayToOneWithChineseGlyphs) {
  NUVFontManeger fonts;
  // QFontInfo tells which font was really found. The QFont itself would only repeat the family
  // that was asked for.
  const QFontInfo bold(fonts.fontYaheiBold16());
  EXPECT_EQ(bold.family().toStdString(), "Noto Sans CJK SC");
  EXPECT_EQ(bold.pixelSize(), 16);
  EXPECT_TRUE(bold.bold());
  fonts.setFontYaheiBold16(mv_systemFontOfSize(9));
  EXPECT_EQ(fonts.fontYaheiBold16().pixelSize(), 9);
}

TEST(ViewAdditions, RestackSubviewsAndKeepThemShown) {
  TestWindow window;
  auto* parent = window.add<QWidget>();
  QWidget* a = window.add<QWidget>({}, parent);
  QWidget* b = window.add<QWidget>({}, parent);
  QWidget* c = window.add<QWidget>({0, 0, 5, 5});
  // The steps build on each other, so their order matters. An index counts in the list without the
  // moved view: from c, b, a, putting c at 1 first leaves b, a and then gives b, c, a.
  const std::pair<std::function<void()>, QList<QWidget*>> steps[] = {
      {[&] { view::bringSubviewToFront(c, parent); }, {a, b, c}},
      {[&] { view::xui_bringSubviewToFront(parent, a); }, {b, c, a}},
      {[&] { view::sendSubviewToBack(parent, c); }, {c, b, a}},
      {[&] { view::insertSubviewAtIndex(parent, c, 1); }, {b, c, a}},
      {[&] { view::insertSubviewAtIndex(parent, b, 2); }, {c, a, b}},
      {[&] { view::insertSubviewAboveSubview(parent, b, c); }, {c, b, a}},
      {[&] { view::insertSubviewBelowSubview(parent, a, c); }, {a, c, b}},
      {[&] { view::exchangeSubviewAtIndex(parent, 0, 2); }, {b, c, a}},
  };
  for (const auto& step : steps) {
    step.first();
    EXPECT_EQ(view::subviews(parent), step.second) << &step - steps;
  }
  // Qt hides a widget whose parent changes, so c must have been shown again after its move into
  // the parent.
  EXPECT_TRUE(view::isVisible(c));
  c->move(100, 0);
  // Moving does not hide a widget, and QWidget::isVisible would still say true. The view lies
  // outside its parent now, and that counts here.
  EXPECT_FALSE(view::isVisible(c));
}

TEST(BlockMouseEventView, PassesOnlyWhatItsMaskNames) {
  // Each round makes one free move, one turn of the wheel and, for each of three buttons, a press,
  // two drags and a release. One "down " therefore means that the press of a single button got
  // through.
  const std::pair<unsigned, std::string> cases[] = {
      {0, ""},         {0x1, "down "},       {0x2, "down "},    {0x8, "up "},
      {0x40, "move "}, {0x80, "drag drag "}, {0x100, "wheel "}, {0x400, "drag "}};
  for (const auto& [mask, passed] : cases) {
    TestWindow window;
    auto* below = window.add<Listener>();
    // The view is a child that covers the listener completely, so the listener hears only what the
    // view lets by.
    window.add<BlockMouseEventView>(below->rect(), below)->setMouseEventSuppert(mask);
    window.moveTo(kInside);
    window.wheel(kInside);
    for (const auto button : {Qt::LeftButton, Qt::RightButton, Qt::MiddleButton}) {
      window.press(kInside, button);
      window.moveTo({20, 20});
      window.moveTo(kInside);
      window.release(kInside, button);
    }
    // For these two masks the table holds half of what is heard. 0x80 gives four drags, those of
    // two buttons, and 0x400 gives two, those of one.
    EXPECT_EQ(below->heard, mask == 0x80 || mask == 0x400 ? passed + passed : passed) << mask;
  }
}

TEST(Labels, TakeAClickOnlyWhenSomebodyWantsIt) {
  TestWindow window;
  auto* below = window.add<Listener>();
  auto* label = window.add<MVTextField>(below->rect(), below);
  window.moveTo(kInside);
  // Drops the move that brought the pointer here, so that only clicks are compared.
  below->heard.clear();
  // Being clickable is not enough: without a clickBlock the click still goes through to the
  // listener.
  label->clickable = true;
  window.click(kInside);
  EXPECT_EQ(std::exchange(below->heard, ""), "down up ");

  label->clickBlock = [&] { below->heard += "block "; };
  window.click(kInside);
  auto* field = window.add<customTextField>(below->rect(), below);
  // This click leaves no trace in the log: the field lies over the label and, even without an
  // action, lets the click reach neither the label nor the listener.
  window.click(kInside);
  field->clickCustomTextField = [&](auto*) { below->heard += "action "; };
  window.click(kInside);
  EXPECT_EQ(below->heard, "block action ");
}

TEST(MVInputField, TellsOnceOfEachBeginAndEndOfEditing) {
  struct Delegate : QObject, MVTextFieldDelegate {
    void textFieldDidGetFocus(MVInputField*) override { calls += "get "; }
    void textFieldDidLoseFocus(MVInputField*) override { calls += "lose "; }
    std::string calls;
  } delegate;
  TestWindow window;
  auto* field = window.add<MVInputField>();
  field->mvDelegate = &delegate;
  // The click and the A together make one "get ". Return ends the editing although the focus
  // stays, B begins it again, and losing the focus ends it for the second time.
  window.click(kInside);
  QTest::keyClick(field, Qt::Key_A);
  QTest::keyClick(field, Qt::Key_Return);
  QTest::keyClick(field, Qt::Key_B);
  field->clearFocus();
  EXPECT_EQ(delegate.calls, "get lose get lose ");
}

TEST(TextViewWithPlaceHolder, ShowsTheSharedTextWhileEmptyAndWithoutFocus) {
  TestWindow window;
  auto* text = window.add<TextViewWithPlaceHolder>();
  // The strip starts 10 pixels in, clear of the left edge where the caret of an empty text blinks.
  // A caret in the picture would make it differ from the blank one.
  const auto look = [&] { return text->viewport()->grab(QRect(10, 0, 80, 30)).toImage(); };
  TextViewWithPlaceHolder::setPlaceholderString("");
  const QImage blank = look();
  TextViewWithPlaceHolder::setPlaceholderString("Tell us more");
  EXPECT_NE(look(), blank);
  text->setFocus();
  EXPECT_EQ(look(), blank);
  // A space draws nothing but is content, so the placeholder must stay away even without the
  // focus.
  text->setPlainText(" ");
  text->clearFocus();
  EXPECT_EQ(look(), blank);
}

TEST(NUVSubClickableTableView, IsAsHighAsItsRows) {
  TestWindow window;
  // Captured by reference, so reloadData sees the new number. The heights follow from it: 30 * 50
  // = 1500 and 2 * 50 = 100.
  int rows = 30;
  NUVSubClickableTableView table({.numberOfRows = [&] { return rows; },
                                  .heightOfRow = [](int) { return 50; },
                                  .viewForRow = [](int) { return new QWidget; }},
                                 &window);
  table.reloadData();
  table.show();
  EXPECT_EQ(table.height(), 1500);
  rows = 2;
  table.reloadData();
  EXPECT_EQ(table.height(), 100);
}

TEST(PartialRepaints, ShowWhatAWholeOneShows) {
  MVProgressIndicator bar;
  bar.resize(200, 4);
  bar.indicatorBackColor = Qt::black;
  // A quarter of 200 pixels is 50, so pixel 49 is the last blue one and pixel 50 the first black
  // one.
  bar.setCurrentValue(25);
  EXPECT_EQ(colorAt(bar, 49, 2), QColor(Qt::blue));
  EXPECT_EQ(colorAt(bar, 50, 2), QColor(Qt::black));

  CustomProgressView percent;
  percent.resize(200, 4);
  // 33.3 percent of 200 pixels is 66.6. Pixel 65 is filled completely and pixel 66 not quite.
  percent.setFloatValue(33.3f);
  EXPECT_EQ(colorAt(percent, 65, 2), MVColorManager::sharedManager()->channelSelectedTitleColor());
  EXPECT_LT(colorAt(percent, 66, 2).alpha(), 255);

  NUVTableRowView row;
  row.resize(200, 30);
  row.selectedColor = Qt::red;
  row.setSelected(true);
  // y % 29 is 0 for the rows 0 and 29 alone: the selection leaves out the first and the last line
  // of pixels.
  for (int y = 0; y < 30; ++y) EXPECT_EQ(colorAt(row, 5, y).alpha(), y % 29 ? 255 : 0) << y;
}

TEST(Buttons, ColourTheirTitlesByState) {
  TestWindow window;
  auto* link = window.add<MVButton>();
  link->setNormalColor(Qt::gray);
  link->setHoverColor(Qt::blue);
  link->setTitle("more");
  // The invalid colour makes the whole call void, so the title stays as well.
  link->setTitle("ignored", QColor());
  EXPECT_EQ(link->text(), "more");
  EXPECT_EQ(link->titleColor(), QColor(Qt::gray));
  window.moveTo(kInside);
  EXPECT_EQ(link->titleColor(), QColor(Qt::blue));
  window.leave();
  EXPECT_EQ(link->titleColor(), QColor(Qt::gray));

  NUVButton button;
  button.setTitleColor(Qt::red, InternalButtonCell::Disabled);
  // 2 is no state of the cell and is ignored. The normal colour is still invalid, which titleColor
  // answers with black.
  button.setTitleColor(Qt::green, 2);
  EXPECT_EQ(button.titleColor(), QColor(Qt::black));
  button.setEnabled(false);
  EXPECT_EQ(button.titleColor(), QColor(Qt::red));
}

TEST(MyCustomButton, FiresOnThePressUnlessDisabled) {
  const struct {
    bool disable, canClick;
    std::string calls;
  } cases[] = {
      {false, false, "enter click "}, {true, false, "enter "}, {true, true, "enter click "}};
  for (const auto& c : cases) {
    TestWindow window;
    auto* button = window.add<MyCustomButton>();
    std::string calls;
    button->addTaget(&window, [&](auto*) { calls += "click "; });
    button->enterAction = [&](auto*) { calls += "enter "; };
    button->disable = c.disable;
    button->disableAndCanClick = c.canClick;
    window.moveTo(kInside);
    window.press(kInside);
    // Compared before the release, which shows that the press alone fires the action.
    EXPECT_EQ(calls, c.calls);
    EXPECT_EQ(button->coverImageView->isVisible(), !c.disable);
    window.release(kInside);
  }
}

TEST(MyCustomButton, CountsUpTo99OnItsBadge) {
  MyCustomButton button;
  // With no badge there yet, a 0 must build none and must not touch the missing views.
  button.notifNum(0);
  const std::pair<int, QString> cases[] = {{5, "5"}, {99, "99"}, {100, "..."}, {-1, "0"}};
  for (const auto& [number, text] : cases) {
    button.notifNum(number);
    EXPECT_EQ(button.notificationNumView->text(), text);
    // The button is never shown, so isVisible would be false for each number. isHidden tells what
    // the badge itself was set to.
    EXPECT_EQ(button.notificationView->isHidden(), number < 1);
  }
}

TEST(LoadingView, AppearsOnlyAfterHalfASecondOfWaiting) {
  LoadingView stopped, started;
  const auto shows = [](LoadingView& view) { return colorAt(view, 22, 6).alpha() > 0; };
  QElapsedTimer clock;
  clock.start();
  // The stopped view starts first. Once the other one shows, a wait that had survived
  // stopAnimating would have ended too.
  stopped.startAnimating();
  stopped.stopAnimating();
  started.startAnimating();
  ASSERT_TRUE(runUntil([&] { return shows(started); }));
  // 10 ms below the half second leaves room for a timer that fires slightly early.
  EXPECT_GE(clock.elapsed(), 490);
  EXPECT_FALSE(shows(stopped));
  started.stopAnimating();
  EXPECT_FALSE(shows(started));
}

TEST(NUVNetworkErrorView, AsksForTheRefreshFromTheEventLoop) {
  NUVNetworkErrorView error;
  int refreshes = 0;
  kit::Notifications::observe("MVMACRefreshCurrentPage", &error,
                              [&](const QVariant&) { ++refreshes; });
  error.findChild<QAbstractButton*>()->click();
  // Nothing may be sent inside the click itself, so an observer that removes the view does not do
  // so while its button is still handling the click.
  EXPECT_EQ(refreshes, 0);
  EXPECT_TRUE(runUntil([&] { return refreshes == 1; }));
}

TEST(Alert, RunsTheHandlerOfTheChosenButton) {
  const struct {
    QString cancelTitle, okTitle;
    Qt::Key key;
    std::string ran;
  } cases[] = {
      {"no", "yes", Qt::Key_Return, "ok"},
      {"no", "yes", Qt::Key_Escape, "cancel"},
      {"no", {}, Qt::Key_Return, "cancel"},
      {{}, "yes", Qt::Key_Return, "ok"},
  };
  for (const auto& c : cases) {
    TestWindow window;
    std::string ran;
    const QPointer<QWidget> alert = showAlertWithMessageText(
        "Delete?", {}, c.cancelTitle, c.okTitle, &window, [&] { ran += "cancel"; },
        [&] { ran += "ok"; });
    EXPECT_EQ(alert->windowModality(), Qt::WindowModal);
    // Only the press is sent, because the alert closes on it and may be gone before a release.
    QTest::keyPress(alert.get(), c.key);
    // The QPointer turns null when the alert is deleted, so this waits for its end as well as for
    // the handler.
    ASSERT_TRUE(runUntil([&] { return !alert; }));
    EXPECT_EQ(ran, c.ran) << &c - cases;
  }
}

TEST(Alert, BelongsToAWindowThoughAnotherProgramIsInFront) {
  QWidget window;
  window.setAttribute(Qt::WA_ShowWithoutActivating);
  window.show();
  // The precondition of the test: without an active window the alert has to find its parent among
  // those that are shown.
  ASSERT_EQ(QApplication::activeWindow(), nullptr);
  EXPECT_EQ(showAlertWithMessageText("Lost")->parentWidget(), &window);
}

TEST(Alert, StandsInTheMiddleOfTheWindowUnderAPopover) {
  TestWindow window;
  window.setGeometry(300, 200, 500, 400);
  QWidget popover(nullptr, Qt::Tool);
  // winId makes Qt create the native window. Before that, windowHandle is null and no transient
  // parent can be set.
  popover.winId();
  popover.windowHandle()->setTransientParent(window.windowHandle());
  const QPointer<QWidget> alert = showAlertWithMessageText("Gone", &popover);
  EXPECT_EQ(alert->parentWidget(), &window);
  const QPoint off = alert->geometry().center() - window.geometry().center();
  // Centres of whole pixels may be off by one in each direction.
  EXPECT_LE(off.manhattanLength(), 2);
  // While the alert is up the window is dimmed: 102 of 255 is an opacity of 0.4. The dimming has
  // to go with the alert.
  EXPECT_EQ(colorAt(window, 1, 1).alpha(), 102);
  QTest::keyPress(alert.get(), Qt::Key_Return);
  EXPECT_TRUE(runUntil([&] { return colorAt(window, 1, 1).alpha() == 0; }));
}

TEST(Alert, TakesTheKeyboardBackFromTheWindowThatItBlocks) {
  TestWindow window;
  QWidget popover(nullptr, Qt::Tool);
  popover.winId();
  popover.windowHandle()->setTransientParent(window.windowHandle());
  popover.show();
  TestWindow other;
  const QPointer<QWidget> alert = showAlertWithMessageText("Delete?", &window);
  for (QWidget* clicked : {static_cast<QWidget*>(&window), &popover}) {
    clicked->activateWindow();
    // Lets the activation arrive first. Otherwise the alert could still count as active, and the
    // wait would pass without proving anything.
    QCoreApplication::processEvents();
    EXPECT_TRUE(runUntil([&] { return alert->isActiveWindow(); }));
  }
  // The alert is modal to its own window only, so an unrelated one may keep the keyboard.
  other.activateWindow();
  EXPECT_TRUE(runUntil([&] { return other.isActiveWindow(); }));
}

TEST(Alert, TwoOverOneWindowDoNotFightForTheKeyboard) {
  TestWindow window;
  showAlertWithMessageText("Lost", &window);
  const QPointer<QWidget> newer = showAlertWithMessageText("Lost", &window);
  int changes = 0;
  QObject::connect(qApp, &QGuiApplication::focusWindowChanged, newer, [&] { ++changes; });
  window.activateWindow();
  // Alerts that kept taking the keyboard from each other would change the focus window without
  // end. A few changes are normal, more than 10 within 300 ms are not. The wait is expected to
  // time out.
  EXPECT_FALSE(QTest::qWaitFor([&] { return changes > 10; }, 300));
  EXPECT_TRUE(runUntil([&] { return newer->isActiveWindow(); }));
}

TEST(PopupShadow, APopupWithoutHeightHasNone) {
  TestWindow window;
  auto* popup = window.add<QWidget>({50, 50, 100, 0});
  // Hidden first, so that the show below happens while the shadow is already watching.
  popup->hide();
  const PopupShadow shadow(popup, &window);
  popup->show();
  EXPECT_FALSE(shadow.isVisible());
  popup->resize(100, 50);
  EXPECT_TRUE(shadow.isVisible());
  popup->resize(100, 0);
  EXPECT_FALSE(shadow.isVisible());
}

TEST(TextField, BreaksBeforeAWordThatItWouldSplit) {
  // The flag tells whether the first line has ink behind the place of "llll ". A break at a space,
  // after a hyphen or after a Chinese character leaves that part empty. A single long word has no
  // such place and is split, and Chinese characters may follow on the same line.
  const std::pair<const char*, bool> cases[] = {{"llll wwww", false},    {"影llwwww", false},
                                                {"lll-wwwwwwww", false}, {"llllwwww", true},
                                                {"llll影影影影", true},  {"ll ll影影影影", true}};
  for (const auto& [text, goesOn] : cases) {
    MVTextField field(text);
    field.wrapsAnywhere = true;
    const QFontMetrics metrics = field.fontMetrics();
    const int start = metrics.horizontalAdvance("llll ") + 2;
    // Room for three w after "llll ", so the four of "wwww" never fit there. The second line takes
    // what is wrapped.
    field.resize(start + 3 * metrics.horizontalAdvance('w'), 2 * metrics.height());
    QImage line(field.width(), metrics.height(), QImage::Format_ARGB32_Premultiplied);
    line.fill(Qt::transparent);
    // The empty flags leave out the background, so each pixel that is not transparent belongs to
    // the text.
    field.render(&line, {}, line.rect(), {});
    bool reachesOn = false;
    for (int x = start; x < line.width(); ++x) {
      for (int y = 0; y < line.height(); ++y) reachesOn |= line.pixelColor(x, y).alpha() > 0;
    }
    EXPECT_EQ(reachesOn, goesOn) << text;
  }
}

TEST(KeyboardWalk, GoesInTheOrderOfReadingAndClicks) {
  struct View : QWidget {
    // Qt calls this for Tab and Backtab. Returning true keeps it from moving the focus itself.
    bool focusNextPrevChild(bool next) override {
      walk.step(next);
      return true;
    }
    KeyboardWalk walk{this};
  };
  TestWindow window;
  View view;
  view.setParent(&window);
  view.resize(window.size());
  QString clicked;
  QList<FlatButton*> buttons;
  // Created against the order of reading. "1" starts 5 pixels lower than "2", yet they overlap in
  // height and count as one line, so the left one comes first.
  const std::pair<const char*, QRect> places[] = {
      {"3", {0, 50, 40, 30}}, {"2", {60, 0, 40, 30}}, {"1", {0, 5, 40, 20}}};
  for (const auto& [name, place] : places) {
    auto* button = buttons.emplace_back(new FlatButton(&view));
    button->setGeometry(place);
    QObject::connect(button, &QAbstractButton::clicked,
                     [&clicked, name = name] { clicked += name; });
  }
  // Children on the stack are declared after their parent, so they are destroyed first and the
  // parent does not delete them again.
  FlatButton covered(&view);
  covered.setGeometry(100, 0, 40, 30);
  // Created later than the button, the page lies over it, and the walk must pass by what it
  // covers.
  QWidget page(&view);
  page.setGeometry(100, 0, 100, 100);
  view.show();
  view.setFocus();
  // Takes away the numbered buttons, the covered one and the page. What is left are the rings that
  // mark the current button.
  const auto rings = [&] { return view::subviews(&view).size() - buttons.size() - 2; };

  QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, {10, 10});
  EXPECT_EQ(std::exchange(clicked, ""), "1");
  EXPECT_EQ(rings(), 0);

  // Four Tabs reach 1, 2, 3 and wrap round to 1, and Backtab wraps back to 3. The mouse click
  // before has not moved the start.
  for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Backtab}) {
    QTest::keyClick(window.windowHandle(), key);
    EXPECT_TRUE(view.walk.click());
  }
  EXPECT_EQ(clicked, "12313");
  EXPECT_EQ(rings(), 1);
  // The first in the list is "3", where the walk has just ended, so its ring must go with it.
  delete buttons.takeFirst();
  EXPECT_EQ(rings(), 0);
}

TEST(KeyboardWalk, LeadsToEachChoiceOfAGroup) {
  TestWindow window;
  QButtonGroup group;
  for (const int number : {0, 1, 2}) {
    auto* choice = window.add<FlatButton>({0, 30 * number, 40, 30});
    choice->setCheckable(true);
    group.addButton(choice, number);
  }
  KeyboardWalk walk(&window);
  // An exclusive group has one checked button, so checkedId names the one just clicked. The fourth
  // step wraps round to the first.
  for (const int number : {0, 1, 2, 0}) {
    walk.step(true);
    EXPECT_TRUE(walk.click());
    EXPECT_EQ(group.checkedId(), number);
  }
}

TEST(KeyboardWalk, ClicksNothingThatHasGoneWithItsPage) {
  TestWindow window;
  auto* page = window.add<QWidget>();
  auto* button = window.add<FlatButton>({0, 0, 40, 30}, page);
  int clicks = 0;
  QObject::connect(button, &QAbstractButton::clicked, [&] { ++clicks; });
  KeyboardWalk walk(&window);
  const auto rings = [&] {
    // The page is a visible child too and is taken off, as 1 while it shows and as 0 once it is
    // hidden.
    return std::ranges::count_if(view::subviews(&window), &QWidget::isVisible) - page->isVisible();
  };
  walk.step(true);
  EXPECT_EQ(rings(), 1);
  page->hide();
  EXPECT_FALSE(walk.click());
  EXPECT_EQ(clicks, 0);
  EXPECT_EQ(rings(), 0);
}

TEST(ScreenReader, CanPressAViewThatTabLeadsTo) {
  // Has to come before the query, because Qt keeps the interface that it first makes for an
  // object.
  describeViewsToScreenReaders();
  QWidget window;
  MyCustomButton button(&window);
  button.setFocusPolicy(Qt::TabFocus);
  int clicks = 0;
  button.addTaget(&window, [&](MyCustomButton*) { ++clicks; });
  QAccessibleInterface* heard = QAccessible::queryAccessibleInterface(&button);
  EXPECT_EQ(heard->role(), QAccessible::Button);
  heard->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  EXPECT_EQ(clicks, 1);
}

TEST(ScreenReader, GetsTheTextOfAToolTipWithoutItsMarkup) {
  QWidget view;
  // Qt would read the tags as markup, so the tool tip holds them escaped, while the description
  // keeps the plain text.
  setPlainToolTip(&view, "Tom & <b>Jerry</b>");
  EXPECT_EQ(QAccessible::queryAccessibleInterface(&view)->text(QAccessible::Description),
            "Tom & <b>Jerry</b>");
  EXPECT_TRUE(view.toolTip().contains("&lt;b&gt;"));
}

TEST(WindowController, FitsOntoASmallScreen) {
  struct Window : WindowController {
    Window() : WindowController("", {200, 9000}) {}
  };
  const Window window;
  EXPECT_EQ(window.window()->width(), 200);
  // The height of 9000 is cut down to less than the free part of the screen, while the width that
  // fits is kept.
  EXPECT_LT(window.window()->height(), QGuiApplication::primaryScreen()->availableSize().height());
}

TEST(WindowController, TabAndReturnUseItsButtons) {
  struct Window : WindowController {
    Window() : WindowController("", {200, 100}) {
      makeButton("1", false, [this] { clicked += "1"; })->move(0, 0);
      makeButton("2", true, [this] { clicked += "2"; })->move(100, 0);
    }
    QString clicked;
  } controller;
  QDialog& window = *controller.window();
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
  // The dialog itself holds the focus, so the first Return has no button to press.
  window.setFocus();
  QTest::keyClick(&window, Qt::Key_Return);
  EXPECT_EQ(controller.clicked, "");
  // Sent to the native window, from where Qt passes each key to the widget that has the focus by
  // then.
  for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Return, Qt::Key_Tab, Qt::Key_Return})
    QTest::keyClick(window.windowHandle(), key);
  EXPECT_EQ(controller.clicked, "12");
}
