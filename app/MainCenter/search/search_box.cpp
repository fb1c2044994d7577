#include "app/MainCenter/search/search_box.h"

#include <QKeyEvent>

#include <utility>

#include "app/ComponentCenter/analytics/analytics.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/popup_look.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/MainCenter/search/search_data.h"
#include "app/MainCenter/search/word_table.h"
#include "app/kit/pin_layout.h"

namespace {

constexpr int kGapAbove = 10;
constexpr int kTableInset = 10;
constexpr int kTitleLeft = 22;
constexpr int kTitleHeight = 32;
constexpr int kHeightWithHistory = 398;
constexpr int kHeightWithoutHistory = 373;
constexpr int kSuggestionPadding = 5;
constexpr int kMostHotWords = 10;
constexpr int kMostSuggestions = 30;

constexpr int kHistoryButtonHeight = 32;
constexpr int kHistoryButtonIndent = 12;
constexpr int kHistoryPadding = 37;
constexpr int kHistoryBottom = 8;
constexpr int kFirstTag = 1000;

constexpr char kPageName[] = "page_nuv_xobox";
constexpr char kPageSpm[] = "a2h7l.xobox";
constexpr char kTyped[] = "moren";
constexpr char kSuggested[] = "lianxiangci";
constexpr char kHot[] = "resouci";
constexpr char kFromHistory[] = "lishici";

QString spmOf(const char* kind, const QString& word) {
  return QStringList{kPageSpm, kind, word}.join('.');
}

void reportExposure(const char* kind, const QString& word) {
  MirvoMacAnalytics::sharedInstance()->reportExposure(kPageName, spmOf(kind, word));
}

kit::PinLayout* addTitle(const QString& text, QWidget* area) {
  auto* title = new MVTextField(text, area);
  title->setFont(NUVFontManeger::sharedInstance()->fontPingfangRegular12());
  title->setTextColor(MVColorManager::sharedManager()->searchTextColor());
  auto* pins = new kit::PinLayout(area);
  pins->pin(title).left(kTitleLeft).top().height(kTitleHeight);
  return pins;
}

}  // namespace

NUVSearchBox::NUVSearchBox(QWidget* parent)
    : BlockMouseEventView(parent),
      mHistoryContentView(new QWidget(this)),
      mTableViewContentView(new QWidget(this)),
      mHotSearchTableView(new WordTable(true, mTableViewContentView)),
      mAssociationTableView(new WordTable(false, this)),
      mMonitor({QEvent::KeyPress, QEvent::MouseMove},
               [this](QWindow*, QEvent* event) { return handleEvent(*event); }) {
  QWidget::hide();
  initUI();
  showFace(false);
  for (WordTable* table : {mHotSearchTableView, mAssociationTableView}) {
    connect(table, &WordTable::selectionChanged, this, &NUVSearchBox::tableViewSelectionDidChange);
  }
}

void NUVSearchBox::initUI() {
  const MVColorManager* colors = MVColorManager::sharedManager();
  setBackgroundColor(popup_look::ground());
  setBorder(popup_look::line(), 1);
  setCornerRadius(popup_look::kRadius);

  auto* clear = new MVButton(mHistoryContentView);
  clear->setFont(NUVFontManeger::sharedInstance()->fontPingfangRegular12());
  clear->setNormalColor(colors->searchTextColor());
  clear->setTitle("清空");
  clear->setHoverColor(colors->channelSelectedTitleColor());
  clear->setFocusPolicy(Qt::NoFocus);
  connect(clear, &QAbstractButton::clicked, this, &NUVSearchBox::clearSearchHistory);
  addTitle("搜索历史", mHistoryContentView)
      ->pin(clear)
      .right(kTableInset)
      .top()
      .width(48)
      .height(kTitleHeight);

  addTitle("热门搜索", mTableViewContentView)
      ->pin(mHotSearchTableView)
      .top(kTitleHeight)
      .left(kTableInset)
      .right(kTableInset)
      .bottom(1);
}

void NUVSearchBox::showRelativeWithView(QWidget* relativeView, QWidget* containerView) {
  mRelativeView = relativeView;
  if (isShowing()) return;
  if (!parentWidget()) setParent(containerView);
  followRelativeView();
  show();
  raise();
  mShouldReportExposure = true;
  MirvoMacAnalytics::sharedInstance()->collectSPMPageStart(this, kPageName, {}, {});
}

void NUVSearchBox::hide() {
  if (isHidden()) return;
  MirvoMacAnalytics::sharedInstance()->collectSPMPageEnd(this, kPageName, {},
                                                         {{"spm-cnt", kPageSpm}});
  selecteHistoryButtonAtIndex(-1);
  mIsSelecting = false;
  QWidget::hide();
  currentSearchWord = "";
  mAwaitedKeyword.clear();
  mHotSearchTableView->selectRow(-1);
}

