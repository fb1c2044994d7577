/*
 * Lays out the bar of controls at the top of the main window and switches it between a guest and a
 * signed-in user. The constructor dresses the controls, pins them and ends in showGuest; showUser
 * and showGuest can then alternate freely. The buttons hang in a chain from the right edge, so a
 * change in the width of loginTextButton shifts those to its left. That is why both switches, like
 * a resize, end in placeSearch, which fits the search field into what remains. The pictures of a
 * user arrive later, and only while mPictureLoads lives.
 */
#include "app/MainCenter/main_window/top_bar.h"

#include <QBoxLayout>
#include <QDragEnterEvent>
#include <QMimeData>

#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/containers/round_avatar.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/MainCenter/main_window/window_chrome.h"
#include "app/UserCenter/login_windows/user_card.h"
#include "app/kit/images.h"
#include "app/kit/pin_layout.h"

namespace {

// Also the left limit of the search field, which may cover the logo in a narrow window but not the
// window's own buttons.
constexpr int kLogoLeft = 92;
constexpr int kSearchWidth = 360;
constexpr int kSearchRadius = 10;
constexpr int kLongestSearch = 200;  // letters; servers refuse very long addresses
constexpr int kButtonSize = 32;
constexpr int kButtonGap = 12;
constexpr int kLoginTextWidth = 34;  // The membership icon takes its place.
constexpr char kLoginTitle[] = "登录";

// Leaves dropped files to the window. A file manager offers their addresses as text too.
class SearchField : public MVInputField {
 public:
  using MVInputField::MVInputField;

 private:
  // Qt offers an ignored drag to the parent widgets, which is how a file reaches the window. One
  // local file among the addresses is enough; a web link or plain text still goes into the field.
  void dragEnterEvent(QDragEnterEvent* event) override {
    const bool hasFile = std::ranges::any_of(event->mimeData()->urls(), &QUrl::isLocalFile);
    hasFile ? event->ignore() : MVInputField::dragEnterEvent(event);
  }
};

// One picture for the three states, so that after a change of avatar none of them still shows the
// former one.
void setImages(MyCustomButton* button, const QPixmap& image) {
  button->setNormalImage(image);
  button->setCoverImage(image);
  button->setHighLightedImage(image);
}

}  // namespace

// backView is made first and so lies under its siblings: it gets the mouse only where no control
// covers it. searchBackingView has to precede the field and the button that it holds.
TopBar::TopBar(QWidget* parent)
    : MVView(parent),
      backView(new MVBackView(this)),
      logoLabel(new ImageTextFiled(this)),
      searchBackingView(new MVView(this)),
      searchField(new SearchField(searchBackingView)),
      searchButton(new ChannelButton(searchBackingView)),
      subscirbeButton(new ChannelButton(this)),
      downloadButton(new ChannelButton(this)),
      playRecord(new MyCustomButton(this)),
      refreshButton(new MyCustomButton(this)),
      loginedButton(new MyCustomButton(this)),
      vipIconImageView(new QLabel(this)),
      loginTextButton(new MVButton(this)),
      menuButton(new MyCustomButton(this)),
      mPins(new kit::PinLayout(this)) {
  const MVColorManager* colors = MVColorManager::sharedManager();
  setBackgroundColor(colors->searchBackgroundColor());  // shows as the line under the bar
  backView->backGroundColor = colors->mainBackgroundColor();
  logoLabel->setBackImage(kit::image("mirvoLogo"));
  logoLabel->setFixedSize(logoLabel->backImage().deviceIndependentSize().toSize());
  // Lets a press on the logo through to backView, so the window can be dragged there too.
  logoLabel->setAttribute(Qt::WA_TransparentForMouseEvents);
  dressButtons();
  dressSearch();
  // Has to come before showGuest, which changes the width of a pinned button and then reads where
  // the chain ends.
  layOut();
  showGuest();
}

void TopBar::dressButtons() {
  const struct {
    MyCustomButton* button;
    const char* image;
    const char* toolTip;
  } looks[] = {
      {searchButton, "searchBtn", "搜索"},     {subscirbeButton, "subscribeBtn", "订阅"},
      {downloadButton, "downloadBtn", "下载"}, {playRecord, "playRecordBtn", "记录"},
      {refreshButton, "refreshBtn", "刷新"},   {loginedButton, "userLoginBtn", kLoginTitle},
      {menuButton, "menuBtn", "菜单"}};
  for (const auto& look : looks) {
    setImages(look.button, kit::image(look.image));
    look.button->setToolTip(look.toolTip);
    look.button->setAccessibleName(look.toolTip);
    look.button->setFixedSize(kButtonSize, kButtonSize);
    look.button->setCursor(Qt::PointingHandCursor);
    look.button->setFocusPolicy(Qt::TabFocus);
  }
  // Has to follow the loop, which gives this button TabFocus like the others.
  searchButton->setFocusPolicy(Qt::NoFocus);  // Return in the field does the same.
  searchButton->bindId = "search";
  subscirbeButton->bindId = "subsribe";
  downloadButton->bindId = "download";

  const MVColorManager* colors = MVColorManager::sharedManager();
  loginTextButton->setFocusPolicy(Qt::NoFocus);  // The avatar beside it does the same.
  loginTextButton->setOverCursor(QCursor(Qt::PointingHandCursor));
  loginTextButton->setNormalColor(colors->channelNormalTitleColor());
  loginTextButton->setTitle(kLoginTitle);
  loginTextButton->setHoverColor(colors->channelSelectedTitleColor());
}

