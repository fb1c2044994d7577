// The subtitles of a film that has been downloaded.

#include <QFile>
#include <QUrl>

#include "app/ComponentCenter/network/json_client.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/PlayCenter/models/film_subtitles.h"
#include "player/playerengine/playinfo/play_service.h"

using Page = MediaDownloadViewController;

// The daemon leaves them out. Without them the film is still whole, so a failure is only logged.
void Page::fetchSubtitles(const VideoItem& video) {
  const QString vid =
      QUrl::fromPercentEncoding(video.downurl.section("://", 1).section('?', 0, 0).toUtf8());
  HLPPlayService::request({.id = vid}, [film = video.file_path](const PlayInfoExchange& answer) {
    int number = 0;
    for (const OfferedSubtitle& subtitle : subtitlesIn(answer.data)) {
      const QString path = pathBeside(film, number++, subtitle);
      MVJsonClient::sharedInstance()->downloadFileWithOption(
          subtitle.url, path,
          [film, path](const auto&) {
            if (!QFile::exists(film)) QFile::remove(path);  // deleted in the meantime
          },
          [path](const auto&) { qWarning("no subtitle %s", qUtf8Printable(path)); });
    }
  });
}
