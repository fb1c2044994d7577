/*
 * Joins the top bar, the search popup, two popovers and the content container into one view.
 * Clicks on the bar become usage reports and posted commands, and observed commands come back to
 * change the login area or the download number. An event monitor sees key and mouse presses ahead
 * of the widgets: an open popover may take a key, a quick click on something that has just gone is
 * dropped, and the rest is only watched. Typed text goes to the popup for suggestions, and to the
 * search page once it is sent.
 */
#include "app/MainCenter/main_window/main_view.h"

#include <QFileInfo>
#include <QKeyEvent>
#include <QMimeData>
#include <QTimer>
#include <QWindow>

#include <array>

#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/containers/popover.h"
#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/popup_look.h"
#include "app/ComponentCenter/controls/popup_shadow.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/cms_page/container.h"
#include "app/MainCenter/cms_page/page_view.h"
#include "app/MainCenter/main_window/top_bar.h"
#include "app/MainCenter/menu/app_menu.h"
#include "app/MainCenter/prompts/hot_delivery.h"
#include "app/MainCenter/search/search_data.h"
#include "app/MainCenter/top_cover/top_cover_manage.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/play_record/record_view_controller.h"
#include "app/PlayCenter/video_tools/video_files.h"
#include "app/UserCenter/login_windows/login.h"
#include "app/UserCenter/login_windows/user_card.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/file_text.h"
#include "sdk/launcher/app_launcher.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kNarrowestWithLogo = 930;
// Also the gap that showUnder keeps between a popover and the right edge of the window.
constexpr QSize kPopoverMargin(8, 8);
constexpr int kMenuGap = 6;

void reportPV(const QString& event) { MVJsonClient::sharedInstance()->reportPV(event); }

// A hidden widget keeps its rectangle, so without the test for visibility a closed search popup
// would still catch the presses at its old place.
bool liesIn(const QPoint& globalPosition, const QWidget* view) {
  return view->isVisible() && view->rect().contains(view->mapFromGlobal(globalPosition));
}

// The first; the empty text when there is none.
QString filmIn(const QMimeData& dropped) {
  for (const QUrl& url : dropped.urls()) {
    const QString path = kit::pathOfUrl(url);
    // Only what follows the last dot counts, in either case of letters: "C.MP4" is a film, and a
    // folder "a" without a suffix is none.
    if (videoExtensions().contains(QFileInfo(path).suffix(), Qt::CaseInsensitive)) return path;
  }
  return {};
}

// What is copied from a page or a file brings line ends and blanks of other kinds along.
QString withPlainBlanks(QString text) {
  // One space for each blank, so the length stays and nothing is cut at the ends: a line end of
  // "\r\n" becomes two spaces.
  for (QChar& letter : text) {
    if (letter.isSpace()) letter = ' ';
  }
  return text;
}

// Qt counts End and the arrows between these.
bool scrolls(int key) { return key >= Qt::Key_Home && key <= Qt::Key_PageDown; }

}  // namespace

// The members are built in the order of the header, not of this list. The container needs
// bottomContentView, which is declared before it. The monitor is declared last, so all that its
// callback touches exists before it, and outlives it at the end.
MainViewController::MainViewController(QWidget* parent)
    : MVView(parent),
      topContentView(new TopBar(this)),
      bottomContentView(new QWidget(this)),
      cmsContainerVC(new CMSContainerViewController(bottomContentView)),
      searchBox(new NUVSearchBox(this)),
      mDelivery(new HotDeliveryCenter(this)),
      mMonitor({QEvent::MouseButtonPress, QEvent::MouseButtonDblClick, QEvent::KeyPress},
               [this](QWindow* target, QEvent* event) {
                 // The order matters: a key that a popover takes, or a click that is dropped, must
                 // not reach watchInput as well, which could close the popovers or end the search.
                 if (leadThroughPopover(target, *event)) return true;
                 // The cast holds because the monitor is given three types of event, and the two
                 // pointer events among them are mouse presses.
                 if (event->isPointerEvent() &&
                     isMeantForWhatHasGone(*target, *static_cast<QMouseEvent*>(event)))
                   return true;
                 watchInput(target, *event);
                 return false;
               }) {
  // A click on a part that takes no focus itself ends up here, so keyPressEvent gets the keys that
  // follow.
  setFocusPolicy(Qt::ClickFocus);
  setAcceptDrops(true);
  auto* pins = new kit::PinLayout(this);
  pins->pin(topContentView).left().top().right().height(TopBar::kHeight);
  pins->pin(bottomContentView).below(topContentView).left().right().bottom();
  loadUI();
  setupNotification();
  // After a start by file the automatic login has come long before.
  if (UserManager::sharedInstance()->is_login) loginFinsih();
}

