// An episode that is kept on the disk.

#include "common/osal/product_folders.h"
#include "tests/desktop/places.h"
#include "tests/tour/colours.h"
#include "tests/tour/subtitles.h"
#include "tests/tour/tour.h"

namespace tour {
namespace {

namespace fs = std::filesystem;
namespace main_window = desktop::main_window;
namespace play_window = desktop::play_window;
namespace downloaded_show_window = desktop::downloaded_show_window;
using desktop::isClockGround;

// Looks at the files directly in the folder, not in folders below it. While the folder does not
// exist, the error code keeps the iterator from throwing, and the answer is false. The ending
// includes its dot.
bool hasDownloaded(const char* ending) {
  std::error_code notYet;
  return std::ranges::any_of(
      fs::directory_iterator(FolderPath(ProductFolder::kWorking) / "VideoCache", notYet),
      [&](const auto& file) { return file.path().extension() == ending; });
}

}  // namespace

void Tour::downloadAndWatchOffline() {
  using namespace desktop::download_window;
  writeSubtitles(mStage.films() / mStage.kShow / "Part 1.ass");
  // The show is opened only when the catalogue lists the subtitle, since a client that came
  // earlier could get the episode without it.
  mViewer.await("the service has seen the subtitle", [&] {
    const auto catalogue = mStage.service().films().catalogue();
    return !catalogue->search(mStage.kShow).at(0).title.videos.at(0).subtitles.empty();
  });
  openShow();
  mViewer.awaitSubtitle();
  mViewer.click(play_window::kDownload);
  mViewer.turnTo(kTitle);
  // The click counts once the episode's field has turned blue; starting before that could download
  // nothing.
  mViewer.insist(
      "the first episode is chosen", [&] { mViewer.click(kFirstEpisode.centre()); },
      [&] { return mViewer.shows(kFirstEpisode, isButtonBlue); });
  mViewer.click(kStart);
  mViewer.awaitClosing();
  // Both files must be there before the service stops below, because nothing can be fetched after
  // that.
  mViewer.await("the episode and its subtitle are on the disk",
                [] { return hasDownloaded(".qvx") && hasDownloaded(".ass"); });

  // With this window closed, the title "第1集" found further down can only be that of the downloaded
  // episode.
  mViewer.turnTo("第1集");
  mViewer.closeWindow();

  mViewer.turnTo(main_window::kTitle);
  mViewer.click(main_window::kDownloads);
  mViewer.await("the download is listed with its picture",
                [&] { return mViewer.shows(main_window::kFirstDownload, isClockGround); });
  // The service stays away from here on, so the list, the film and the subtitle have to come from
  // the disk.
  mStage.stopService();
  mViewer.click(main_window::kFirstDownload.centre());
  mViewer.turnTo(mStage.kShow);
  mViewer.await("the episode is listed", [&] {
    return mViewer.shows(downloaded_show_window::kFirstEpisode, isClockGround);
  });
  // The file is there a moment before the list knows of it.
  mViewer.insist(
      "the episode opens", [&] { mViewer.click(downloaded_show_window::kFirstEpisode.centre()); },
      [&] { return mViewer.screen.find("第1集").has_value(); });
  // Opening is not enough: the clock film must play and its subtitle must show, both without the
  // service.
  mViewer.turnTo("第1集");
  mViewer.awaitPlaying(1);
  mViewer.awaitSubtitle();
}

}  // namespace tour