bool NUVSearchBox::handleEvent(const QEvent& event) {
  if (!isVisible()) return false;
  if (event.type() == QEvent::MouseMove) {
    const QPointF pointer = static_cast<const QMouseEvent&>(event).globalPosition();
    if (rect().contains(mapFromGlobal(pointer).toPoint())) mIsSelecting = false;
    return false;
  }
  if (!isActiveWindow()) return false;  // The play window has its own use for these keys.
  const int key = static_cast<const QKeyEvent&>(event).key();
  if (key == Qt::Key_Down) selectNext();
  if (key == Qt::Key_Up) selectPrevious();
  return key == Qt::Key_Down || key == Qt::Key_Up;
}

void NUVSearchBox::showFace(bool suggestions) {
  mIsSearchingAssociate = suggestions;
  mAssociationTableView->setVisible(suggestions);
  mHistoryContentView->setVisible(!suggestions);
  mTableViewContentView->setVisible(!suggestions);
}

void NUVSearchBox::changeBoxFrameWithHeight(int boxHeight) {
  if (!mRelativeView || !parentWidget()) return;
  const QPoint corner = mRelativeView->mapToGlobal(QPoint(0, mRelativeView->height() + kGapAbove));
  setGeometry({parentWidget()->mapFromGlobal(corner), QSize(mRelativeView->width(), boxHeight)});
  const int historyHeight = mHistoryContentView->height();
  mHistoryContentView->resize(width(), historyHeight);
  mTableViewContentView->setGeometry(rect().adjusted(0, historyHeight, 0, 0));
  mAssociationTableView->setGeometry(
      rect().adjusted(kTableInset, kSuggestionPadding - 2, -kTableInset, -2));
}

QStringList NUVSearchBox::hotResultArray() const { return mHotSearchTableView->words(); }

QStringList NUVSearchBox::associationResult() const { return mAssociationTableView->words(); }

void NUVSearchBox::loadLocalHistoryAndHotRecommendation() {
  mAwaitedKeyword.clear();
  showFace(false);
  loadLocalHistory();
  NUVSearchViewModel::requestHotSearchWithCompletion(
      [self = QPointer(this)](const QStringList& words) {
        if (self) self->showHotWords(words);
      });
}

void NUVSearchBox::showHotWords(const QStringList& words) {
  // The same words again must not take the selection away.
  const QStringList shown = words.mid(0, kMostHotWords);
  if (shown != hotResultArray()) {
    mHotSearchTableView->setWords(shown);
    if (!mIsSearchingAssociate) fitHistoryFace();
  }
  if (!std::exchange(mShouldReportExposure, false)) return;
  if (!mHistoryResult.isEmpty()) reportExposure(kFromHistory, "default");
  if (!words.isEmpty()) reportExposure(kHot, "default");
}

void NUVSearchBox::clearSearchHistory() {
  NUVSearchDataManager::sharedManager()->removeAll();
  loadLocalHistory();
}

void NUVSearchBox::loadLocalHistory() {
  mHistoryResult = NUVSearchDataManager::sharedManager()->historyRecords();
  const int rows = static_cast<int>(mHistoryResult.size() + 1) / 2;
  mHistoryContentView->resize(width(),
                              rows == 0 ? 1 : kHistoryPadding + rows * kHistoryButtonHeight);
  fitHistoryFace();

  for (CMSChannelButton* button : std::exchange(mButtonArray, {})) {
    button->hide();
    button->deleteLater();
  }
  mSelectingIndex = -1;
  for (int index = 0; index < mHistoryResult.size(); ++index)
    mButtonArray.append(makeHistoryButton(index));
}

// Until there are hot words, the box ends below the history.
void NUVSearchBox::fitHistoryFace() {
  const bool hasHistory = !mHistoryResult.isEmpty();
  if (!hotResultArray().isEmpty())
    return changeBoxFrameWithHeight(hasHistory ? kHeightWithHistory : kHeightWithoutHistory);
  changeBoxFrameWithHeight(hasHistory ? mHistoryContentView->height() : 0);
}

CMSChannelButton* NUVSearchBox::makeHistoryButton(int index) {
  const MVColorManager* colors = MVColorManager::sharedManager();
  auto* button = new CMSChannelButton(mHistoryContentView);
  constexpr int kInset = kTitleLeft - kHistoryButtonIndent;
  const int columnWidth = width() / 2 - kInset;
  button->setGeometry(kInset + index % 2 * columnWidth,
                      kHistoryPadding - kHistoryBottom + index / 2 * kHistoryButtonHeight,
                      columnWidth, kHistoryButtonHeight);
  button->setTitle(mHistoryResult[index]);
  setPlainToolTip(button, mHistoryResult[index]);
  button->tag = kFirstTag + index;
  button->normalFont = NUVFontManeger::sharedInstance()->fontPingfangRegular12();
  button->midTextAlignment = false;
  button->titlePositionOffsetX = -3;  // in line with the area's title
  button->setChangeCursorWhenHover(true);
  button->normalTextColor = button->selectedTextColor = colors->channelNormalTitleColor();
  button->hoverColor = colors->channelSelectedTitleColor();
  button->normalBackgroundColor = Qt::transparent;
  button->selectedBackgroundColor = colors->channelSelectedBackgroundColor();
  connect(button, &QAbstractButton::clicked, this, [this, index] { historyButtonClicked(index); });
  button->show();
  return button;
}

