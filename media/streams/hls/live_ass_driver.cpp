/*
 * Reads SSA subtitles, from a file or from a stream without end, and gives out each dialogue line
 * as one packet of a single subtitle stream. Open gathers the text up to the [Events] heading and
 * its format line as the codec's header, and queues and sorts dialogue lines that come before it.
 * Read hands out queued events and fetches more lines when they are used up. Events are kept after
 * they are read, so a seek just moves an index among those known so far.
 */
#include "media/streams/hls/live_ass_driver.h"

extern "C" {
#include <libavcodec/defs.h>
}

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "common/osal/ascii_text.h"
#include "common/osal/number_text.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/media_input.h"

namespace streams {
namespace {
constexpr size_t kLongestLine = 1 << 20;
constexpr size_t kLongestHeader = 16 << 20;

// Lines in UTF-8, of a text in the encoding that its byte-order mark names.
class LineReader {
 public:
  explicit LineReader(ByteStream& bytes) : mIo(bytes.io()) {
    bytes.Peek(3);  // a failure shows at the first read
    const std::string head(bytes.head().begin(), bytes.head().end());
    // The mark is just looked at here. It is later read as a character, turned into UTF-8 and
    // stripped in Next.
    if (head.starts_with("\xff\xfe")) mReadUnit = avio_rl16;
    if (head.starts_with("\xfe\xff")) mReadUnit = avio_rb16;
  }

  // With its line end. Empty at the end and on a failure; a line that was begun is kept for later.
  std::string Next() {
    // A line continued from an earlier call keeps the position of its beginning.
    if (mLine.empty()) position = avio_tell(mIo);
    while (!mLine.ends_with('\n') && mLine.size() < kLongestLine && ReadCharacter()) continue;
    mLine = WithoutByteOrderMark(mLine);  // each segment may bring its own
    return mIo->error < 0 && mIo->eof_reached ? "" : std::exchange(mLine, {});
  }

  int64_t position = 0;  // of the last line

 private:
  bool ReadCharacter() {
    uint32_t code = mReadUnit ? mReadUnit(mIo) : avio_r8(mIo);
    // At the end the reading functions return 0, which a real zero byte does too, so the flag
    // decides.
    if (mIo->eof_reached) return false;
    if (!mReadUnit) {
      mLine += static_cast<char>(code);
      return true;
    }
    // A surrogate pair makes one character: 0xd83d and 0xde00 give 0x10000 + 0xf400 + 0x200 =
    // 0x1f600.
    if ((code & 0xfc00) == 0xd800)
      code = 0x10000 + ((code & 0x3ff) << 10) + (mReadUnit(mIo) & 0x3ff);
    uint8_t byte = 0;
    PUT_UTF8(code, byte, mLine += static_cast<char>(byte);)
    return true;
  }

  AVIOContext* const mIo;
  unsigned (*mReadUnit)(AVIOContext*) = nullptr;  // for UTF-16
  std::string mLine;
};

class LiveAssDriver : public InputDriver {
 public:
  explicit LiveAssDriver(AVFormatContext& context)
      : mContext(context), mLines(*ZudFormatContextGetExtra(&context)->bytes) {}

  int Open(const AVDictionary*) override;
  int Read(AVPacket* packet) override;
  int Seek(int stream, int64_t timestamp, int flags) override;

 private:
  // Times are in centiseconds.
  struct Event {
    std::string text;
    int64_t start;
    int64_t duration;
    int64_t position;
  };

  // False for a line that is no dialogue.
  bool Queue(std::string_view line);
  void ReadDialogues();
  int AddStream(const std::string& header);

