#pragma once

#include "app/MainCenter/cms_items/item_view.h"

class MVProgressIndicator;

// The items that look other than a poster over two lines.

// The large card of a focus component. Its texts stand in a band, beside a small upright picture.
class CMSBigHorizontalItemView : public CMSItemView {
 public:
  CMSBigHorizontalItemView(ItemViewModel item, QWidget* parent);

  void updateWithViewModel(const ItemViewModel& item) override;

  QLabel* const smallImageView;
  MVTextField* const catetoryDetailLabel;

 private:
  void layoutUI() override;
  void updateSubviewsFrame() override;
  QSize textFieldFitSize(const MVTextField* field) const override;
  void updateLinesOfTitle();
  void showSmallPicture(const QImage& picture);
  void resizeEvent(QResizeEvent*) override { updateSubviewsFrame(); }
  void paintEvent(QPaintEvent*) override;
};

// A row of a list: the picture at the left, and how far the show was watched under the texts.
class CMSPlayListItemView : public CMSItemView {
 public:
  CMSPlayListItemView(ItemViewModel item, QWidget* parent);

  void updateWithViewModel(const ItemViewModel& item) override;

  MVProgressIndicator* const progressView;

 private:
  void layoutUI() override;
  void showProgress();
  void updateSubviewsFrame() override;
  void updateTransform() override {}
  void resizeEvent(QResizeEvent*) override { updateSubviewsFrame(); }
  // What lies between the picture and the texts opens it too.
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
};

// A picture over one centred line.
class CMSPictureItemView : public CMSItemView {
 public:
  using CMSItemView::CMSItemView;

  void updateWithViewModel(const ItemViewModel& item) override;

 protected:
  void layoutUI() override;
  void updateSubviewsFrame() override {}
  void updateTransform() override {}
  void resizeEvent(QResizeEvent*) override;
};

// The same in a circle, which gets a ring under the pointer.
class CMSPictureCircleItemView : public CMSPictureItemView {
 public:
  CMSPictureCircleItemView(ItemViewModel item, QWidget* parent);

  void mvHoverImageMouseDidEnter(MVHoverImageView*) override;
  void mvHoverImageMouseDidExit(MVHoverImageView*) override;

  NUVImageMaskView* const posterBackingImageView;

 private:
  void resizeEvent(QResizeEvent*) override;
};

// A poster with its place in a ranking, counted from 1.
class CMSRankItemView : public CMSItemView {
 public:
  CMSRankItemView(ItemViewModel item, QWidget* parent, int number);

  const int rankNumber;
  QLabel* const rankImageView;
  MVTextField* const rankTextField;

 private:
  void updateRankImage();
};
