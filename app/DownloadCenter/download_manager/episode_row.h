#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "app/DownloadCenter/records/cards_info.h"
#include "sdk/kit/weak.h"

class DownloadCellView;
class EpisodeBtn;

class DownloadCellViewDelegate {
 public:
  // The button has toggled already.
  virtual void listCellSelected(DownloadCellView* row, EpisodeBtn* button) = 0;

 protected:
  ~DownloadCellViewDelegate() = default;
};

// One row of episodes to choose from: ten numbers, or two titles. It serves one page only.
class DownloadCellView : public FlippedView {
 public:
  enum Type { kGrid = 0, kTitles = 1 };
  struct Layout {
    int perRow;
    QSize button;
    int left;
    int step;
    int rowSpacing;
    int columnWidth;
    const char* image;  // with "_high" and "_selected" for the other states
  };

  static const Layout& layoutOf(int type);

  explicit DownloadCellView(int rowType, QWidget* parent = nullptr);

  // The episodes from `first` on, up to `max`.
  void setShowView(int first, int max, const EpisodeTexts& titles,
                   const EpisodeTexts& operationLimits);
  // The episodes that are chosen and may be.
  QList<int> downloadSelectedIndex() const;
  QList<EpisodeBtn*> downloadShowBtn() const;
  // How many may be chosen.
  int curViewExistItemNum() const;
  void selectAllCell(bool selected);
  void cellItemClick(EpisodeBtn* button);

  const int type;
  kit::Weak<DownloadCellViewDelegate> delegate;

 private:
  QList<EpisodeBtn*> mButtons;
};
