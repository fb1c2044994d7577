/*
 * Puts a title and a picture side by side, with a stretch at either end that keeps the pair in the
 * middle.
 */
#include "app/ComponentCenter/tabs/popover_cell_view.h"

#include <QHBoxLayout>

#include "app/ComponentCenter/controls/text_views.h"

PopoverCellView::PopoverCellView(QWidget* parent)
    : QWidget(parent), textField(new MVTextField(this)), imageView(new QLabel(this)) {
  textField->setAlignment(Qt::AlignCenter);
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->setSpacing(2);
  row->addStretch();
  row->addWidget(textField);
  row->addWidget(imageView);
  row->addStretch();
}

void PopoverCellView::setSelected(bool selected) {
  mSelected = selected;
  // The colours are read only here, so a new cell keeps the text field's own colour until the
  // first call.
  textField->setTextColor(selected ? selectedColor : titleColor);
}

void PopoverCellView::setTextFieldWidth(int width) { textField->setFixedWidth(width); }