void MainViewController::loadUI() {
  using Self = MainViewController;
  (new kit::PinLayout(bottomContentView))->pin(cmsContainerVC).fill();
  TopBar& bar = *topContentView;
  // The pointer type in this table picks the clickSubscribeButton without a parameter; the one
  // with a sender is not bound here.
  const std::pair<MyCustomButton*, void (Self::*)()> clicks[] = {
      {bar.searchButton, &Self::clickSearchButton},
      {bar.subscirbeButton, &Self::clickSubscribeButton},
      {bar.downloadButton, &Self::clickDownloadButton},
      {bar.playRecord, &Self::clickPlayRecord},
      {bar.refreshButton, &Self::clickRefreshButton},
      {bar.loginedButton, &Self::clickLoginButton},
      {bar.menuButton, &Self::showMenu}};
  for (const auto& [button, action] : clicks) {
    // The pointer to the method is copied, since the table is gone when loadUI returns and the
    // button keeps the lambda.
    button->addTaget(this, [this, click = action](MyCustomButton*) { (this->*click)(); });
  }
  // The pointer alone opens the same popovers as a click. A guest gets nothing by hovering, as
  // showPopOver returns without a login, while a click leads on to the login window.
  bar.playRecord->enterAction = [this](MyCustomButton*) { showRecordPopover(); };
  bar.loginedButton->enterAction = [this](MyCustomButton*) { showPopOver(); };
  connect(bar.loginTextButton, &QAbstractButton::clicked, this, &Self::clickLoginButton);

  AppMenuDelegate* menu = AppMenuDelegate::sharedInstance();
  for (QWidget* popup :
       std::initializer_list<QWidget*>{searchBox, menu->mainMenu(), menu->localMenu()})
    new PopupShadow(popup, this);

  bar.searchField->mvDelegate = this;
  searchBox->delegate = this;
  // Qt sends textEdited for the viewer's own edits and not for setText. So the titles and words
  // that the code puts into the field do not open the popup again.
  connect(bar.searchField, &QLineEdit::textEdited, this, &Self::controlTextDidChange);
  cmsContainerVC->searchedWordChanged = [&bar](const QString& word) {
    bar.searchField->setText(word);
  };
}

void MainViewController::setupNotification() {
  using Self = MainViewController;
  // Handlers that have no use for the parameter are wrapped in a lambda; the others get the
  // QVariant that was posted.
  const std::pair<const char*, kit::Notifications::Handler> handlers[] = {
      {commands::kUserStatusRefresh, [this](const QVariant&) { loginFinsih(); }},
      {commands::kLogout, [this](const QVariant&) { loginOut(); }},
      {commands::kShowLogin, std::bind_front(&Self::clickLoginButtonNotifi, this)},
      {commands::kShowDownloadTaskNum, std::bind_front(&Self::showDownloadTaskNum, this)},
      {commands::kLiveShow, std::bind_front(&Self::LiveShow, this)},
      {commands::kShowVipCenter, std::bind_front(&Self::ShowVipCenter, this)}};
  for (const auto& [name, handler] : handlers) kit::Notifications::observe(name, this, handler);
}

// Runs at each showing, not just the first. The launcher calls wait for the next turn of the event
// loop, so that they do not hold up the showing itself.
void MainViewController::showEvent(QShowEvent*) {
  endSearchEditing();
  QTimer::singleShot(0, this, [] {
    DQZAppLauncher::sharedInstance()->homePageDidFinishLaunch();
    DQZAppLauncher::sharedInstance()->idleTaskLaunch();
  });
}

// A popover has a window of its own, and would lie behind this one when that comes back.
void MainViewController::hideEvent(QHideEvent*) { closePopovers(); }

void MainViewController::windowHasResized() {
  // At a width of 930 the logo is still there, at 929 it is hidden and leaves its room to the rest
  // of the bar.
  topContentView->logoLabel->setVisible(width() >= kNarrowestWithLogo);
  searchBox->followRelativeView();
}

