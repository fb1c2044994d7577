/*
 * Opens a media file with libavformat and turns the first picture attached to one of its streams
 * into an image; a file that cannot be opened gives the null image.
 */
#include "app/PlayCenter/manager/film_cover.h"

#include <QFile>

extern "C" {
#include <libavformat/avformat.h>
}

#include <span>

#include "app/kit/images.h"
#include "media/streams/input/media_input.h"

QImage coverOf(const QString& path) {
  AVFormatContext* opened = ZudFormatContextAlloc();
  if (!opened) return {};
  ZudFormatContextGetExtra(opened)->isAlone = true;
  if (ZudFormatOpenInput(&opened, QFile::encodeName(path).constData(), nullptr, nullptr, nullptr) <
      0)
    return {};
  const FormatContextPtr input(opened);
  for (const AVStream* stream : std::span(input->streams, input->nb_streams)) {
    // The packet belongs to the stream, so its bytes are valid only while the input is open.
    const AVPacket& picture = stream->attached_pic;
    if (picture.size > 0)
      return kit::imageOf({reinterpret_cast<const char*>(picture.data), picture.size});
  }
  return {};
}
