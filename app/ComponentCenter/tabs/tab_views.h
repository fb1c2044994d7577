#pragma once

#include <QPropertyAnimation>

#include "app/ComponentCenter/controls/views.h"
#include "app/ComponentCenter/tabs/carousel.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"

// What both tab bars are: text buttons, one of them selected, over a short underline. Set the look
// before the titles.
class TabBarView : public MVView {
 public:
  // A button without a title is hidden. None is added or moved.
  void updateButtonWithTitleArray(const QStringList& titles);
  // With the delegate it is like a click; without, the underline stays. Ignores an index that has
  // no button.
  virtual void selectAtIndex(int index, bool shouldPerformDelegate);
  virtual void buttonClicked(CMSChannelButton* button) = 0;
  void setChangeCursorWhenHover(bool change);

  const QList<CMSChannelButton*>& buttons() const { return mButtons; }
  CMSChannelButton* selectedButton() const { return mSelectedButton; }
  MVView* underLineView();

  qreal buttonSpacing = 0;
  qreal buttonCornerRadius = 0;
  QFont buttonTitleFont;  // measures the buttons
  std::optional<QFont> normalFont;
  std::optional<QFont> selectedFont;
  QColor buttonTitleNormalColor = Qt::white;
  QColor buttonTitleSelectedColor = Qt::black;  // and of the underline
  QColor buttonBackgroundColor = Qt::black;
  QColor buttonSelectedBackgroundColor = Qt::white;
  bool hasUnderline = false;

 protected:
  explicit TabBarView(QWidget* parent);

  // The new ones have their size, and the first is selected.
  void replaceButtons(const QStringList& titles);
  void select(CMSChannelButton* button);
  // Side by side at the bottom. Returns the width that they take.
  int placeInRow(qreal spacing);
  void updateUnderLineViewPosition(CMSChannelButton* button, bool animated);
  CMSChannelButton* underlinedButton() const { return mUnderlinedButton; }

 private:
  CMSChannelButton* makeButton(const QString& title, int index);

  QList<CMSChannelButton*> mButtons;
  CMSChannelButton* mSelectedButton = nullptr;
  CMSChannelButton* mUnderlinedButton = nullptr;
  MVView* mUnderLineView = nullptr;
  QPropertyAnimation mSlide;
};

class MVTabView;

class MVTabViewDelegate {
 public:
  // Also for the button that was selected already.
  virtual void tabViewDidClickButtonAtIndex(MVTabView*, int /*index*/, CMSChannelButton*) {}
  virtual void tabViewDidHoverAtIndex(MVTabView*, int /*index*/, CMSChannelButton*) {}

 protected:
  ~MVTabViewDelegate() = default;
};

class MVTabView : public TabBarView {
 public:
  enum Distribution { kEqualWidths = 0, kByTitle = 1 };
  enum ActionType { kClick = 0, kClickAndHover = 1 };

  explicit MVTabView(QWidget* parent = nullptr) : TabBarView(parent) {}

  // Only type 0 has buttons. With kByTitle the bar sizes itself and returns its width; else 0.
  qreal setButtonWithTitleArray(const QStringList& titles, unsigned buttonType = 0);
  void buttonClicked(CMSChannelButton* button) override;
  void buttonHover(CMSChannelButton* button);
  QSize sizeHint() const override;

  kit::Weak<MVTabViewDelegate> delegate;
  unsigned distribution = kByTitle;
  unsigned actionType = kClick;

 protected:
  void resizeEvent(QResizeEvent*) override { placeButtons(); }

 private:
  void placeButtons();

  int mRowWidth = 0;
};

class NUVSpinTabView;

class NUVSpinTabViewDelegate {
 public:
  virtual void tabViewDidClickButtonAtIndex(NUVSpinTabView*, int index, CMSChannelButton*) = 0;

 protected:
  ~NUVSpinTabViewDelegate() = default;
};

// From three titles on it turns, and keeps the chosen one in its middle.
class NUVSpinTabView : public TabBarView, public CarouselDataSource, public CarouselDelegate {
 public:
  explicit NUVSpinTabView(QWidget* parent = nullptr) : TabBarView(parent) {}

  // Returns the width that the bar needs.
  qreal setButtonWithTitleArray(const QStringList& titles);
  void selectAtIndex(int index, bool shouldPerformDelegate) override;
  void buttonClicked(CMSChannelButton* button) override;

  int numberOfItemsInCarousel(CarouselView*) override { return static_cast<int>(buttons().size()); }
  QWidget* carouselViewForItemAtIndex(CarouselView*, int index, QWidget*) override {
    return buttons().value(index);
  }
  qreal carouselItemWidth(CarouselView*) override { return buttonWidth; }
  QSizeF sizeOfItemsInCarousel(CarouselView*) override;
  qreal carouselValueForOption(CarouselView*, CarouselOption option, qreal byDefault) override;
  void carouselDidSelectItemAtIndex(CarouselView*, int index) override;

  kit::Weak<NUVSpinTabViewDelegate> delegate;
  QStringList buttonTitles;
  int selectedIndex = 0;  // of the carousel
  qreal buttonWidth = 0;  // of the widest so far
  int numberOfShowingTitle = 3;
  CarouselView* carouselView = nullptr;  // null with fewer than three titles

 protected:
  void resizeEvent(QResizeEvent*) override { placeButtons(); }

 private:
  void addCarousel();
  void placeButtons();
};
