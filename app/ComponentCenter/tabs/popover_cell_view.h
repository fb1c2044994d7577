#pragma once

#include <QWidget>

class MVTextField;
class QLabel;

// A row of the play window's lists: a title in the middle and a small picture after it. The mouse
// goes on to the list.
class PopoverCellView : public QWidget {
 public:
  explicit PopoverCellView(QWidget* parent = nullptr);

  // Colours the title, so set the colours first.
  void setSelected(bool selected);
  bool isSelected() const { return mSelected; }
  // Without it the title is as wide as its text.
  void setTextFieldWidth(int width);

  MVTextField* const textField;
  QLabel* const imageView;
  QColor titleColor = Qt::white;
  QColor selectedColor = Qt::white;
  // Kept for the list, which draws the row and follows the pointer.
  QColor backgroundColor;
  QColor hoverTitleColor;

 private:
  bool mSelected = false;
};
