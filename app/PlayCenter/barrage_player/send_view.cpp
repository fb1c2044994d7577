/*
 * Draws the bar in which the viewer writes a comment, picks its position and colour, and sends it.
 * BarrageSendView builds the field and two groups of buttons, and pairs each button with the value
 * that goes out with a comment. BarrageSendViewController listens to the clicks and the Enter key,
 * checks the text, and passes it to the delegate with the two chosen values. It also saves each
 * choice, which the next view restores when it is built.
 */
#include "app/PlayCenter/barrage_player/send_view.h"

#include <QButtonGroup>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QPainter>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/PlayCenter/barrage_models/barrage_info.h"
#include "app/PlayCenter/barrage_models/small_records.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/images.h"

using namespace play_look;

namespace {

using Choices = QList<BarrageSendView::Choice>;

constexpr QSize kBarSize(380, 80);
constexpr QSize kSendButtonSize(64, 32);
constexpr int kMargin = 8;
constexpr int kChoiceSide = 26;
constexpr int kChoiceGap = 4;
constexpr int kGlyphSide = 18;
constexpr qreal kDotRadius = 8;
constexpr qreal kCornerRadius = 4;
constexpr int kFontSize = 14;
constexpr int kLongestComment = 40;

// The settings keep a place in this table, not a position, so moving an entry changes what a saved
// choice means: 1 is Top here. The first entry is also the fallback.
constexpr struct {
  BarragePosition position;
  kit::Icon icon;
  const char* toolTip;
} kPositions[] = {{BarragePosition::Scrolling, kit::Icon::ArrowLeft, "滚动"},
                  {BarragePosition::Top, kit::Icon::AlignTop, "顶部"},
                  {BarragePosition::Bottom, kit::Icon::AlignBottom, "底部"}};

// Order matters as in kPositions: a saved 3 brings back blue.
constexpr struct {
  MVBarrageColor::Index color;
  const char* name;
} kColors[] = {{MVBarrageColor::kWhite, "白色"},  {MVBarrageColor::kGolden, "金色"},
               {MVBarrageColor::kGreen, "绿色"},  {MVBarrageColor::kBlue, "蓝色"},
               {MVBarrageColor::kPurple, "紫色"}, {MVBarrageColor::kPink, "粉色"},
               {MVBarrageColor::kRed, "红色"},    {MVBarrageColor::kYellow, "黄色"}};

void paintGround(QPainter& painter, const QRect& rect, const QPen& border) {
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(border);
  painter.setBrush(withAlpha(kPanelGrey, 0.7));
  // A pen is centred on its path, so half a pixel is taken off each side to keep a border one
  // pixel wide inside the widget: a rect of 26 is outlined from 0.5 to 25.5.
  painter.drawRoundedRect(QRectF(rect).adjusted(0.5, 0.5, -0.5, -0.5), kCornerRadius,
                          kCornerRadius);
}

class FieldFrame : public QWidget {
 public:
  using QWidget::QWidget;

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    paintGround(painter, rect(), QPen(Qt::white));
  }
};

// A glyph, or else a dot of its colour; framed while it is chosen.
class ChoiceButton : public QAbstractButton {
 public:
  ChoiceButton(QButtonGroup* group, const QPixmap& glyph, const QColor& dot)
      : mGlyph(glyph), mDot(dot) {
    setCheckable(true);
    // A click leaves the focus where it is, so the viewer can change the colour and go on typing.
    setFocusPolicy(Qt::TabFocus);
    setCursor(Qt::PointingHandCursor);
    setFixedSize(kChoiceSide, kChoiceSide);
    // A button group is exclusive by default: checking one button releases the one before. The
    // group does not own its buttons.
    group->addButton(this);
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    paintGround(painter, rect(), isChecked() ? QPen(Qt::white) : QPen(Qt::NoPen));
    // (26 - 18) / 2 = 4 points on each side centre the glyph.
    constexpr int kInset = (kChoiceSide - kGlyphSide) / 2;
    if (!mGlyph.isNull()) return painter.drawPixmap(kInset, kInset, mGlyph);
    painter.setPen(Qt::NoPen);
    painter.setBrush(mDot);
    painter.drawEllipse(QRectF(rect()).center(), kDotRadius, kDotRadius);
  }

