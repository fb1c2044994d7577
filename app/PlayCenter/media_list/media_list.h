#pragma once

#include <optional>

#include "app/ComponentCenter/tabs/nav_view.h"
#include "app/PlayCenter/media_list/media_list_cells.h"
#include "app/PlayCenter/models/media_list_model.h"
#include "app/PlayCenter/views/backgrounds.h"

class LoadingView;
class MVScrollView;

class PlayerMediaListViewControllerDelegate {
 public:
  virtual void playVideoWithParam(const QVariantMap& request) = 0;

 protected:
  ~PlayerMediaListViewControllerDelegate() = default;
};

// The videos of the show, playlist or download that is playing, in tabs of 60. It fetches a tab's
// page when that is chosen, and the next one ahead of time. Its data outlives hiding.
class PlayerMediaListViewController : public MediaListView,
                                      public NavViewControllerDelegate,
                                      public MediaListCellViewDelegate {
 public:
  static constexpr int kWidth = 280;

  explicit PlayerMediaListViewController(QWidget* parent = nullptr);

  // Set `vid`, `otherVids` and `dataSourceType` first. `seq` is the playing video's place, if that
  // is known: from 1 in a show, from 0 in a playlist. A list that holds the video already is kept.
  void loadShowVideos(const QString& showid, const QVariant& seq);
  void loadFidVideos(const QString& fid, const QVariant& seq);
  // A download task, as the history has it, with the "filepath" that is playing.
  void loadDownloadVideos(const QVariantMap& task);
  void loadSingleVideo();
  // Marks that video as the playing one. False when the list doesn't hold it.
  bool moveToVideo(const QString& id);
  // Empties the list; answers that are on their way are dropped.
  void reset();
  void hideBtnClick() { hide(); }

  // Nothing at the list's end, or while that page has not come.
  std::optional<QVariantMap> nextVideoParam() const;
  // While nothing follows, asks the service again: an episode may have been added.
  void lookForNext();
  int32_t currentIndex() const { return mCurrentIndex; }

  int navBeginNumber() override { return 1; }
  int numberOfTabPage() override;
  int numuerOfTotalPage() override { return mPlayerMeidaListModel.total; }
  void navSelected(int tab) override;

  void listCellSelected(int32_t index) override;
  void playVideoWithParam(const QVariantMap& item) override;

  kit::Weak<PlayerMediaListViewControllerDelegate> delegate;
  QString dataSourceType;
  QString vid;
  // The same video's in its other languages: a list may hold it in any of them.
  QStringList otherVids;

  MVTextField* const tableListTitle;
  NavViewController* const navVC;
  NUVSubClickableTableView* const tableView;

 protected:
  void showEvent(QShowEvent* event) override;

 private:
  // `detail` is the playlist's own record, and a show's answer once more.
  using PageHandler = std::function<void(const QVariantMap& detail)>;

  void loadUI();
  int32_t indexOfPlaying() const;
  bool moveToListed(const QString& type, int32_t index);
  void requestPage(int page, PageHandler parsed, std::function<void()> failed = nullptr);
  void showFirstPage(int page);
  void showTitle(const QString& title);
  void loadTabVideo(int tab);
  void preLoadTabVideoDate(int tab);
  bool hasTab(int tab) const;
  void setLoading(bool loading);

  kit::RowsSource rowsSource();
  void reloadRows();
  bool isEpisodeGrid() const;
  int numberOfRows() const;
  int64_t firstIndexOfTab() const;
  MediaListCellView* makeCell(MediaListCellView::Type type, int64_t index);
  QWidget* episodeRow(int row);
  QWidget* videoRow(int row);

  MVScrollView* const mScrollView;
  LoadingView* const mLoadingProgress;

  PlayerMediaListModel mPlayerMeidaListModel;
  QString mShowid;
  QString mFid;  // not null: the list is a playlist
  int32_t mCategoryid = 0;
  int32_t mCurrentTab = 1;
  int32_t mCurrentIndex = -1;
  unsigned mResets = 0;
};
