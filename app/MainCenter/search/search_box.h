#pragma once

#include <QPointer>

#include "app/ComponentCenter/controls/views.h"
#include "app/kit/event_monitor.h"
#include "sdk/kit/weak.h"

class CMSChannelButton;
class NUVSearchBox;
class WordTable;

class NUVSearchBoxDelegate {
 public:
  // The viewer wants to search for it.
  virtual void searchBoxDidSelectWithTitle(NUVSearchBox* box, const QString& title) = 0;
  // The arrow keys have moved to it.
  virtual void searchBoxSelectTitleDidChange(NUVSearchBox* box, const QString& title) = 0;

 protected:
  ~NUVSearchBoxDelegate() = default;
};

// The popup under the search field. It shows either the history and the hot words, or suggestions.
// While it is shown it takes the Up and Down keys.
class NUVSearchBox : public BlockMouseEventView {
 public:
  explicit NUVSearchBox(QWidget* parent = nullptr);

  void showRelativeWithView(QWidget* relativeView, QWidget* containerView);
  void hide();
  bool isShowing() const { return parentWidget() && !isHidden(); }
  // After the relative view has moved.
  void followRelativeView() { changeBoxFrameWithHeight(height()); }

  void loadLocalHistoryAndHotRecommendation();
  // Only the answer to the last call of these two is shown.
  void loadSearchSuggestWithKeyword(const QString& keyword);
  void clearSearchHistory();

  void selectNext();
  void selectPrevious();
  // To be called before a search is sent from the field.
  void reportClickIfNeeded();

  QStringList historyResult() const { return mHistoryResult; }
  QStringList hotResultArray() const;
  QStringList associationResult() const;
  bool isSearchingAssociate() const { return mIsSearchingAssociate; }

  kit::Weak<NUVSearchBoxDelegate> delegate;
  QString currentSearchWord;  // what a click is reported for

 private:
  void initUI();
  bool handleEvent(const QEvent& event);
  void showFace(bool suggestions);
  void changeBoxFrameWithHeight(int boxHeight);
  void loadLocalHistory();
  void fitHistoryFace();
  CMSChannelButton* makeHistoryButton(int index);
  void showHotWords(const QStringList& words);
  void showSuggestions(const QStringList& words);

  void selectNextInHistoryFace();
  void selectPreviousInHistoryFace();
  void selecteHistoryButtonAtIndex(int index);
  QString selectedTitle() const;
  void sendTitleChagnedDelegate();
  void historyButtonClicked(int index);
  void tableViewSelectionDidChange(int row);
  void reportClickWithDefault(bool isDefault, bool isHotSearch);

  QWidget* const mHistoryContentView;
  QWidget* const mTableViewContentView;
  WordTable* const mHotSearchTableView;
  WordTable* const mAssociationTableView;
  QList<CMSChannelButton*> mButtonArray;
  QPointer<QWidget> mRelativeView;
  kit::EventMonitor mMonitor;

  QStringList mHistoryResult;
  QString mAwaitedKeyword;  // null while no suggestions are wanted
  bool mIsSearchingAssociate = false;
  bool mIsSelecting = false;  // by the keys, until the mouse moves
  int mSelectingIndex = -1;   // in the history
  bool mShouldReportExposure = false;
};
