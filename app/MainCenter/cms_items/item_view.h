#pragma once

#include "app/MainCenter/cms_items/poster_view.h"
#include "app/MainCenter/cms_view_models/item_view_model.h"

class MVTextField;
class NUVCornerMarkView;
class NUVImageMaskView;
class QLabel;

// One item of a page: a poster with its summary and mark, over a title and a subtitle. A click
// opens it, and under the pointer the summary becomes a download button.
class CMSItemView : public QWidget, public MVHoverImageViewDelegate {
 public:
  // Constructs a view of that class, then builds it.
  template <class View = CMSItemView, class... Arguments>
  static View* initWithItemViewModel(const ItemViewModel& item, QWidget* parent,
                                     Arguments... arguments) {
    auto* view = new View(item, parent, arguments...);
    static_cast<CMSItemView*>(view)->layoutUI();
    return view;
  }
  // Of the class that the item's type asks for; null for a plain item.
  static CMSItemView* itemViewWithViewModel(const ItemViewModel& item, QWidget* parent);

  CMSItemView(ItemViewModel item, QWidget* parent);

  const ItemViewModel& itemViewModel() const { return mItemViewModel; }
  virtual void updateWithViewModel(const ItemViewModel& item);
  void viewDidEndLiveResize() { updateSubviewsFrame(); }
  void executeCommand();

  void mvHoverImageMouseDidEnter(MVHoverImageView*) override;
  void mvHoverImageMouseDidExit(MVHoverImageView*) override { updateSummaryTextField(); }

  PosterView* const posterView;
  NUVImageMaskView* const gradientBacking;
  MVTextField* const summaryTextField;  // inside the poster, so that pointing at it ends no hover
  MVTextField* const titleTextField;
  MVTextField* const subtitleTextField;
  QLabel* const markImageView;
  NUVCornerMarkView* const cornerMarkView;
  bool shouldDisableSummaryUpdate = false;

 protected:
  static constexpr int kLineHeight = 20;

  virtual void layoutUI();
  virtual void updateSubviewsFrame();
  // Follows a size that is still changing: the texts are not measured again.
  virtual void updateTransform();
  virtual QSize textFieldFitSize(const MVTextField* field) const;
  void showPoster(const ItemViewModel& item);
  void showTexts();
  void placeDecorations();

  void resizeEvent(QResizeEvent*) override;
  void showEvent(QShowEvent*) override { updateSubviewsFrame(); }

 private:
  void placePoster();
  void updateLinesOfTitleIfNeeded();
  void showMarkIfNeeded();
  void updateSummaryTextField();
  void showSummary(const QString& text, unsigned type, bool clickable);
  void resizeSummaryTextField();
  void configSummaryTextFieldWithType(unsigned type);

  ItemViewModel mItemViewModel;
  bool mFirstUpdate = true;
};

// Tells the analytics that the item was clicked, or seen.
void reportClickOf(const CMSItemViewModel& item);
void reportExposureOf(const CMSItemViewModel& item);
