#pragma once

#include <QDeadlineTimer>
#include <QPointer>
#include <QTimer>
#include <QWidget>

#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "app/DownloadCenter/facade/download_events.h"
#include "app/DownloadCenter/records/task_items.h"
#include "app/DownloadCenter/task_cells/task_actions.h"

class DownloadWrapInterface;
class HardDiskSpaceView;
class MVTextField;
class MyCustomButton;
class ShowWndControl;
class TaskArrayController;
class TaskCollectionView;

// The download page: the viewer's tasks, their history, and the daemon that fetches them. It works
// from its construction on, shown or not, and starts the daemon a second later: make only one.
// Main thread only, except for the callBack methods.
class MediaDownloadViewController : public QWidget, public DownloadEvents, public TaskActions {
 public:
  explicit MediaDownloadViewController(QWidget* parent = nullptr);
  ~MediaDownloadViewController() override;

  // Saves the history and ends the daemon. The page does nothing afterwards.
  void destructor();
  static QString nibName() { return "MediaDownloadViewController"; }
  static constexpr bool isViewLoaded() { return true; }
  const TaskList& taskArray() const;

  // subtitles.cpp
  void fetchSubtitles(const VideoPtr& video);
  // The last run may have ended before they came.
  void fetchMissingSubtitles();

  // history.cpp
  static QVariantList taskToJsonData(const TaskList& tasks);
  // Also appends the videos to `videoArray`.
  TaskList jsonDataToTask(const QVariantList& records);
  void loadHistory();
  void saveHistory();

  // adding.cpp
  void downloadVideosArray(const QVariant& request);
  void addTask(const QVariantMap& request);
  // A null playlist id adds nothing to the URL; an empty one does.
  static QString creatDownloadUrl(const QString& vid, QString title, const QString& fid,
                                  const QString& qualityParam);
  VideoPtr searchDowanloadTask(const QString& url) const;
  // `param` is what the service tells about the video.
  void downloadFidVideo(const QString& url, const QString& fid, const QString& episode,
                        const QString& qualityParam, const QVariantMap& param);
  void downloadShowVideo(const QString& url, const QString& category, const QString& episode,
                         const QString& qualityParam, const QVariantMap& param);
  void downloadOneVideo(const QString& url, const QString& videoTitle, const QString& qualityParam,
                        const QVariantMap& param);
  bool addVideoToExistTask(const VideoPtr& video, const QString& url, bool byFid,
                           const QString& idValue);
  void addVideoToTaskByEpisodeOreder(const VideoPtr& video);
  // Returns where the picture is or will be.
  QString downloadThumbImage(const QString& url, const VideoPtr& video, const TaskPtr& task);
  bool addDownloadTask(const VideoPtr& video);
  // 0 or a DownloadPermission.
  static int downloadStatus(const QVariantMap& videoInfo);

  // lookups.cpp
  // In the order in which the page shows them, and the daemon is to fetch them.
  VideoList listedVideos() const;
  bool havePauseTask() const;
  VideoPtr taskDownloadBytid(int tid) const;
  VideoPtr taskDownloadByTag(int tag) const;
  VideoPtr taskDownloadByURL(const QString& url) const;
  VideoPtr showTaskDownloadBytid(int tid) const;

  // daemon_watch.cpp
  void setDownloadNum(int count);
  void updateDownloadNumMainThread(int count);
  void startMxgetTimer();
  void stopMxgetTimer() { mxegetTimer.stop(); }
  void mxgetIsExist();
  void updateMxgetExit();
  void refreshMxgetMvtk();
  void refreshTaskStatus();

  // daemon_events.cpp
  void callBackResponse(const QString& json) override;
  void callBackLoadTaskResponse(const QString& json) override;
  void callBackFileInfoReady(const QString& json) override;
  void callBackStateChanged(const QString& json) override;
  void callBackProgressChanged(const QString& json) override;
  void callBackErrInfo(const QString& json) override;
  void callBackConnectInfo(const QString& json) override;
  void updateResponse(const QString& json);
  void updateLoadTaskResponse(const QString& json);
  void updateFileInfoReady(const QString& json);
  void updateStateChanged(const QString& json);
  void updateProgressChanged(const QString& json);
  void updateErrInfo(const QString& json);
  void updateConnectInfo(const QString& json);
  void add_response(int tag, int tid);
  void del_response(int /*tid*/) {}
  void start_response(int tid);
  void stop_response(int /*tid*/) {}
  static void sendNotifMessage(const VideoItem& video, bool exitTaskSign);

