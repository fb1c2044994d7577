#pragma once

#include <QLabel>
#include <QPointer>

#include <functional>

class MVTextField;

// A button of four stacked pictures under a title, with a badge for a number. Its click fires when
// the mouse button goes down.
class MyCustomButton : public QWidget {
 public:
  using Action = std::function<void(MyCustomButton* sender)>;

  explicit MyCustomButton(QWidget* parent = nullptr);

  // This action and `enterAction` run only while the target lives.
  void addTaget(QObject* target, Action selector);

  // A null title is ignored.
  void setTextTitle(const QString& title);
  void setTitleTextAlignmentLeft();

  // These two also show their picture; the next two wait for their state.
  void setNormalImage(const QPixmap& image);
  void setDisableImage(const QPixmap& image);
  void setCoverImage(const QPixmap& image) { coverImageView->setPixmap(image); }
  void setHighLightedImage(const QPixmap& image) { HighLightedImageView->setPixmap(image); }

  void setSelected();
  void removeHighLightedImage();
  // Chooses between the normal and the disabled picture. `disable` decides about the behaviour.
  void updateEnable(int enable);
  // Below 1 there is no badge; from 100 on it shows dots.
  void notifNum(int number);

  QSize sizeHint() const override;

  // From the lowest to the topmost.
  QLabel* const NormalImageView;
  QLabel* const coverImageView;
  QLabel* const HighLightedImageView;
  QLabel* const DisableImageView;
  MVTextField* const titleText;
  // Null until a number is first shown.
  QLabel* notificationView = nullptr;
  MVTextField* notificationNumView = nullptr;

  QPointer<QObject> aController;
  Action aSelector;
  Action enterAction;  // also while disabled
  bool isCover = false;
  bool disable = false;
  bool disableAndCanClick = false;

 protected:
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent*) override {}
  void resizeEvent(QResizeEvent* event) override;

 private:
  QLabel* addImageView();
  void addBadge();
  void placeSubviews();
  void showCover(bool show);
  void highlight();
  void perform(Action action);
};
