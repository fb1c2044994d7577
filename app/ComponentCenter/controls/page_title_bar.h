#pragma once

#include <functional>

#include "app/ComponentCenter/controls/views.h"

class MVTextField;

// The strip above a page that covers the channels: what the page is, and a button that closes it.
class PageTitleBar : public MVView {
 public:
  static constexpr int kHeight = 36;

  PageTitleBar(std::function<void()> close, QWidget* parent);

  void setTitle(const QString& title);

 private:
  MVTextField* const mTitle;
};
