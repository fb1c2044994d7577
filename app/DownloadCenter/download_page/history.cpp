// "taskjson": the page's tasks between two runs.

#include <QFile>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/DownloadCenter/download_page/download_folders.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/DownloadCenter/task_cells/task_collection.h"
#include "sdk/values/safe_value.h"

using namespace std::chrono_literals;
using Page = MediaDownloadViewController;

namespace {

constexpr char kHistoryFile[] = "taskjson";
constexpr auto kMoveDelay = 1s;

constexpr std::pair<const char*, QString VideoItem::*> kVideoTexts[] = {
    {"state", &VideoItem::state},
    {"title", &VideoItem::title},
    {"encodevid", &VideoItem::encodevid},
    {"progress", &VideoItem::oldprogress},
    {"format", &VideoItem::format},
    {"quality", &VideoItem::quality},
    {"date", &VideoItem::date},
    {"thumb_url", &VideoItem::thumb_url},
    {"filepath", &VideoItem::file_path},
    {"downurl", &VideoItem::downurl},
    {"seq", &VideoItem::seq},
    {"errorCode", &VideoItem::errorCode},
};

// The file's numbers have single precision.
template <class Number>
double stored(Number number) {
  return static_cast<float>(number);
}

// The folder may have moved since, with all that is in it.
QString foundIn(const QString& folder, const QString& path) {
  const bool wasThere =
      path.startsWith('/') && path.section('/', -2, -2) == folder.section('/', -1);
  return wasThere ? folder + '/' + path.section('/', -1) : path;
}

// Nothing waits in a daemon that has just started.
QString stateAfterRestart(const QString& state) {
  return state.isEmpty() || state == task_states::kWaiting ? task_states::kPaused : state;
}

QVariantMap recordOf(const VideoItem& video) {
  QVariantMap record{{"tag", stored(video.tag)},
                     {"tid", stored(video.tid)},
                     {"duration", stored(video.duration)},
                     {"filesize", stored(video.filesize)},
                     {"trailer", stored(video.trailer)},
                     {"downloadStatus", stored(video.download_status)},
                     {"awaitsSubtitles", video.awaitsSubtitles}};
  for (const auto& [key, member] : kVideoTexts) record[key] = presentText(video.*member);
  return record;
}

QVariantMap recordOf(const DownloadTaskItem& task) {
  QVariantList videos;
  for (const VideoPtr& video : task.videos) videos.append(recordOf(*video));
  return {{"type", QString::number(task.type)},
          {"showid", presentText(task.showid)},
          {"fid", presentText(task.fid)},
          {"videos", videos},
          {"taskState", presentText(task.taskState())},
          {"progress", presentText(task.progress())},
          {"title", presentText(task.title())},
          {"episode", presentText(task.episode())},
          {"currentDownloadedEpisode", presentText(task.currentDownloadedEpisode())},
          {"errorCode", presentText(task.errorCode())},
          {"duration", presentText(task.duration)}};
}

VideoPtr videoOf(const QVariant& record) {
  const auto video = std::make_shared<VideoItem>();
  for (const auto& [key, member] : kVideoTexts) {
    (*video).*member = MVHD_stringValueForKey(record, key);
  }
  if (video->file_path.isNull()) video->file_path = MVHD_stringValueForKey(record, "file_path");
  video->file_path = foundIn(download_folders::videos(), video->file_path);
  video->thumb_url = foundIn(download_folders::thumbnails(), video->thumb_url);
  video->state = stateAfterRestart(video->state);
  video->duration = std::trunc(MVHD_doubleValueForKey(record, "duration"));
  video->filesize = std::trunc(MVHD_doubleValueForKey(record, "filesize"));
  video->trailer = MVHD_intValueForKey(record, "trailer");
  video->download_status = MVHD_intValueForKey(record, "downloadStatus");
  video->awaitsSubtitles = MVHD_boolValueForKey(record, "awaitsSubtitles");
  return video;
}

TaskPtr taskOf(const QVariant& record) {
  const auto text = [&](const char* key) { return MVHD_stringValueForKey(record, key); };
  const auto task = std::make_shared<DownloadTaskItem>(MVHD_integerValueForKey(record, "type"));
  task->showid = text("showid");
  task->fid = text("fid");
  task->duration = text("duration");
  task->setTaskState(stateAfterRestart(text("taskState")));
  task->setProgress(text("progress"));
  task->setTitle(text("title"));
  task->setEpisode(text("episode"));
  task->setCurrentDownloadedEpisode(text("currentDownloadedEpisode"));
  task->setErrorCode(text("errorCode"));

  for (const QVariant& video : MVHD_arrayValueForKey(record, "videos").toList()) {
    task->videos.append(videoOf(video));
    task->videos.last()->task = task;
  }
  if (task->videos.isEmpty()) return task;
  if (task->type == DownloadTaskItem::kSingleVideo) task->quality = task->videos.last()->quality;
  task->loadCardImage(task->videos.first()->thumb_url);
  return task;
}

}  // namespace

QVariantList Page::taskToJsonData(const TaskList& tasks) {
  QVariantList records;
  for (const TaskPtr& task : tasks) records.append(recordOf(*task));
  return records;
}

TaskList Page::jsonDataToTask(const QVariantList& records) {
  TaskList tasks;
  for (const QVariant& record : records) {
    if (!isDictionary(record)) continue;
    tasks.append(taskOf(record));
    videoArray.append(tasks.last()->videos);
  }
  return tasks;
}

void Page::loadHistory() {
  QString path = NUVFileHelper::applicationSupportFileAppendingFilename(kHistoryFile);
  if (const QString older = NUVFileHelper::homeDirectoryAppendingFilename(kHistoryFile);
      !QFile::exists(path) && QFile::exists(older)) {
    path = older;
    QTimer::singleShot(kMoveDelay, this, [older] {
      NUVFileHelper::moveToApplicationSupportWithFilePath(older, kHistoryFile);
      // When a save came first, the move has failed and the older file is out of date.
      if (QFile::exists(NUVFileHelper::applicationSupportFileAppendingFilename(kHistoryFile))) {
        QFile::remove(older);
      }
    });
  }
  const QVariant history = NUVFileHelper::unarchivedObjectAtPath(path);
  mSavedHistory = history.toList();
  if (isArray(history) || !QFile::exists(path)) {
    return taskArrayController->setContent(jsonDataToTask(*mSavedHistory));
  }
  TaskList rest = jsonDataToTask(NUVFileHelper::salvagedObjectAtPath(path).toList());
  rest.removeIf([](const TaskPtr& task) { return task->videos.isEmpty(); });
  for (const TaskPtr& task : std::as_const(rest)) {
    task->setCurrentDownloadedEpisode(QString::number(task->videos.size()));
  }
  taskArrayController->setContent(rest);
  saveHistory();
}

void Page::saveHistory() {
  if (!mSavedHistory) return;
  QVariantList records = taskToJsonData(taskArray());
  if (records == *mSavedHistory && *mHistoryIsWritten) return;
  mSavedHistory = std::move(records);
  NUVFileHelper::archiveObjectToApplicationSupport(
      *mSavedHistory, kHistoryFile,
      [isWritten = mHistoryIsWritten](bool done) { *isWritten = done; });
  saveTasks(false);  // A full disk may refuse it.
}