QString MainViewController::currentPage() const { return cmsContainerVC->currentVvSource(); }

void MainViewController::closeAndRelaseViewController() {
  // An ordinary method despite its name: the container object itself stays, and cmsContainerVC
  // still points to it.
  cmsContainerVC->destructor();
  closePopovers();
}

void MainViewController::closePopovers() {
  hideRecordPopover();
  // Null until the first showing, and a popover that is not open is left alone.
  if (mLoginPopover && mLoginPopover->isShown()) mLoginPopover->close();
}

// The main window may have kept the keyboard, or have got it back by a click.
bool MainViewController::leadThroughPopover(const QWindow* target, const QEvent& event) {
  // Keys count from the main window and from windows that have it as their transient parent, such
  // as a popover's own. True means that the key is used up and goes no further.
  const QWindow* ours = window()->windowHandle();
  if (event.type() != QEvent::KeyPress || (target != ours && target->transientParent() != ours))
    return false;
  const auto& press = static_cast<const QKeyEvent&>(event);
  const int key = press.key();
  // The first press of Return goes to the popover through handleKey. Its repeats are swallowed
  // while a popover is open, so a held key clicks a button once and does not fall through to the
  // page behind.
  const bool isHeldReturn = press.isAutoRepeat() && (key == Qt::Key_Return || key == Qt::Key_Enter);
  // The record popover is asked first; the login popover gets the key only if the first is
  // missing, closed or has no use for it.
  return std::ranges::any_of(std::array{mRecordPopover, mLoginPopover}, [&](NUVPopover* popover) {
    return popover && popover->isShown() && (isHeldReturn || popover->handleKey(key));
  });
}

// Only looks on: the monitor lets the event go to its widget afterwards. It closes what an Escape
// should close, and turns presses in the main window into the start or end of a search.
void MainViewController::watchInput(const QWindow* target, const QEvent& event) {
  TopCoverManage* campaign = TopCoverManage::shareInstance();
  const bool isEscape = event.type() == QEvent::KeyPress &&
                        static_cast<const QKeyEvent&>(event).key() == Qt::Key_Escape;
  const bool isOurs = target == window()->windowHandle();
  // Escape closes the cover from the main window or a window that belongs to it, but the popovers
  // below from any window.
  if (isEscape && campaign->isTopCoverShow() &&
      (isOurs || target->transientParent() == window()->windowHandle()))
    campaign->closeTopCover();
  if (isEscape) closePopovers();
  // From here on only the main window counts, so that a click inside a popover does not end the
  // typing.
  if (!isOurs) return;
  if (event.isPointerEvent()) {
    const auto& press = static_cast<const QMouseEvent&>(event);
    if (press.button() == Qt::LeftButton) leftMouseDown(press.globalPosition().toPoint());
    return;
  }
  // Neither a pointer event nor another window is left here, and the monitor's list has just one
  // type besides the mouse presses, so the cast to a key event holds.
  const int key = static_cast<const QKeyEvent&>(event).key();
  const bool editing = topContentView->searchField->hasFocus();
  // The search moves the focus off the field, so the repeats of a held Return find no editing and
  // do not search again.
  if (editing && (key == Qt::Key_Return || key == Qt::Key_Enter)) clickSearchButton();
  if (editing && key == Qt::Key_Escape) endSearchEditing();
}

// The arrow of a row goes at the row's end, and a film's window when it is closed. The next quick
// click would open the poster below.
bool MainViewController::isMeantForWhatHasGone(const QWindow& target, const QMouseEvent& press) {
  // Compares this press with the last one that was let through. It is dropped if that one hit
  // another window, or a widget that has been hidden since, and mPresses takes the new press for a
  // continuation of it.
  const QPoint place = press.globalPosition().toPoint();
  const bool isOurs = &target == window()->windowHandle();
  const bool hasGone = mPressedOtherWindow || (mPressed && !mPressed->isVisible());
  // A dropped press returns before anything is stored. If an arrow goes at the first click, the
  // second and the third are both still measured against that arrow; a press that mPresses does
  // not take for a continuation starts afresh below.
  if (isOurs && hasGone && mPresses.goOnWith(press)) return true;
  mPresses.begin(press);
  // An open menu also gets the clicks beside it.
  mPressedOtherWindow = !isOurs && target.geometry().contains(place);
  // The deepest visible child at that place, or null where there is none. It is held in a
  // QPointer, so a widget that is deleted before the next press reads as null.
  mPressed = isOurs ? childAt(mapFromGlobal(place)) : nullptr;
  return false;
}

