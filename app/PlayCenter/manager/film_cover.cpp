#include "app/PlayCenter/manager/film_cover.h"

#include <QFile>

extern "C" {
#include <libavformat/avformat.h>
}

#include <span>

#include "media/streams/input/media_input.h"

QImage coverOf(const QString& path) {
  AVFormatContext* opened = nullptr;
  if (ZudFormatOpenInput(&opened, QFile::encodeName(path).constData(), nullptr, nullptr, nullptr) <
      0)
    return {};
  const FormatContextPtr input(opened);
  for (const AVStream* stream : std::span(input->streams, input->nb_streams)) {
    const AVPacket& picture = stream->attached_pic;
    const bool isPng = stream->codecpar->codec_id == AV_CODEC_ID_PNG;
    if (picture.size > 0)
      return QImage::fromData(picture.data, picture.size, isPng ? "PNG" : "JPEG");
  }
  return {};
}
