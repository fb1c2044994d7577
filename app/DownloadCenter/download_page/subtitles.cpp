// The subtitles of a film that has been downloaded.

#include <QFile>
#include <QUrl>

#include "app/ComponentCenter/network/json_client.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/PlayCenter/models/film_subtitles.h"
#include "player/playerengine/playinfo/play_service.h"

using Page = MediaDownloadViewController;

// The daemon leaves them out. Without them the film is still whole, so those that don't come wait
// for the next start.
void Page::fetchSubtitles(const VideoPtr& video) {
  video->awaitsSubtitles = true;
  const auto end = [self = QPointer(this), video] {
    video->awaitsSubtitles = false;
    if (self) self->saveTasks(false);
  };
  const QString vid =
      QUrl::fromPercentEncoding(video->downurl.section("://", 1).section('?', 0, 0).toUtf8());
  HLPPlayService::request(
      {.id = vid}, [film = video->file_path, end](const PlayInfoExchange& answer) {
        if (answer.error) return;
        const QList<OfferedSubtitle> offered = subtitlesIn(answer.data);
        if (offered.isEmpty()) return end();
        const auto missing = std::make_shared<qsizetype>(offered.size());
        int number = 0;
        for (const OfferedSubtitle& subtitle : offered) {
          const QString path = pathBeside(film, number++, subtitle);
          MVJsonClient::sharedInstance()->downloadFileWithOption(
              subtitle.url, path,
              [film, path, missing, end](const auto&) {
                if (!QFile::exists(film)) QFile::remove(path);  // deleted in the meantime
                if (--*missing == 0) end();
              },
              [path](const auto&) { qWarning("no subtitle %s", qUtf8Printable(path)); });
        }
      });
}

void Page::fetchMissingSubtitles() {
  for (const VideoPtr& video : listedVideos()) {
    // Beside a film whose disk is away they would be taken for leftovers.
    if (video->awaitsSubtitles && QFile::exists(video->file_path)) fetchSubtitles(video);
  }
}