bool MainViewController::focusNextPrevChild(bool next) {
  searchBox->hide();  // The search field shows it again.
  mKeyboard.step(next);
  // True whatever the walk has done, so that Qt does not look for another stop by its own order.
  return true;
}

// A page scrolls by the keys wherever the last click has left the focus, unless the viewer types.
void MainViewController::keyPressEvent(QKeyEvent* event) {
  const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
  // A repeat is used up without a click, so a held Return acts once. If the walk has nothing to
  // click, the key goes on below.
  if (isReturn && (event->isAutoRepeat() || mKeyboard.click())) return;
  const QWidget* focused = focusWidget();
  // Home, End and the arrows belong to the text while the search field has the focus.
  if (!scrolls(event->key()) || focused == topContentView->searchField)
    return MVView::keyPressEvent(event);
  if (MVWebView* page = cmsContainerVC->webViewInSight()) {
    // It gives back what it has no use for.
    if (focused == page || page->isAncestorOf(focused)) return MVView::keyPressEvent(event);
    // The focus is asked for again after this, as the page may have passed it on to a widget
    // inside it. The key that brought the focus is sent along, or the first press would be lost.
    page->setFocus();
    return void(QCoreApplication::sendEvent(focusWidget(), event));
  }
  MVScrollView* page = cmsContainerVC->cmsVC->listInSight()->scrollView;
  // A list that is hidden or covered must not scroll unseen. The cast further down is there
  // because event() is public in QObject but protected in QWidget.
  if (!page->isVisible() || cmsContainerVC->isPageCovered()) return MVView::keyPressEvent(event);
  // Not sent, or what the page leaves would come back here from its parents.
  static_cast<QObject*>(page)->event(event);
}

void MainViewController::dragEnterEvent(QDragEnterEvent* event) {
  // A file manager may propose a move, and would then take the file for gone.
  event->setDropAction(Qt::CopyAction);
  // Qt sends no drop after a refusal here, so dropEvent can count on finding a film.
  event->setAccepted(!filmIn(*event->mimeData()).isEmpty());
}

void MainViewController::dropEvent(QDropEvent* event) {
  event->setDropAction(Qt::CopyAction);
  event->accept();
  // Posted rather than run at once, so that the drop is answered before the film opens.
  NUVNotification::asyncPostNotify(
      commands::kPlayLocalVideo,
      QVariantMap{{command_keys::kFilepath, filmIn(*event->mimeData())}});
}

// Puts the focus in the field, leaves the popup and the search button alone, and ends the search
// for a press anywhere else. Once the popup is hidden, a press at its old place counts as anywhere
// else.
void MainViewController::leftMouseDown(const QPoint& globalPosition) {
  if (liesIn(globalPosition, topContentView->searchField))
    return topContentView->searchField->setFocus();
  // The search button reports what the popup holds, and then hides it itself.
  if (liesIn(globalPosition, searchBox) || liesIn(globalPosition, topContentView->searchButton))
    return;
  endSearchEditing();
}

void MainViewController::showMenu() {
  QMenu* menu = AppMenuDelegate::sharedInstance()->mainMenu();
  const QWidget* button = topContentView->menuButton;
  // Lines up the right edges: for a button 30 wide and a menu 200 wide, x is -170 from the
  // button's left. The size hint is used because a menu that has not been shown has no final size
  // yet.
  menu->popup(button->mapToGlobal(
      QPoint(button->width() - menu->sizeHint().width(), button->height() + kMenuGap)));
}

// Getting the focus is treated like an edit, so the popup opens with history or suggestions before
// a key is pressed.
void MainViewController::textFieldDidGetFocus(MVInputField* field) {
  searchBox->currentSearchWord = field->text();
  controlTextDidChange();
}

void MainViewController::controlTextDidChange() {
  const QString text = topContentView->searchField->text();
  searchBox->showRelativeWithView(topContentView->searchBackingView, this);
  // A text that is empty once trimmed asks for the history and recommendations; any other goes to
  // the suggestions as it was typed, blanks included.
  if (trimmedSearchText(text).isEmpty()) return searchBox->loadLocalHistoryAndHotRecommendation();
  searchBox->loadSearchSuggestWithKeyword(text);
}

