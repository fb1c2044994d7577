#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "sdk/kit/weak.h"

class PopoverCellView;

// A short list that marks the choice in force and reports a click. Its opener applies the choice
// and closes the popover.
class ListPopoverViewController : public MVView {
 public:
  const QStringList items;
  NUVSubClickableTableView* const tableView;

 protected:
  ListPopoverViewController(QStringList texts, int width, const QColor& rowColor);

  virtual bool isCurrent(int row) const = 0;
  virtual bool shouldSelectRow(int row) = 0;
  virtual void completeCell(PopoverCellView& cell, int row) const;
  void showEvent(QShowEvent*) override { tableView->reloadData(); }

 private:
  kit::RowsSource rowsSource();
  QWidget* viewForRow(int row) const;

  const QColor mRowColor;
};

class NUVPlaySpeedViewController;

class NUVPlaySpeedViewControllerDelegate {
 public:
  virtual void speedViewControllerDidSelected(NUVPlaySpeedViewController* sender, int index,
                                              const QString& title) = 0;

 protected:
  ~NUVPlaySpeedViewControllerDelegate() = default;
};

class NUVPlaySpeedViewController : public ListPopoverViewController {
 public:
  static constexpr int kNormalSpeedIndex = 3;

  NUVPlaySpeedViewController();

  kit::Weak<NUVPlaySpeedViewControllerDelegate> delegate;
  int currentIndex = kNormalSpeedIndex;

 private:
  bool isCurrent(int row) const override { return row == currentIndex; }
  bool shouldSelectRow(int row) override;
};

class NUVPlayerLangViewControllerDelegate {
 public:
  virtual void playerLangViewControllerDidSelected(int row, const QString& lang) = 0;

 protected:
  ~NUVPlayerLangViewControllerDelegate() = default;
};

class NUVPlayerLangViewController : public ListPopoverViewController {
 public:
  explicit NUVPlayerLangViewController(const QStringList& langs);

  kit::Weak<NUVPlayerLangViewControllerDelegate> delegate;
  QString currentLang;

 private:
  bool isCurrent(int row) const override { return items[row] == currentLang; }
  bool shouldSelectRow(int row) override;
};

class MediaResoltionViewControllerDelegate {
 public:
  // Whether the row may become selected.
  virtual bool mediaResolutionDidSelected(int row, const QString& quality) = 0;

 protected:
  ~MediaResoltionViewControllerDelegate() = default;
};

// Lists the best quality first.
class MediaResolutionViewController : public ListPopoverViewController {
 public:
  explicit MediaResolutionViewController(const QStringList& qualityParams);

  QString qualityParamByIndex(int row) const;

  kit::Weak<MediaResoltionViewControllerDelegate> delegate;
  QString curQualityParam;

 private:
  bool isCurrent(int row) const override { return qualityParamByIndex(row) == curQualityParam; }
  bool shouldSelectRow(int row) override;
  void completeCell(PopoverCellView& cell, int row) const override;
};
