#pragma once

#include <QPointer>
#include <QScrollArea>
#include <QTimer>
#include <QVariantAnimation>

#include "app/ComponentCenter/containers/scroller.h"
#include "sdk/kit/weak.h"

class MVScrollViewDelegate {
 public:
  virtual void scrollViewDidStartScroll(MVScrollView*) {}
  virtual void scrollViewDidLiveScroll(MVScrollView*) {}
  virtual void scrollViewDidEndScroll(MVScrollView*) {}
  // Of the horizontal position, after a resize and after an animated scroll.
  virtual void scrollViewDocumentPositionIsBeginning(MVScrollView*, bool /*isBeginning*/,
                                                     bool /*isEnd*/) {}

 protected:
  ~MVScrollViewDelegate() = default;
};

// The clear scroll view of the pages, with a thin vertical scroller. Sideways it turns page by
// page. Qt's own scroll bars stay hidden and hold the position.
class MVScrollView : public QScrollArea {
 public:
  enum class Phase { Started = 0, Live = 1, Ended = 2 };
  enum class ScrollerPosition { Left = 0, Right = 1 };

  explicit MVScrollView(QWidget* parent = nullptr);
  ~MVScrollView() override;

  // Like setWidget, but the document is not given a background.
  void setDocumentView(QWidget* document);
  QRect documentVisibleRect() const;

  void scrollToBegin() { scrollToPointWithAniamtion({0, 0}); }
  void scrollToNextPage();
  void scrollToPreviousPage();

  // Null once another view that it was placed in is gone.
  MVScroller* outerScroller() const { return mOuterScroller; }
  // The scroller still dies with this view.
  void setOuterScrollerWithPosition(ScrollerPosition position, QWidget* view);
  bool usingOuterFrame() const { return mUsingOuterFrame; }
  void setShowVerticalScroller(bool show);
  bool showVerticalScroller() const { return mShowVerticalScroller; }
  // Either way the scroller is hidden, in a shown view until the content next moves.
  void setVisible(bool visible) override;

  Phase phase() const { return mPhase; }
  bool isBeginOfDocument() const { return mIsBeginOfDocument; }
  bool isEndOfDocument() const { return mIsEndOfDocument; }

  kit::Weak<MVScrollViewDelegate> delegate;
  bool scrollToStartWhenResizing = false;
  bool disableScroll = false;  // for its users; scrolling does not ask

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void scrollContentsBy(int dx, int dy) override;

 private:
  void setScroller();
  void placeScrollerAtRightOf(QWidget* view);
  void reflectScrolledClipView();
  void contentBoundsDidChange();
  void setEndPhase();
  // Moves sideways only.
  void scrollToPointWithAniamtion(const QPoint& point);
  void updateDocumentPositionInfo();
  int pageLeft() const;

  QPointer<MVScroller> mOuterScroller;
  bool mShowVerticalScroller = true;
  bool mUsingOuterFrame = false;
  Phase mPhase = Phase::Ended;
  bool mIsBeginOfDocument = false;
  bool mIsEndOfDocument = false;
  QTimer mEndTimer;
  QVariantAnimation mPaging;
};

// Leaves the wheel and the keys to the view around it.
class MVNoScrollView : public MVScrollView {
 public:
  using MVScrollView::MVScrollView;

 protected:
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
};