 private:
  const QPixmap mGlyph;
  const QColor mDot;
};

// Gives -1 for a button that is not in the list.
int indexIn(const Choices& choices, const QAbstractButton* button) {
  const auto choice = std::ranges::find(choices, button, &BarrageSendView::Choice::button);
  return choice == choices.end() ? -1 : static_cast<int>(choice - choices.begin());
}

// One button has to be checked, or the search ends past the list and there is no tag to read.
// restore() checks the first one, and the exclusive group keeps one checked from then on.
qint64 chosenTag(const Choices& choices) {
  return std::ranges::find_if(choices, [](auto& choice) { return choice.button->isChecked(); })
      ->tag;
}

void restore(const Choices& choices, const char* key) {
  const int index = MVHD_asInt(THDataManager::sharedManager()->exportWithObjectForKey(key));
  // An index outside the list falls back to the first choice, as 8 does with eight colours. The
  // list must not be empty, because first() is evaluated either way.
  choices.value(index, choices.first()).button->setChecked(true);
}

// Line breaks stay.
QString withoutOuterBlanks(QStringView text) {
  // The category takes in more than the plain space, such as the full-width one of Chinese input.
  // Line breaks belong to another category.
  const auto isBlank = [](QChar character) {
    return character == '\t' || character.category() == QChar::Separator_Space;
  };
  while (!text.isEmpty() && isBlank(text.first())) text = text.mid(1);
  while (!text.isEmpty() && isBlank(text.last())) text.chop(1);
  return text.toString();
}

// Null means that the text may go out. The login is tested first, so a viewer who is not logged in
// is told that before anything about the text.
const char* refusalOf(const QString& text) {
  if (!UserManager::sharedInstance()->is_login) return "亲~请先登录后发送弹幕哦";
  if (text.isEmpty()) return "亲~请先添加弹幕内容";
  // Exactly 40 passes. size() counts UTF-16 units, so an emoji that takes a surrogate pair counts
  // as two.
  return text.size() > kLongestComment ? "亲~你的弹幕太长了,最多40字哦" : nullptr;
}

}  // namespace

// The frame is the field's parent, so backview has to stay declared before barrageTextField.
// initData goes first because initUI lays out and restores the buttons it makes.
BarrageSendView::BarrageSendView(QWidget* parent)
    : QWidget(parent),
      backview(new FieldFrame(this)),
      barrageTextField(new QLineEdit(backview)),
      barrageSendBtn(makeFilledButton(this, "发送", kHighlightBlue, [] {})) {
  initData();
  initUI();
}

void BarrageSendView::initData() {
  auto* positions = new QButtonGroup(this);
  for (const auto& [position, icon, toolTip] : kPositions) {
    // Made without a parent; the view becomes it when initUI adds the layouts.
    auto* button = new ChoiceButton(positions, kit::icon(icon, Qt::white, kGlyphSide), {});
    button->setToolTip(toolTip);
    button->setAccessibleName(toolTip);
    posArray.append({button, static_cast<int>(position)});
  }
  // A group of its own, so that picking a colour does not release the position.
  auto* colors = new QButtonGroup(this);
  for (const auto& [color, name] : kColors) {
    auto* button = new ChoiceButton(colors, {}, MVBarrageColor::colorAtIndex(color));
    button->setAccessibleName(name);
    colorArray.append({button, MVBarrageColor::colorValueAtIndex(color)});
  }
}

