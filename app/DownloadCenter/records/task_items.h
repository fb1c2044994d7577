#pragma once

#include <QObject>
#include <QPixmap>

#include <memory>
#include <optional>

// These texts are stored in the history, compared and shown.
namespace task_states {

inline const QString kFinished = QStringLiteral("完成");
inline const QString kWaiting = QStringLiteral("等待中");
inline const QString kPaused = QStringLiteral("暂停");
inline const QString kMerging = QStringLiteral("处理中");
inline const QString kDownloading = QStringLiteral("下载中");
inline const QString kFailed = QStringLiteral("错误");

}  // namespace task_states

// The application's own, beside the daemon's.
namespace task_errors {

inline const QString kDaemonGone = QStringLiteral("2905");
inline const QString kMembersOnly = QStringLiteral("2007");
inline const QString kDiskFull = QStringLiteral("2906");

}  // namespace task_errors

// What a download that gets no further waits for. A server that answers shows that there is a
// network, so of several the first of these tells most.
enum class Awaited { kNothing, kBusyServer, kRefusingServer, kNetwork };

enum DownloadPermission { kDownloadDisabled = 1, kDownloadForMembers = 2, kDownloadAllowed = 3 };

class DownloadTaskItem;
struct VideoItem;
using TaskPtr = std::shared_ptr<DownloadTaskItem>;
using TaskList = QList<TaskPtr>;
using VideoPtr = std::shared_ptr<VideoItem>;
using VideoList = QList<VideoPtr>;

// One file that the daemon fetches.
struct VideoItem {
  static constexpr int kNone = -1;

  // Tags tell the replies to adds apart, and count from 0 in each run.
  void takeNewTag();
  bool isForMembers() const { return download_status == kDownloadForMembers; }
  // On the video, its task and its episode row.
  void showErrorCode(const QString& code);
  // On the video and on the cell that stands for it alone.
  void showProgress(const QString& percent);
  // The video and its episode row; the task's state depends on its other videos too.
  void fail(const QString& code);
  void setAwaited(Awaited what);

  int32_t tag = kNone;
  int32_t tid = kNone;  // the running daemon's id for it
  std::weak_ptr<DownloadTaskItem> task;
  std::weak_ptr<DownloadTaskItem> showtask;  // its row in the episode window
  QString state;                             // empty until the daemon tells one
  bool inkernel = false;                     // the daemon has accepted it
  bool isBeingAdded = false;                 // the reply to its add or retry is still to come
  bool hasLostFile = false;                  // since it was finished
  Awaited awaited = Awaited::kNothing;
  QString progressAtRetry;       // at the last one that may have kept bad files
  bool awaitsSubtitles = false;  // since it was finished
  QString title;
  QString encodevid;
  double duration = 0;  // seconds
  double filesize = 0;  // bytes
  QString oldprogress;  // whole percent
  QString format;
  QString quality;  // the player's label
  QString date;
  QString thumb_url;  // the path of our copy, once there is one
  QString file_path;
  QString downurl;
  QString seq;  // the episode's number
  int32_t trailer = 0;
  QString errorCode;
  int32_t download_status = 0;  // or a DownloadPermission
};

// One cell of the download page or of its episode window. Setters signal only a real change.
class DownloadTaskItem : public QObject {
  Q_OBJECT

 public:
  enum Type { kSingleVideo = 0, kShow = 1, kPlaylist = 2, kEpisodeRow = 3 };

  explicit DownloadTaskItem(uint64_t taskType = kSingleVideo) : type(taskType) {}

  bool hasEpisodes() const { return type == kShow || type == kPlaylist; }
  // Nothing while one of its videos that are downloading gets on.
  Awaited awaited() const;

  QString taskState() const { return mTaskState; }
  void setTaskState(const QString& state);
  // Whole percent.
  QString progress() const { return mProgress; }
  void setProgress(const QString& progress);
  QString title() const { return mTitle; }
  void setTitle(const QString& title);
  // How many the show or playlist has.
  QString episode() const { return mEpisode; }
  void setEpisode(const QString& count);
  // How many of them the task holds.
  QString currentDownloadedEpisode() const { return mCurrentDownloadedEpisode; }
  void setCurrentDownloadedEpisode(const QString& count);
  QPixmap cardImage() const { return mCardImage; }
  // A stand-in when the file holds no picture.
  void loadCardImage(const QString& path);
  QString errorCode() const { return mErrorCode; }
  void setErrorCode(const QString& code);

  // These are settled before a cell shows the task.
  const uint64_t type;
  QString showid;
  QString fid;
  QString quality;
  QString duration;  // "hh:mm:ss"

  VideoList videos;  // by episode
  QString downloadStatus;

 signals:
  void taskStateChanged();
  void progressChanged();
  void titleChanged();
  void episodeChanged();
  void currentDownloadedEpisodeChanged();
  void cardImageChanged();
  void errorCodeChanged();

 private:
  void change(QString& member, const QString& value, void (DownloadTaskItem::*signal)());

  QString mTaskState;
  QString mProgress;
  QString mTitle;
  QString mEpisode;
  QString mCurrentDownloadedEpisode = "1";
  QPixmap mCardImage;
  QString mErrorCode;
};
