#pragma once

#include "app/ComponentCenter/controls/views.h"

class MVTextField;

// The coloured badge with a short text in a poster's corner. It sizes itself.
class NUVCornerMarkView : public MVView {
 public:
  explicit NUVCornerMarkView(QWidget* parent = nullptr);

  void setMarkText(const QString& text);

 private:
  MVTextField* const mTextField;
};