void NUVSearchBox::loadSearchSuggestWithKeyword(const QString& keyword) {
  if (keyword.isNull()) return;
  currentSearchWord = mAwaitedKeyword = keyword;
  NUVSearchViewModel::requestSuggestWithKeyWord(
      keyword, [self = QPointer(this), keyword](const QStringList& words) {
        if (self && !self->mAwaitedKeyword.isNull() && self->mAwaitedKeyword == keyword)
          self->showSuggestions(words);
      });
}

void NUVSearchBox::showSuggestions(const QStringList& words) {
  if (words.isEmpty()) return loadLocalHistoryAndHotRecommendation();
  showFace(true);
  mAssociationTableView->setWords(words.mid(0, kMostSuggestions));
  changeBoxFrameWithHeight(static_cast<int>(associationResult().size()) * WordTable::kRowPitch +
                           kSuggestionPadding);
  if (std::exchange(mShouldReportExposure, false)) reportExposure(kSuggested, currentSearchWord);
}

void NUVSearchBox::selectNext() {
  mIsSelecting = true;
  if (mIsSearchingAssociate) {
    const int next = mAssociationTableView->selectedRow() + 1;
    mAssociationTableView->selectRow(next <= mAssociationTableView->lastVisibleRow() ? next : 0);
  } else {
    selectNextInHistoryFace();
  }
  sendTitleChagnedDelegate();
}

void NUVSearchBox::selectNextInHistoryFace() {
  WordTable& hot = *mHotSearchTableView;
  const int row = hot.selectedRow();
  if (row >= 0 && row < hot.lastVisibleRow()) return hot.selectRow(row + 1);
  const int next = row >= 0 ? 0 : mSelectingIndex + 1;
  const bool inHistory = next < mButtonArray.size();
  selecteHistoryButtonAtIndex(inHistory ? next : -1);
  hot.selectRow(inHistory ? -1 : 0);
}

void NUVSearchBox::selectPrevious() {
  mIsSelecting = true;
  if (mIsSearchingAssociate) {
    const int row = mAssociationTableView->selectedRow();
    mAssociationTableView->selectRow(row > 0 ? row - 1 : mAssociationTableView->lastVisibleRow());
  } else {
    selectPreviousInHistoryFace();
  }
  sendTitleChagnedDelegate();
}

void NUVSearchBox::selectPreviousInHistoryFace() {
  WordTable& hot = *mHotSearchTableView;
  const int row = hot.selectedRow();
  if (row < 0 && mSelectingIndex > 0) return selecteHistoryButtonAtIndex(mSelectingIndex - 1);
  selecteHistoryButtonAtIndex(row == 0 ? static_cast<int>(mButtonArray.size()) - 1 : -1);
  hot.selectRow(row < 0 ? hot.lastVisibleRow() : row - 1);
}

void NUVSearchBox::selecteHistoryButtonAtIndex(int index) {
  mSelectingIndex = index;
  for (CMSChannelButton* button : std::as_const(mButtonArray))
    button->setSelected(button->tag % kFirstTag == index);
}

QString NUVSearchBox::selectedTitle() const {
  if (mIsSearchingAssociate) return mAssociationTableView->selectedWord();
  const QString hotWord = mHotSearchTableView->selectedWord();
  return hotWord.isNull() ? mHistoryResult.value(mSelectingIndex) : hotWord;
}

void NUVSearchBox::sendTitleChagnedDelegate() {
  const QString title = selectedTitle();
  if (delegate && !title.isNull()) delegate->searchBoxSelectTitleDidChange(this, title);
}

void NUVSearchBox::historyButtonClicked(int index) {
  const QString title = mHistoryResult[index];
  selecteHistoryButtonAtIndex(-1);
  currentSearchWord = title;
  reportClickWithDefault(false, false);
  if (delegate) delegate->searchBoxDidSelectWithTitle(this, title);
}

void NUVSearchBox::tableViewSelectionDidChange(int row) {
  if (mIsSelecting || row < 0) return;
  const QString title = selectedTitle();
  if (delegate) delegate->searchBoxDidSelectWithTitle(this, title);
  currentSearchWord = title;
  reportClickWithDefault(false, true);
}

void NUVSearchBox::reportClickIfNeeded() {
  if (!mIsSelecting) return reportClickWithDefault(true, false);
  if (selectedTitle().isNull()) return;
  currentSearchWord = selectedTitle();
  reportClickWithDefault(false, mHotSearchTableView->selectedRow() >= 0);
}

void NUVSearchBox::reportClickWithDefault(bool isDefault, bool isHotSearch) {
  if (currentSearchWord.isEmpty()) return;
  const char* kind = isHotSearch ? kHot : kFromHistory;
  if (mIsSearchingAssociate) kind = kSuggested;
  const QString spm = spmOf(isDefault ? kTyped : kind, currentSearchWord);
  MirvoMacAnalytics::sharedInstance()->reportControlClick(kPageName, spm, spm);
}
