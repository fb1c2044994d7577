#pragma once

#include "app/ComponentCenter/controls/views.h"

class CMSChannelButton;

// One line of equal buttons above a page, one of them selected.
class ButtonStrip : public MVView {
 public:
  static constexpr int kHeight = 50;

  ButtonStrip(QWidget* parent, std::function<void(int index)> clicked);

  // Selects the first, and takes the width that they need, as far as the parent has it.
  void setTitles(const QStringList& titles);
  void select(int index);
  const QList<CMSChannelButton*>& buttons() const { return mButtons; }

 private:
  bool eventFilter(QObject* object, QEvent* event) override;
  void placeButtons();

  const std::function<void(int index)> mClicked;
  QList<CMSChannelButton*> mButtons;
};