void MainViewController::endSearchEditing() {
  searchBox->hide();
  // A page keeps the focus that it has.
  if (!focusWidget() || focusWidget() == topContentView->searchField) setFocus();
}

// Goes straight to sendSearch, so the report that clickSearchButton asks of the popup is left out.
void MainViewController::searchBoxDidSelectWithTitle(NUVSearchBox*, const QString& title) {
  topContentView->searchField->setText(title);
  sendSearch();
}

// Only shows the title in the field while the selection moves; no search is sent yet.
void MainViewController::searchBoxSelectTitleDidChange(NUVSearchBox*, const QString& title) {
  topContentView->searchField->setText(title);
}

void MainViewController::clickSearchButton() {
  // Has to come before sendSearch, which hides the popup whose state is reported.
  searchBox->reportClickIfNeeded();
  sendSearch();
}

void MainViewController::sendSearch() {
  endSearchEditing();
  // Reported before the text is looked at, so a search with an empty field counts too.
  reportPV("mac_search");
  const QString text = withPlainBlanks(topContentView->searchField->text());
  if (text.isEmpty()) return qInfo("There is nothing to search for");
  NUVSearchDataManager::sharedManager()->addHistroyRecord(text);
  NUVNotification::asyncPostNotify(commands::kShowSearchPage,
                                   QVariantMap{{command_keys::kSearchKey, text}});
}

// Returns true only when a login window has ended with a login. False also stands for a viewer who
// was signed in before, so callers must not read it as "guest".
bool MainViewController::loginAction(const QString& jumpUrl) {
  if (UserManager::sharedInstance()->is_login) {
    showPopOver();
    return false;
  }
  if (MVJsonClient::isNetworkReachable()) return runLoginWindow(jumpUrl);
  showAlertWithMessageText("网络访问失败请稍后重试");
  return false;
}

void MainViewController::clickLoginButton() {
  reportPV("mac_login");
  loginAction();
}

void MainViewController::clickLoginButtonNotifi(const QVariant& param) {
  const bool signedIn = loginAction(MVHD_stringValueForKey(param, command_keys::kJumpUrl));
  // Without a callback in the request this is an empty function, hence the test. When there is one
  // it hears the result in each case, also when no login window was run.
  const auto callback = param.toMap().value(command_keys::kLoginCallback).value<LoginCallback>();
  if (callback) callback(signedIn);
}

void MainViewController::loginFinsih() {
  // Cleared before the login is checked, so a refresh without a login ends the waiting as well.
  isWaitForSubscribe = false;
  const UserManager* user = UserManager::sharedInstance();
  if (!user->is_login) return;
  topContentView->showUser(user->access_my_info.name, QUrl(user->access_my_info.avatar),
                           QUrl(user->vipIconURLString));
  // The pointer may have opened the card before the service had told the name.
  if (mLoginPopover && mLoginPopover->isShown()) showUserCard();
}

void MainViewController::loginOut() {
  topContentView->showGuest();
  if (mLoginPopover) mLoginPopover->close();
}

NUVPopover* MainViewController::makePopover() {
  auto* popover = new NUVPopover(this);
  popover->setOpensOnHover(true);
  popover->setNeedArrow(true);
  popover->setArrowColor(popup_look::ground());
  popover->setCornerRadius(popup_look::kRadius);
  popover->setMargin(kPopoverMargin);
  return popover;
}

// The content must be set before this, since its width decides how far the popover is shifted.
void MainViewController::showUnder(NUVPopover* popover, QWidget* button) {
  const QRect anchor(button->mapTo(window(), QPoint()), button->size());
  // It ends inside the window, which may fill the screen.
  const int right = anchor.center().x() + popover->contentViewController()->width() / 2;
  // The popover is taken to be centred under the button. With a view 1256 wide, a button centred
  // at 1200 and a content of 400, the right edge would be 1400, so the shift is -152. Centred at
  // 800 it ends at 1000, and the minimum with 0 keeps it in place.
  popover->setXOffset(std::min(0, width() - kPopoverMargin.width() - right));
  popover->showRelativeToRect(anchor, button, NUVPopover::PreferredEdge::Below);
}

