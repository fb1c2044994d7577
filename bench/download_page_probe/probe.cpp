// Shows a download page with 200 rows, three of them running, and prints the share of a core that
// this process takes. That includes the few answers of the local service.

#include <unistd.h>

#include <QApplication>
#include <QElapsedTimer>

#include <ctime>

#include "app/DownloadCenter/download_page/download_page.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "service/local_service.h"

using namespace std::chrono_literals;

namespace {

constexpr int kRows = 200;
constexpr int kRunning = 3;

void runFor(std::chrono::milliseconds time) {
  QEventLoop loop;
  QTimer::singleShot(time, &loop, &QEventLoop::quit);
  loop.exec();
}

qsizetype count(const MediaDownloadViewController& page, const QString& state) {
  return std::ranges::count(page.videoArray, state, &VideoItem::state);
}

}  // namespace

int main(int argc, char** argv) {
  service::LocalService service;
  setenv("MIRVO_SERVICE", service.baseAddress().c_str(), 1);
  service.films().find(service::samples::kFilm);
  service.script("/media/", {.delay = 8s});
  if (!WriteWholeFile(FolderPath(ProductFolder::kWorking) / "pid", std::to_string(getpid())))
    return 1;

  const QApplication application(argc, argv);
  MediaDownloadViewController page;
  page.resize(1200, 800);
  page.show();
  runFor(3s);
  for (int i = 0; i < kRows; ++i) {
    const QString vid = service::samples::episodeId(service::samples::kLongShow, i / 2 + 1).c_str();
    const QString quality = i % 2 ? "mp4" : "hd2";
    page.downloadOneVideo(page.creatDownloadUrl(vid, vid, {}, quality), vid, quality, {});
  }
  // A video can be paused only once the daemon has told its state.
  while (count(page, task_states::kPaused) + count(page, task_states::kFinished) < kRows) {
    page.clickPauseButton();
    runFor(1s);
  }
  for (int i = 0; i < kRunning; ++i) page.controlTask(page.taskArray()[i]);
  runFor(3s);

  QElapsedTimer wall;
  wall.start();
  const std::clock_t before = std::clock();
  runFor(15s);
  const double seconds = static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
  std::printf("%lld rows, %lld running: %.2f %% of a core (wish: below 3)\n",
              page.taskArray().size(), count(page, task_states::kDownloading),
              seconds * 1e5 / wall.elapsed());
}
