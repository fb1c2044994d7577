#pragma once

#include "app/ComponentCenter/controls/views.h"

class CMSChannelButton;

// One line of equal buttons above a page, one of them selected.
class ButtonStrip : public MVView {
 public:
  static constexpr int kHeight = 50;

  ButtonStrip(QWidget* parent, std::function<void(int index)> clicked);

  // Selects the first, and takes the width that they need.
  void setTitles(const QStringList& titles);
  void select(int index);
  const QList<CMSChannelButton*>& buttons() const { return mButtons; }

 private:
  const std::function<void(int index)> mClicked;
  QList<CMSChannelButton*> mButtons;
};
