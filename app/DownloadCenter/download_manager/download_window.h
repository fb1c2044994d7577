#pragma once

#include "app/ComponentCenter/controls/window_controller.h"
#include "app/DownloadCenter/download_manager/episode_row.h"
#include "app/DownloadCenter/download_manager/page_bar.h"
#include "app/DownloadCenter/download_manager/quality_list.h"
#include "app/DownloadCenter/records/video_play_info.h"

class MVScrollView;
class MVTextField;
class MyCustomButton;
class QCheckBox;
class QLabel;

// Lets the viewer pick episodes of one page and a quality, posts that as
// commands::kDownloadVideosArray, and closes.
class DownloadWnd : public WindowController,
                    public DownloadCellViewDelegate,
                    public DownloadNavViewDelegate,
                    public CustomComboBoxDataSource,
                    public CustomComboBoxDelegate {
 public:
  DownloadWnd();

  static QString windowNibName() { return "DownloadWnd"; }
  // Once. The qualities are download labels; the type is "fid", "showid" or "videoid".
  void initData(const VideoPlayInfo& info, const QStringList& qualityArray,
                const QString& requestType);

  void startDownload();
  void clickQualityBtn();
  // Follows the check box.
  void selectedAll();
  void loginOut();

  void listCellSelected(DownloadCellView* row, EpisodeBtn* button) override;
  void DownloadNavSelected(int page) override;
  int numberOfRow(const CustomComboBoxView* view) const override;
  bool SelectRow(int index) override;

  MVTextField* const TitleTextField;
  DownloadNavView* const navView;
  MVScrollView* const backgroundView;
  kit::RowsView* const tableView;
  MVView* const bottomView;
  QCheckBox* const selectedPageCheckBoxBtn;
  MyCustomButton* const downloadResolutionBtn;
  MyCustomButton* const downloadBtn;
  CustomComboBoxView* const resolutionListView;

  VideoPlayInfo videoInfo;
  QString type;
  int32_t cellType = DownloadCellView::kTitles;
  int currentTab = 1;
  int beginEpisode = 1;
  int currentEpisode = 1;
  QString categoryTitle;
  QString qualityParam;
  QMap<int, DownloadCellView*> downloadCellViewDic;  // the rows of the current page

 private:
  kit::RowsSource tableSource();
  void windowDidLoad();
  void placeViews();
  void initControl();
  void placeChevron();
  void initBar();
  void initTable();

  const MPCardsInfo& cards() const { return *videoInfo.cardList; }
  const DownloadCellView::Layout& rowLayout() const { return DownloadCellView::layoutOf(cellType); }
  int firstEpisodeOfPage() const;
  int numberOfRowsInTableView() const;
  QWidget* viewForRow(int row);
  void mediaListNavSelected(int page);
  void playListNavSelected(int page);
  // False when its episodes are still to be fetched.
  bool turnToPage(int page);
  void reloadTable();

  QLabel* const mChevron;  // after the quality

  // download_window_choice.cpp
  bool isClosedToViewer(int episode) const;
  void clearSelectedItem();
  void updateStartDownloadBtnValidate();
  void updateQualityControl();
  void showQuality(const QString& label);
  // Tells the viewer why not.
  bool mayDownloadIn(const QString& param) const;
};
