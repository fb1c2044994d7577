#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "sdk/kit/weak.h"

class CustomComboBoxView;

class CustomComboBoxDataSource {
 public:
  virtual int numberOfRow(const CustomComboBoxView* view) const = 0;

 protected:
  ~CustomComboBoxDataSource() = default;
};

class CustomComboBoxDelegate {
 public:
  // The index is one of `qualityArr`. Answers whether the row may be selected.
  virtual bool SelectRow(int index) = 0;

 protected:
  ~CustomComboBoxDelegate() = default;
};

// The list of qualities, the highest on top and the current one marked.
class CustomComboBoxView : public FlippedView {
 public:
  using FlippedView::FlippedView;

  void initTableView();
  // Also shows what has changed in `qualityArr`.
  void setCurrentQuality(const QString& label);
  QString currentQuality() const { return mCurrentQuality; }

  QStringList qualityArr;  // the lowest first
  QColor selectedItemTextColor;
  QColor selectedItembackColor;
  QColor normalItemColor;
  kit::RowsView* tableView = nullptr;
  kit::Weak<CustomComboBoxDataSource> dataSource;
  kit::Weak<CustomComboBoxDelegate> delegate;

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent*) override {}

 private:
  int numberOfRowsInTableView() const { return dataSource ? dataSource->numberOfRow(this) : 0; }
  int indexOfRow(int row) const { return static_cast<int>(qualityArr.size()) - 1 - row; }
  QWidget* viewForRow(int row) const;

  QString mCurrentQuality;
};
