#pragma once

#include <QAbstractButton>

#include <functional>
#include <optional>

#include "app/ComponentCenter/controls/custom_button.h"

// The text button of the channel bars, the tab bars and the filter rows. A click selects it before
// `clicked` reaches anybody. The public members show with the next painting.
class CMSChannelButton : public QAbstractButton {
  Q_OBJECT

 public:
  enum class ImagePosition { Middle = 0, Left = 2, Right = 3 };

  explicit CMSChannelButton(QWidget* parent = nullptr);

  void setTitle(const QString& title) { setText(title); }
  void setSelected(bool selected);
  bool selected() const { return mSelected; }
  bool mouseInSelf() const { return mMouseInSelf; }
  void setChangeCursorWhenHover(bool change);
  // What the title needs in the widget's own font, which is not the one that it is drawn in.
  QSize sizeHint() const override;
  // The same with the margins of a button that stands by itself.
  QSize fittedSize() const { return {sizeHint().width() + 16, 32}; }

  int tag = 0;
  // With both, the pointer selects the button by entering it.
  bool enableHoverAction = false;
  std::function<void(CMSChannelButton* sender)> hoverAction;

  // The fills take each other's place: they don't blend.
  QColor backgroundColor;  // beyond the rounded corners, and under `image`
  QColor normalBackgroundColor = Qt::white;
  QColor selectedBackgroundColor = Qt::blue;
  qreal cornerRadius = 0;

  QColor normalTextColor = Qt::black;
  QColor selectedTextColor = Qt::white;
  QColor hoverColor;
  std::optional<QFont> normalFont;
  std::optional<QFont> selectedFont;
  bool midTextAlignment = true;
  qreal titlePositionOffsetX = 0;  // of a title that is not in the middle

  QPixmap image;  // not drawn: its size and position place `norImage`
  ImagePosition imagePosition = ImagePosition::Middle;
  QPixmap norImage;
  qreal imagePositionXOffset = 0;
  qreal imagePositionYOffset = 0;
  QPixmap selectedImage;  // in place of the selected fill
  QPixmap cornerImage;

  // Kept for the button's owner.
  bool singleStype = false;
  int index = 0;
  QColor normalColor;
  QColor highTextColor{0x2F, 0xB3, 0xFF};
  QString showTitle;

 protected:
  void paintEvent(QPaintEvent* event) override;
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;

 private:
  bool looksSelected() const { return mSelected && isEnabled(); }
  void drawBackground(QPainter& painter) const;
  void drawNorImage(QPainter& painter) const;
  void drawTitle(QPainter& painter) const;
  QColor titleColor() const;

  bool mSelected = false;
  bool mMouseInSelf = false;
};

// A picture button that knows which channel it stands for.
class ChannelButton : public MyCustomButton {
 public:
  explicit ChannelButton(QWidget* parent = nullptr);

  // 1 and 2 put the title on a line across the middle; any other lets it fill the button.
  void changeTextShowPosition(int position);
  void setChannelBtnAttribute(const QString& url, const QString& id, const QString& key);

  bool isExpand = false;
  bool isFilterBtn = false;
  QString bindUrl;
  QString bindId;
  QString bindkey;
  QString area_id = "left_channel";
  QString local_id;
  QString bind_title;
};