void TopBar::dressSearch() {
  const MVColorManager* colors = MVColorManager::sharedManager();
  searchBackingView->setBackgroundColor(colors->searchBackgroundColor());
  searchBackingView->setCornerRadius(kSearchRadius);
  // The rounded ground is drawn by searchBackingView, so the field shows neither a frame nor a
  // ground of its own.
  searchField->setFrame(false);
  searchField->setMaxLength(kLongestSearch);
  searchField->setAutoFillBackground(false);
  searchField->setFont(NUVFontManeger::sharedInstance()->fontPingfangRegular12());
  searchField->setPlaceholderText("搜索电影、剧集、综艺");
  searchField->setAccessibleName(searchField->placeholderText());

  auto* row = new QHBoxLayout(searchBackingView);
  row->setContentsMargins(14, 0, 4, 0);
  row->addWidget(searchField);
  row->addWidget(searchButton);
}

void TopBar::layOut() {
  using kit::Edge;
  mPins->pin(backView).left().top().right().bottom(1);
  mPins->pin(logoLabel).left(kLogoLeft).centerY();
  mPins->pin(searchBackingView).center().width(kSearchWidth).height(kButtonSize);

  // The chain starts here and runs leftwards: menu, login text, avatar, then refresh, record,
  // download and subscribe. A button added to it must be pinned to its right neighbour, and
  // placeSearch must measure from the leftmost one.
  mPins->pin(menuButton).right(kButtonGap).centerY();
  mPins->pin(loginTextButton)
      .to(Edge::Right, menuButton, Edge::Left, -kButtonGap / 2)
      .centerY()
      .height(kButtonSize);
  // Lies over the place of loginTextButton, so only one of the two is shown at a time.
  mPins->pin(vipIconImageView)
      .to(Edge::Left, loginTextButton, Edge::Left, kButtonGap / 2)
      .centerY();
  mPins->pin(loginedButton).to(Edge::Right, loginTextButton, Edge::Left).centerY();
  const QWidget* next = loginedButton;
  for (QWidget* button :
       QList<QWidget*>{refreshButton, playRecord, downloadButton, subscirbeButton}) {
    mPins->pin(button).to(Edge::Right, next, Edge::Left, -kButtonGap).centerY();
    next = button;
  }
}

void TopBar::resizeEvent(QResizeEvent*) { placeSearch(); }

// In a narrow window the search field makes way for the buttons, and is narrower itself where it
// would reach those of the window.
void TopBar::placeSearch() {
  // The pins must have taken effect before x() is read, or it would be the button's place at the
  // former width.
  mPins->activate();
  const int right = subscirbeButton->x() - kButtonGap;
  // With the bar 900 wide and subscirbeButton at 608, right is 596, the length 360 and the shift
  // 596 - 630 = -34, so the field ends at 596. With the bar 704 wide and right at 400, the length
  // shrinks to 308 and the field spans 92 to 400. If right is below 92, the length is 0.
  const int length = std::clamp(right - kLogoLeft, 0, kSearchWidth);
  mPins->pin(searchBackingView).centerX(std::min(0, right - (width() + length) / 2)).width(length);
  mPins->activate();  // The popup under the field looks where it is.
}

// loginTextButton keeps its pins while hidden, and the avatar hangs on its left edge, so its width
// is the room kept. Without text or badge, 6 pixels here and the 6 before the menu button make up
// the usual gap of 12.
void TopBar::keepRoomBesideAvatar(bool keep) {
  mPins->pin(loginTextButton).width(keep ? kLoginTextWidth : kButtonGap / 2);
  placeSearch();
}

void TopBar::showUser(const QString& name, const QUrl& avatar, const QUrl& vipIcon) {
  // Replaced before the new loads begin, so a late picture of the former user cannot overwrite the
  // new one.
  mPictureLoads = std::make_unique<QObject>();
  if (!name.isEmpty()) setPlainToolTip(loginTextButton, name);
  loginTextButton->hide();
  loginedButton->setToolTip({});
  loginedButton->setAccessibleName(name.isEmpty() ? "账户" : name);
  // An empty address is not valid, so a user without one gets no badge and the avatar moves up to
  // the menu button.
  vipIconImageView->setVisible(vipIcon.isValid());
  keepRoomBesideAvatar(vipIcon.isValid());
  kit::loadImage(vipIcon, mPictureLoads.get(), [this](const QImage& picture, const QByteArray&) {
    vipIconImageView->setPixmap(memberBadge(picture));
  });
  kit::loadImage(avatar, mPictureLoads.get(), [this](const QImage& picture, const QByteArray&) {
    // If the picture could not be read, the one already shown stays, which after showGuest is the
    // plain login image.
    if (!picture.isNull()) setImages(loginedButton, roundAvatar(picture, kButtonSize));
  });
}

void TopBar::showGuest() {
  // Dropped first, or an avatar still on its way would replace the guest's image after signing
  // out.
  mPictureLoads.reset();
  setPlainToolTip(loginTextButton, kLoginTitle);
  loginedButton->setToolTip(kLoginTitle);
  loginedButton->setAccessibleName(kLoginTitle);
  loginTextButton->show();
  keepRoomBesideAvatar(true);
  vipIconImageView->hide();
  setImages(loginedButton, kit::image("userLoginBtn"));
}