void BarrageSendView::initUI() {
  QPalette look = barrageTextField->palette();
  // Lets the ground painted by FieldFrame show through the field.
  look.setColor(QPalette::Base, Qt::transparent);
  look.setColor(QPalette::Text, Qt::white);
  look.setColor(QPalette::PlaceholderText, white(0.6));
  barrageTextField->setPalette(look);
  barrageTextField->setFrame(false);
  barrageTextField->setFont(mv_pingfangRegularFontWithSize(kFontSize));
  barrageTextField->setPlaceholderText("发条弹幕吧");
  barrageTextField->setAccessibleName(barrageTextField->placeholderText());
  barrageSendBtn->setFixedSize(kSendButtonSize);
  backview->setFixedHeight(kSendButtonSize.height());
  auto* inFrame = new QHBoxLayout(backview);
  inFrame->setContentsMargins(kMargin, 0, kMargin, 0);
  inFrame->addWidget(barrageTextField);

  auto* entry = new QHBoxLayout;
  entry->addWidget(backview, 1);
  entry->addWidget(barrageSendBtn);
  auto* choices = new QHBoxLayout;
  choices->setSpacing(kChoiceGap);
  for (const Choice& choice : posArray) choices->addWidget(choice.button);
  // Takes up the spare width, which keeps the positions at the left and the colours at the right.
  choices->addStretch();
  for (const Choice& choice : colorArray) choices->addWidget(choice.button);
  auto* rows = new QVBoxLayout(this);
  rows->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
  rows->addLayout(entry);
  rows->addLayout(choices);

  // setChecked does not emit buttonClicked, so restoring a choice does not save it again.
  restore(posArray, settings_keys::BarragePos);
  restore(colorArray, settings_keys::BarrageColor);
}

bool BarrageSendView::isEditing() const { return barrageTextField->hasFocus(); }

void BarrageSendView::activeEditing() { barrageTextField->setFocus(); }

QString BarrageSendView::barrageStr() const { return barrageTextField->text(); }

void BarrageSendView::cleanBarrageEdit() { barrageTextField->clear(); }

void BarrageSendView::takeBack(const QString& text) {
  if (barrageStr().isEmpty()) barrageTextField->setText(text);
}

int BarrageSendView::posIndex(const QAbstractButton* button) const {
  return indexIn(posArray, button);
}

int BarrageSendView::colorIndex(const QAbstractButton* button) const {
  return indexIn(colorArray, button);
}

qint64 BarrageSendView::posValue() const { return chosenTag(posArray); }

qint64 BarrageSendView::colorValue() const { return chosenTag(colorArray); }

void BarrageSendView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  kit::Layer{.background = kMessageGround, .cornerRadius = kPopUpRadius}.paint(painter, rect());
}

BarrageSendViewController::BarrageSendViewController(QWidget* parent)
    : QWidget(parent), bsView(new BarrageSendView(this)) {
  setFixedSize(kBarSize);
  bsView->resize(kBarSize);
  connect(bsView->barrageSendBtn, &QAbstractButton::clicked, this, [this] { sendBarrage(); });
  connect(bsView->barrageTextField, &QLineEdit::returnPressed, this, [this] { barragOnEnter(); });
  // The view keeps no pointer to its groups, so each is reached through its first button.
  connect(bsView->posArray.first().button->group(), &QButtonGroup::buttonClicked, this,
          &BarrageSendViewController::positionBtnClick);
  connect(bsView->colorArray.first().button->group(), &QButtonGroup::buttonClicked, this,
          &BarrageSendViewController::colorBtnClick);
}

void BarrageSendViewController::sendBarrage() {
  const QString text = withoutOuterBlanks(bsView->barrageStr());
  if (const char* refusal = refusalOf(text)) {
    // The field is left as it is, so the viewer can correct the text.
    showAlertWithMessageText(refusal);
    return;
  }
  if (delegate) delegate->sendBarrage(text, bsView->posValue(), bsView->colorValue());
  // Does not wait for the outcome; takeBack can put the text back while the field is empty.
  bsView->cleanBarrageEdit();
}

void BarrageSendViewController::barragOnEnter() {
  // isHidden() tells of this widget alone, and can be false while a parent is hidden.
  if (!isHidden()) sendBarrage();
}

void BarrageSendViewController::positionBtnClick(QAbstractButton* button) {
  // A click through the group has checked the button already; this serves direct callers.
  button->setChecked(true);
  THDataManager::sharedManager()->importWithObject(bsView->posIndex(button),
                                                   settings_keys::BarragePos);
}

void BarrageSendViewController::colorBtnClick(QAbstractButton* button) {
  button->setChecked(true);
  THDataManager::sharedManager()->importWithObject(bsView->colorIndex(button),
                                                   settings_keys::BarrageColor);
}