void MainViewController::showPopOver() {
  // A command may ask for the card while the main window is hidden, and there would be no button
  // on the screen to hang it from.
  if (!UserManager::sharedInstance()->is_login || !isVisible()) return;
  if (!mLoginPopover) mLoginPopover = makePopover();
  if (!mLoginPopover->isShown()) showUserCard();
}

void MainViewController::showUserCard() {
  // A new card for each showing, so that it is built from the present user; the record popover
  // keeps its one content instead.
  auto* card = new UserInfoViewController;
  new PopupShadow(card, this, &NUVPopover::onScreen);
  mLoginPopover->setContentViewController(card);
  showUnder(mLoginPopover, topContentView->loginedButton);
}

void MainViewController::clickPlayRecord() {
  if (!mRecordPopover) {
    mRecordPopover = makePopover();
    mPlayRecordVC = new RecordViewController;
    mPlayRecordVC->setPopoverDegelate(mRecordPopover);
    mRecordPopover->setContentViewController(mPlayRecordVC);
    new PopupShadow(mPlayRecordVC, this, &NUVPopover::onScreen);
  }
  // The pointer may enter the button again while the popover is open. That must neither count as
  // another visit nor load the list anew.
  if (mRecordPopover->isShown()) return;
  reportPV("mac_history");
  mPlayRecordVC->reloadPlayLogData();
  showUnder(mRecordPopover, topContentView->playRecord);
}

void MainViewController::hideRecordPopover() {
  if (mRecordPopover && mRecordPopover->isShown()) mRecordPopover->close();
}

void MainViewController::clickSubscribeButton() {
  reportPV("mac_subscribe");
  NUVNotification::asyncPostNotify(commands::kShowSubscribePage);
}

void MainViewController::clickSubscribeButton(QWidget*) {
  if (UserManager::sharedInstance()->is_login) return clickSubscribeButton();
  // Set after the login window has returned, so a loginFinsih that ran in the meantime does not
  // clear it.
  isWaitForSubscribe = loginAction();
}

void MainViewController::clickDownloadButton() {
  reportPV("mac_title_download");
  NUVNotification::asyncPostNotify(commands::kShowDownloadPage);
}

void MainViewController::clickRefreshButton() {
  reportPV("mac_refresh");
  NUVNotification::asyncPostNotify(commands::kRefreshCurrentPage);
}

void MainViewController::showDownloadTaskNum(const QVariant& param) {
  topContentView->downloadButton->notifNum(MVHD_intValueForKey(param, command_keys::kNum));
}

void MainViewController::ShowVipCenter(const QVariant& query) {
  const QString page = serviceUrl(services::kMembershipCentre, "/");
  // The text of the command is the query without its question mark: "a=1" gives the page followed
  // by "?a=1", and anything that is no text opens the plain page.
  UserManager::goMirvoUrl(isText(query) ? page + '?' + query.toString() : page, true);
}

void MainViewController::LiveShow(const QVariant& param) {
  const QString url = MVHD_stringValueForKey(param, command_keys::kLiveShowUrl);
  // Only the null text is left out; a link that is there but empty is still reported.
  if (!url.isNull()) ReportLiveShowVV(url);
}

void MainViewController::ReportLiveShowVV(const QString& url) {
  reportPV(
      QStringList{"mvmac_live_show", QString::fromStdString(SystemInfor::appVersion()), url}.join(
          '_'));
}

QString MainViewController::addFromQuilo(const QString& url) {
  // The sign before "from=" is part of the test, so "?xfrom=1" does not count as marked. "u"
  // becomes "u?from=quilo", "u?b=1" becomes "u?b=1&from=quilo", and a second call changes nothing.
  if (url.contains("?from=") || url.contains("&from=")) return url;
  return url + (url.contains('?') ? '&' : '?') + "from=quilo";
}

void MainViewController::goOutByFid(const QString& playlistId) {
  // Captures nothing, so the answer may come when no main view is left. A playlist without a link
  // opens nothing.
  const auto openLink = [](const QVariantMap& playlist) {
    const QString link = MVHD_stringValueForKey(playlist, "link");
    if (!link.isNull()) UserManager::goMirvoUrl(link, true);
  };
  MirvoOpenApi_V3::sharedClient()->openapiPlaylistsShow(playlistId, openLink, nullptr);
}