  AVFormatContext& mContext;
  LineReader mLines;
  std::vector<Event> mEvents;  // all so far
  size_t mNext = 0;
};

int LiveAssDriver::Open(const AVDictionary*) {
  av_log(&mContext, AV_LOG_INFO, "corva_ass_read_header enter\n");
  std::string header;
  for (std::string line; !(line = mLines.Next()).empty();) {
    if (Queue(line)) continue;
    header += line;
    if (header.size() > kLongestHeader) return AVERROR_INVALIDDATA;
    if (!line.starts_with("[Events]")) continue;
    header += mLines.Next();  // the format of the lines to come
    break;
  }
  // Next answers an end and a failure alike with an empty line, so they are told apart here.
  if (mContext.pb->error < 0) return mContext.pb->error;
  std::ranges::stable_sort(mEvents, {}, &Event::start);
  return AddStream(header);
}

int LiveAssDriver::AddStream(const std::string& header) {
  AVStream* const stream = avformat_new_stream(&mContext, nullptr);
  if (!stream) return AVERROR(ENOMEM);
  stream->time_base = {1, 100};
  stream->pts_wrap_bits = 64;
  AVCodecParameters& codec = *stream->codecpar;
  codec.codec_type = AVMEDIA_TYPE_SUBTITLE;
  codec.codec_id = AV_CODEC_ID_ASS;
  // The padding is zeroed because decoders may read past the data; extradata_size leaves it out.
  codec.extradata = static_cast<uint8_t*>(av_mallocz(header.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!codec.extradata) return AVERROR(ENOMEM);
  std::ranges::copy(header, codec.extradata);
  codec.extradata_size = static_cast<int>(header.size());
  return 0;
}

// As the first event, "Dialogue: 0,0:00:01.50,0:00:04.00,Default,,Hi" becomes the text
// "0,0,Default,,Hi" with start 150 and duration 250. The leading number counts the events in the
// order read, and the times leave the text since the packet carries them.
bool LiveAssDriver::Queue(std::string_view line) {
  struct Time {
    int hours, minutes, seconds, hundredths;
    int64_t total() const { return (hours * 3600L + minutes * 60L + seconds) * 100 + hundredths; }
  } start{}, end{};
  constexpr size_t kLayerAt = 10;
  int textAt = 0;
  const int found =
      sscanf(std::string(line).c_str(), "Dialogue: %*[^,],%9d:%9d:%9d%*c%9d,%9d:%9d:%9d%*c%9d,%n",
             &start.hours, &start.minutes, &start.seconds, &start.hundredths, &end.hours,
             &end.minutes, &end.seconds, &end.hundredths, &textAt);
  // %n does not count as a conversion, so textAt shows whether the comma after the end time was
  // reached.
  if (found < 8 || textAt <= 0) return false;
  line = line.substr(0, line.find_last_not_of("\r\n") + 1);
  const std::string order = std::to_string(mEvents.size());
  const std::string layer = std::to_string(LeadingInt32(line.substr(kLayerAt)));
  mEvents.push_back({order + ',' + layer + ',' + std::string(line.substr(textAt)), start.total(),
                     end.total() - start.total(), mLines.position});
  return true;
}

// A file is read to its end. A stream may never have one, so there the first line must do.
void LiveAssDriver::ReadDialogues() {
  const bool isFile = mContext.pb->seekable & AVIO_SEEKABLE_NORMAL;
  // An end met earlier must not keep a stream that has grown since from being read on.
  mContext.pb->eof_reached = 0;
  for (std::string line; !(line = mLines.Next()).empty();) {
    if (Queue(line) && !isFile) return;
  }
}

int LiveAssDriver::Read(AVPacket* packet) {
  if (mNext == mEvents.size()) ReadDialogues();
  if (mNext == mEvents.size()) return mContext.pb->error < 0 ? mContext.pb->error : AVERROR_EOF;
  const Event& event = mEvents[mNext];
  // On failure mNext stays, so the same event is tried again at the next read.
  if (av_new_packet(packet, static_cast<int>(event.text.size())) < 0) return AVERROR(ENOMEM);
  std::ranges::copy(event.text, packet->data);
  packet->pts = packet->dts = event.start;
  packet->duration = event.duration;
  packet->pos = event.position;
  packet->flags |= AV_PKT_FLAG_KEY;
  packet->stream_index = 0;
  ++mNext;
  return 0;
}

// To the first line that is still shown at that time, or comes later.
int LiveAssDriver::Seek(int, int64_t timestamp, int flags) {
  if (flags & AVSEEK_FLAG_BYTE) return AVERROR(ENOSYS);
  if (mEvents.empty()) return AVERROR(ERANGE);
  // An event from 100 to 350 is still shown at 300, since 350 > 300, and is chosen. Without a
  // match mNext becomes the number of events, so the next Read goes on to fetch new lines.
  const auto first = std::ranges::find_if(mEvents, [=](const Event& event) {
    return event.start >= timestamp || event.start + event.duration > timestamp;
  });
  mNext = first - mEvents.begin();
  return 0;
}

const AVInputFormat kFormat = NamedFormat("corva_live_ass", "SSA (SubStation Alpha) subtitle");
}  // namespace

const InputDriverRow kLiveAssDriver{&kFormat, nullptr,
                                    [](AVFormatContext& context) -> std::unique_ptr<InputDriver> {
                                      return std::make_unique<LiveAssDriver>(context);
                                    }};

}  // namespace streams
