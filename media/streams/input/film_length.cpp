/*
 * Measures a film on disk by opening its file a second time. FFmpeg is asked for the length first,
 * under small limits. Where it has none, packets are read from near the end of the file, and the
 * latest end of a packet counts, less the film's start. A tail without packets is followed by a
 * longer one, on another fresh input.
 */
#include "media/streams/input/film_length.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "common/osal/big_endian.h"
#include "media/rezav/base/records.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/input_driver.h"
#include "media/streams/input/media_input.h"

namespace streams {
namespace {

// A piece of Matroska begins every few seconds, and nothing can be read before the first.
constexpr int64_t kShortestTail = 2 << 20;
constexpr int64_t kLongestTail = 128 << 20;

FormatContextPtr OpenAgain(const AVFormatContext& film) {
  AVFormatContext* opened = ZudFormatContextAlloc();
  if (!opened) return nullptr;
  // Lets whoever interrupts the film's own input also interrupt this one.
  opened->interrupt_callback = film.interrupt_callback;
  ZudFormatOpenInput(&opened, film.url, nullptr, nullptr, nullptr);
  return FormatContextPtr(opened);
}

// Its tracks are known, and only the time stamps are wanted.
int64_t ToldLength(AVFormatContext& film) {
  film.probesize = 200'000;
  film.max_analyze_duration = 1;
  film.fps_probe_size = 0;
  // The leading :: picks FFmpeg's function, not the one of that name in this namespace.
  return ::avformat_find_stream_info(&film, nullptr) < 0 ? 0 : film.duration;
}

// From within a tag, FFmpeg would take sound or pictures for the length of the next.
int64_t NextFlvTag(AVIOContext* bytes, int64_t from) {
  constexpr size_t kHead = 11, kLengthAt = 1, kStreamAt = 8, kThree = 3, kFour = 4;
  std::vector<uint8_t> tail(std::max<int64_t>(avio_size(bytes) - from, 0));
  avio_seek(bytes, from, SEEK_SET);
  tail.resize(std::max(avio_read(bytes, tail.data(), static_cast<int>(tail.size())), 0));
  for (size_t at = 0; at + kHead + kFour <= tail.size(); ++at) {
    // A tag is 11 bytes of head, its data, and then four bytes that repeat the length of both.
    // With 100 bytes of data `whole` is 111, and the four bytes behind must say 111. That and a
    // stream number of 0 tell a real tag from chance bytes.
    const size_t whole = kHead + GetBE(&tail[at + kLengthAt], kThree);
    if (GetBE(&tail[at + kStreamAt], kThree) == 0 && at + whole + kFour <= tail.size() &&
        GetBE(&tail[at + whole], kFour) == whole)
      return from + static_cast<int64_t>(at);
  }
  return from;
}

struct Tail {
  bool isRead = false;
  int64_t end = 0;  // of the film, by the latest time stamp
};

Tail ReadTail(AVFormatContext& film, int64_t from) {
  if (film.iformat->name == std::string_view("flv")) from = NextFlvTag(film.pb, from);
  Tail tail;
  // A failed seek counts as read with an end of 0, so LengthByTail stops trying and comes to 0.
  if (av_seek_frame(&film, -1, from, AVSEEK_FLAG_BYTE) < 0) return {true};
  for (const sp<AVPacket> packet = NewPacket(); av_read_frame(&film, packet.get()) >= 0;) {
    tail.isRead = true;
    const AVRational base = film.streams[packet->stream_index]->time_base;
    // Packets come in decoding order, so the last one read need not be the last one shown; hence
    // the maximum. A pts of 90000 with a duration of 3000 at 1/90000 ends at 1,033,333
    // microseconds.
    if (packet->pts != AV_NOPTS_VALUE)
      tail.end = std::max(tail.end, av_rescale_q(av_sat_add64(packet->pts, packet->duration), base,
                                                 {1, AV_TIME_BASE}));
    av_packet_unref(packet.get());
  }
  return tail;
}

int64_t LengthByTail(const AVFormatContext& film) {
  const int64_t size = avio_size(film.pb);
  Tail tail;
  // Tries 2, 8, 32 and 128 MiB. A file of 20 MiB is read from its beginning in the third round at
  // the latest, and the break ends the search there.
  for (int64_t length = kShortestTail; !tail.isRead && length <= kLongestTail; length *= 4) {
    const FormatContextPtr again = OpenAgain(film);
    if (!again) return 0;
    tail = ReadTail(*again, std::max<int64_t>(size - length, 0));
    if (length >= size) break;
  }
  // An unknown start, AV_NOPTS_VALUE, is negative and so counts as 0.
  return std::max<int64_t>(tail.end - std::max<int64_t>(film.start_time, 0), 0);
}

}  // namespace

const AVFormatContext* FileOnDisk(const AVFormatContext& film) {
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(&film);
  if (extra && extra->driver) return extra->driver->OnlyFile();
  const bool isFile = extra && extra->bytes && extra->bytes->origin() == Origin::kLocal &&
                      (film.pb->seekable & AVIO_SEEKABLE_NORMAL);
  return isFile ? &film : nullptr;
}

int64_t MeasureLength(const AVFormatContext& file) {
  const FormatContextPtr again = OpenAgain(file);
  const int64_t told = again ? ToldLength(*again) : 0;
  // An unknown duration is AV_NOPTS_VALUE, which is negative, so it leads to the tail as well.
  const int64_t length = told > 0 ? told : LengthByTail(file);
  // An interrupt cuts the reading short, and the film would seem shorter than it is.
  return IsInterrupted(file.interrupt_callback) ? 0 : length;
}

}  // namespace streams