  // task_control.cpp
  void clickStartButton();
  void clickPauseButton();
  void clickOpenFolderButton();
  void controlTask(const TaskPtr& task) override;
  void clickTaskButton(const TaskPtr& task) override;
  void downloadExcute(const QVariant& request);
  void closeBtnClick() { hide(); }

  // deleting.cpp
  void clickDelButton();
  void cleanAllDownloads();
  void deleteTask(const TaskPtr& task) override;
  void deleteTask(const TaskPtr& task, bool remind);

  void updateSysSpace();

  // There from a second after the construction.
  std::unique_ptr<DownloadWrapInterface> downloadWrapInterface;
  QTimer mxegetTimer;
  VideoList videoArray;  // of all tasks; those of this run stand first
  TaskArrayController* const taskArrayController;
  TaskArrayController* const showArrayController;  // the episode window's rows
  TaskCollectionView* const downloadTaskCollection;
  TaskCollectionView* const showTaskCollection;  // lent to the episode window while that is open
  QPointer<ShowWndControl> showWndControl;
  MyCustomButton* const startBtn;
  MyCustomButton* const pauseBtn;
  MyCustomButton* const deleteBtn;
  MyCustomButton* const openFolderBtn;
  MVTextField* const spaceLabel;
  HardDiskSpaceView* const hardDiskSpaceView;
  int downloadNum = 0;  // the tasks that wait or run in the daemon
  bool isDestructoring = false;

 protected:
  void resizeEvent(QResizeEvent*) override { windowChange(); }
  void showEvent(QShowEvent*) override { updateSysSpace(); }

 private:
  using Action = std::function<void()>;
  using Update = void (MediaDownloadViewController::*)(const QString&);

  // download_page.cpp
  void setupNotification();
  void awakeFromNib();
  void loadUI();
  void dimIdleButtons();
  void windowChange();
  const TaskList& showItems() const;

  // adding.cpp
  // The daemon fetches in the order in which it is told: an answer waits for those asked before it.
  void addInTurn(const std::shared_ptr<Action>& turn, Action add);
  void addVideo(const QVariantMap& request, const QVariantMap& info, int64_t total);
  void addNewTask(const TaskPtr& task, const VideoPtr& video);
  void fetchMissingPictures();

  // daemon_watch.cpp
  void loadDaemonTasks();
  void checkDaemon();
  void handOverTokens();
  // At once, or when the daemon's task ids are known: after the start, and after a restart.
  void whenDaemonIsReady(Action action);
  void runHeldActions();
  void dropFromDaemon(const VideoPtr& video);
  void stopMemberVideo(const VideoPtr& video);

  // daemon_events.cpp
  void queueUpdate(Update handler, const QString& json);
  void takeRefusedAdd(int tag, int heldTid);
  void takeRefusedStart(int tid);
  void matchReplayedTask(int tid, const QString& url);
  void takeEpisodeState(const VideoPtr& video, const TaskPtr& task, int code);
  void takeSingleState(const VideoPtr& video, const TaskPtr& task, int code);
  void askForCount(const VideoItem& ended);
  void explainFailure(VideoItem& video);
  void finishVideo(const VideoPtr& video);
  void saveTasks(bool changed = true);
  void writeTasks();

  // task_control.cpp
  void retry(const VideoPtr& video);
  void startAnew(const VideoPtr& video);
  bool hasItsFileBack(const VideoItem& video) const;
  void finishAgain(const VideoPtr& video);
  void giveUpFile(const VideoPtr& video);
  void controlShow(const TaskPtr& task);
  void controlVideo(const TaskPtr& task);
  void openEpisodeWindow(const TaskPtr& task);
  void closeEpisodeWindow();

  // deleting.cpp
  void endDeletion();
  void deleteVideo(const VideoPtr& video);
  void deleteWholeTask(const TaskPtr& task);
  void deleteEpisodeRow(const TaskPtr& row);

  std::optional<QVariantList> mSavedHistory;  // what the file is to hold; nothing before it is read
  const std::shared_ptr<std::atomic<bool>> mHistoryIsWritten =
      std::make_shared<std::atomic<bool>>(true);
  QTimer mNextSave;
  QDeadlineTimer mSaveRest;  // after the last save
  bool mDaemonIsReady = false;
  QList<Action> mHeldActions;
  QList<std::shared_ptr<Action>> mTurns;  // empty until their answer has come
};
