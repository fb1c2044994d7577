#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "sdk/kit/weak.h"

class MoreMenuDelegate {
 public:
  virtual void shareVideo() = 0;
  virtual void moreMenuReport() = 0;

 protected:
  ~MoreMenuDelegate() = default;
};

class MoreMenuViewController : public MVView {
 public:
  explicit MoreMenuViewController(QWidget* parent = nullptr);

  void shareVideoClick();
  void reportVideoClick();

  kit::Weak<MoreMenuDelegate> delegate;

 private:
  void addEntry(int row, const char* image, const QString& title, std::function<void()> action);
};
