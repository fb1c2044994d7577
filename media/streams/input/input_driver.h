#pragma once

extern "C" {
#include <libavformat/avformat.h>
}

#include <memory>
#include <span>
#include <string_view>

namespace streams {

// A demuxer of our own. It belongs to a context whose `url`, `pb`, `iformat` and side block, with
// its bytes, are set. That context never reaches FFmpeg's reading, seeking or probing.
class InputDriver {
 public:
  virtual ~InputDriver() = default;

  // Makes the streams and describes them completely. `options` are the opener's, and may be null.
  virtual int Open(const AVDictionary* options) = 0;
  virtual int Read(AVPacket* packet) = 0;
  // `stream` is one of the context's, and `timestamp` in its time base.
  virtual int Seek(int stream, int64_t timestamp, int flags) = 0;
  // The input that it reads, when all of the film lies in one file on disk. It may grow; the
  // context's `duration` is then raised.
  virtual const AVFormatContext* OnlyFile() const { return nullptr; }
};

struct InputDriverRow {
  const AVInputFormat* format;  // with the names only
  // Scores an input's first bytes from 0 to 100. Null for a driver that is only chosen by name.
  int (*probe)(std::string_view head);
  std::unique_ptr<InputDriver> (*create)(AVFormatContext& context);
};

// For any thread. The row must stay alive.
void RegisterInputDriver(const InputDriverRow* row);
// Null when the format is not a driver's.
const InputDriverRow* FindInputDriver(const AVInputFormat* format);
// The format of the first driver that is sure of these bytes, or null.
const AVInputFormat* ProbeInputDrivers(std::string_view head);
// Ours before FFmpeg's; null for an unknown name.
const AVInputFormat* FindInputFormat(const char* name);

// What a driver's `format` points to.
AVInputFormat NamedFormat(const char* name, const char* longName);
// Adds a stream that is described like one of an inner input. Null when memory is short.
AVStream* AddStreamLike(AVFormatContext& context, const AVStream& model);
using Streams = std::span<AVStream* const>;
inline Streams StreamsOf(const AVFormatContext& context) {
  return {context.streams, context.nb_streams};
}
// Pieces of one film may order their streams differently. For the second sound of `own`, say, the
// second sound of `others`; null when there is none.
AVStream* FindCounterpart(const AVStream& stream, Streams own, Streams others);
// Sets the context's start time to that of its earliest picture or sound.
void TakeStartTimeFromStreams(AVFormatContext& context);

}  // namespace streams
