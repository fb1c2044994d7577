/*
 * Presents an HLS address as one input that carries the streams of its media playlists side by
 * side. Opening parses the outer playlist, makes a PlaylistInput for it or for the alternatives of
 * a master playlist, drops those that fail or are empty, and picks start segments before it opens
 * them. A read first follows changes in which streams are wanted, then gives out the waiting
 * packet with the lowest decoding time. The time and segment number kept from that packet tell a
 * playlist that is switched on later where to join.
 */
#include "media/streams/hls/hls_driver.h"

extern "C" {
#include <libavutil/avstring.h>
}

#include <list>

#include "common/osal/ascii_text.h"
#include "common/osal/clock_time.h"
#include "media/streams/hls/playlist_input.h"

namespace streams::hls {
namespace {

// A plain M3U list also begins with #EXTM3U, so a tag peculiar to HLS must be in the head too:
// #EXTM3U followed by just #EXTINF lines scores 0.
int Probe(std::string_view head) {
  const auto holds = [head](const char* tag) { return head.find(tag) != head.npos; };
  const bool isHls = WithoutByteOrderMark(head).starts_with("#EXTM3U") &&
                     (holds("#EXT-X-STREAM-INF:") || holds("#EXT-X-TARGETDURATION:") ||
                      holds("#EXT-X-MEDIA-SEQUENCE:"));
  return isHls ? AVPROBE_SCORE_MAX : 0;
}

bool BelongsTo(const Rendition& rendition, const Variant& variant) {
  return rendition.group == (rendition.isAudio ? variant.audioGroup : variant.videoGroup);
}

// The "comment" entry doubles as the mark of a stream that is already described. Two renditions
// within one input thus go to its first and second stream of that kind, and a call that finds no
// unmarked stream changes nothing.
void Describe(const PlaylistInput& input, const Rendition& rendition) {
  const AVMediaType type = rendition.isAudio ? AVMEDIA_TYPE_AUDIO : AVMEDIA_TYPE_VIDEO;
  for (AVStream* stream : input.streams()) {
    if (stream->codecpar->codec_type != type ||
        av_dict_get(stream->metadata, "comment", nullptr, 0))
      continue;
    if (!rendition.language.empty())
      av_dict_set(&stream->metadata, "language", rendition.language.c_str(), 0);
    av_dict_set(&stream->metadata, "comment", rendition.name.c_str(), 0);
    stream->disposition |= rendition.disposition;
    return;
  }
}

class HlsDriver : public InputDriver {
 public:
  explicit HlsDriver(AVFormatContext& outer) : mOuter(outer) {}

  int Open(const AVDictionary* options) override {
    mContext.emplace(mOuter, options);
    return hls_read_header();
  }
  int Read(AVPacket* packet) override { return hls_read_packet(packet); }
  int Seek(int stream, int64_t timestamp, int flags) override;

 private:
  int hls_read_header();
  int hls_read_packet(AVPacket* packet);

  PlaylistInput* FindInput(const std::string& url);
  PlaylistInput& AddInput(const std::string& url, Origin namedBy);
  int LoadAlternatives(const ParsedPlaylist& master, Origin origin);
  // Drops the inputs for which `step` fails. Answers the last failure when none is left.
  template <class Step>
  int KeepThoseThat(Step step);
  void ChooseStartSegments();
  int64_t SelectSegment(Playlist& playlist);
  void DescribeProgram(const Variant& variant, const std::vector<Rendition>& renditions);
  void DescribeWhole();
  void FollowDiscards();
  bool Has(AVMediaType type) const {
    return std::ranges::any_of(StreamsOf(mOuter), [type](const AVStream* stream) {
      return stream->codecpar->codec_type == type;
    });
  }
  // The time of the playlist's beginning.
  int64_t StartTime() const {
    // With a first timestamp of 12 s and 10 s of segments passed over at the start, the beginning
    // lies at 2 s. This reads the last input, so the list must not be empty.
    return (mOuter.start_time == AV_NOPTS_VALUE ? 0 : mOuter.start_time) -
           mInputs.back().playlist.passedOver.value_or(0);
  }

  AVFormatContext& mOuter;
  std::optional<HLSContext> mContext;
  // Stays in the order of AlternativesOf, so the last one serves as the main playlist. A list
  // keeps references to the other inputs valid while some are added or dropped.
  std::list<PlaylistInput> mInputs;
  // Of the last packet, for a playlist that joins in.
  int64_t mCurrentTime = AV_NOPTS_VALUE;
  int64_t mCurrentSeqNo = 0;
};

int HlsDriver::hls_read_header() {
  ByteStream& bytes = *mContext->extra.bytes;
  ParsedPlaylist parsed;
  if (const int error = mContext->Parse(bytes, mOuter.url, &parsed)) return error;
  if (parsed.variants.empty()) {
    // A lone media playlist stands as its own variant, so that DescribeProgram later finds its
    // input by the same address.
    parsed.variants.push_back({.url = mOuter.url});
    mContext->Adopt(AddInput(mOuter.url, Origin::kProgram).playlist, std::move(parsed.media),
                    bytes.origin());
  } else if (const int error = LoadAlternatives(parsed, bytes.origin())) {
    return error;
  }
  mInputs.remove_if([](const PlaylistInput& input) { return input.playlist.segments.empty(); });
  if (mInputs.empty()) {
    av_log(&mOuter, AV_LOG_WARNING, "Empty playlist\n");
    return AVERROR_EOF;
  }

  ChooseStartSegments();
  if (char* const whitelist = mOuter.protocol_whitelist) {
    mOuter.protocol_whitelist = av_asprintf("%s,DS", whitelist);
    av_free(whitelist);
  }
  if (const int error = KeepThoseThat([](PlaylistInput& input) { return input.Open(); }))
    return error;
  // Has to come before the programs are described, since they take in just the streams that exist
  // by then.
  if (!Has(AVMEDIA_TYPE_VIDEO) || !Has(AVMEDIA_TYPE_AUDIO)) {
    for (PlaylistInput& input : mInputs) input.AddLateStreams();
  }
  for (const Variant& variant : parsed.variants) DescribeProgram(variant, parsed.renditions);
  DescribeWhole();
  return 0;
}

PlaylistInput* HlsDriver::FindInput(const std::string& url) {
  for (PlaylistInput& input : mInputs) {
    if (input.playlist.url == url) return &input;
  }
  return nullptr;
}

PlaylistInput& HlsDriver::AddInput(const std::string& url, Origin namedBy) {
  Playlist& playlist = mInputs.emplace_back(*mContext).playlist;
  playlist.index = static_cast<int>(mInputs.size()) - 1;
  playlist.url = url;
  playlist.namedBy = namedBy;
  return mInputs.back();
}

int HlsDriver::LoadAlternatives(const ParsedPlaylist& master, Origin origin) {
  for (const std::string& url : AlternativesOf(master)) AddInput(url, origin);
  return KeepThoseThat([this](PlaylistInput& input) { return mContext->Load(input.playlist); });
}

template <class Step>
int HlsDriver::KeepThoseThat(Step step) {
  int failure = 0;
  for (auto input = mInputs.begin(); input != mInputs.end();) {
    const int result = step(*input);
    // An interruption ends the loop at once, where another failure just costs that input and lets
    // the next one try.
    if (result == AVERROR_EXIT) return result;
    if (result < 0) failure = result;
    input = result < 0 ? mInputs.erase(input) : std::next(input);
  }
  return mInputs.empty() ? failure : 0;
}

void HlsDriver::ChooseStartSegments() {
  int64_t highest = 0;
  for (PlaylistInput& input : mInputs) {
    input.playlist.curSeqNo = SelectSegment(input.playlist);
    highest = std::max(highest, input.playlist.curSeqNo);
  }
  // A live playlist may have moved on while the others were loaded.
  for (PlaylistInput& input : mInputs) {
    Playlist& list = input.playlist;
    // If one list starts at 107 and another at 106 but already holds 107, the second moves up to
    // 107 too. A wider gap is left as it is.
    if (!list.finished && list.curSeqNo == highest - 1 && highest < list.endSeqNo())
      list.curSeqNo = highest;
    // Must follow the move above, as it measures the time before the final start segment.
    if (list.finished || list.isEvent) list.passedOver = list.StartOf(list.curSeqNo);
  }
}

// A finished list is placed by time. A live one goes by the number of the last packet's segment if
// it still lists that number, and otherwise by live_start_index.
int64_t HlsDriver::SelectSegment(Playlist& list) {
  const bool joinsIn = mContext->hasReadPacket;
  // After a failure the reader tries again.
  if (!list.finished && joinsIn && SteadyUs() - list.lastLoadTime >= list.ReloadInterval())
    mContext->Load(list);
  if (list.finished)
    return list.PlaceOf(mCurrentTime == AV_NOPTS_VALUE ? -1 : mCurrentTime - StartTime()).seqNo;
  if (joinsIn && mCurrentSeqNo >= list.startSeqNo && mCurrentSeqNo < list.endSeqNo())
    return mCurrentSeqNo;
  // With ten segments from number 100, an index of -3 gives 107, 20 is cut to 109, and -15 is
  // raised to 100.
  const int64_t count = std::ssize(list.segments), wanted = mContext->live_start_index;
  return list.startSeqNo +
         std::max<int64_t>(wanted < 0 ? count + wanted : std::min(wanted, count - 1), 0);
}

void HlsDriver::DescribeProgram(const Variant& variant, const std::vector<Rendition>& renditions) {
  const PlaylistInput* const own = FindInput(variant.url);
  AVProgram* const program = own ? av_new_program(&mOuter, mOuter.nb_programs) : nullptr;
  if (!program) return;
  av_dict_set_int(&program->metadata, "variant_bitrate", variant.bandwidth, 0);
  const auto include = [&](const PlaylistInput& input) {
    for (const AVStream* stream : input.streams())
      av_program_add_stream_index(&mOuter, program->id, stream->index);
  };
  include(*own);
  for (AVStream* stream : own->streams())
    av_dict_set_int(&stream->metadata, "variant_bitrate", variant.bandwidth, 0);
  for (const Rendition& rendition : renditions) {
    // Without an address the rendition lies within the variant's own segments. Including that
    // input again adds nothing, as the library skips an index that a program already has.
    const PlaylistInput* const input = rendition.url.empty() ? own : FindInput(rendition.url);
    if (!input || !BelongsTo(rendition, variant)) continue;
    include(*input);
    Describe(*input, rendition);
  }
}

void HlsDriver::DescribeWhole() {
  const Playlist& main = mInputs.back().playlist;  // the variants stand behind the renditions
  if (main.finished) mOuter.duration = main.Duration();
  TakeStartTimeFromStreams(mOuter);
  // The sourcer asks here, and how the playlist's own bytes came says nothing of the film.
  const bool seekable = main.finished || main.isEvent;
  mOuter.pb->seekable = seekable ? AVIO_SEEKABLE_NORMAL : 0;
  if (!seekable) mOuter.ctx_flags |= AVFMTCTX_UNSEEKABLE;
}

// Moves an input just when its wanted state changes; without that test each read would throw its
// position away.
void HlsDriver::FollowDiscards() {
  for (PlaylistInput& input : mInputs) {
    if (input.IsWanted() == input.active) continue;
    input.active = !input.active;
    av_log(&mOuter, AV_LOG_INFO, "%s receiving playlist %d\n", input.active ? "Now" : "No longer",
           input.playlist.index);
    input.MoveTo(input.active ? SelectSegment(input.playlist) : 0, {.time = mCurrentTime});
  }
}

int HlsDriver::hls_read_packet(AVPacket* packet) {
  FollowDiscards();
  mContext->hasReadPacket = true;
  PlaylistInput* earliest = nullptr;
  for (PlaylistInput& input : mInputs) {
    // An input that has ended or is switched off is passed over, so the end is reported when none
    // has a packet left.
    const int result = input.active ? input.Peek() : AVERROR_EOF;
    if (result == AVERROR_EOF) continue;
    if (result < 0) return result;
    // AV_NOPTS_VALUE is the lowest int64_t, so a packet without a time goes out first. On equal
    // times the input that stands first in the list wins.
    if (!earliest || input.NextDts() < earliest->NextDts()) earliest = &input;
  }
  if (!earliest) return AVERROR_EOF;
  // A packet without a time leaves the earlier one standing.
  if (earliest->NextDts() != AV_NOPTS_VALUE) mCurrentTime = earliest->NextDts();
  mCurrentSeqNo = earliest->playlist.curSeqNo;
  earliest->Take(packet);
  return 0;
}

int HlsDriver::Seek(int stream, int64_t timestamp, int flags) {
  if ((flags & AVSEEK_FLAG_BYTE) || (mOuter.ctx_flags & AVFMTCTX_UNSEEKABLE))
    return AVERROR(ENOSYS);
  AVStream* const sought = mOuter.streams[stream];
  const bool backward = flags & AVSEEK_FLAG_BACKWARD, anyFrame = flags & AVSEEK_FLAG_ANY;
  // Counts from the playlist's beginning: with StartTime at 2 s, a target of 32 s becomes 30 s.
  // The subtraction saturates, so an extreme timestamp cannot overflow it.
  int64_t time = av_sat_sub64(av_rescale_q(timestamp, sought->time_base, kMicros), StartTime());
  const auto owner = std::ranges::find_if(mInputs, [&](const PlaylistInput& input) {
    return std::ranges::count(input.streams(), sought) > 0;
  });
  if (owner == mInputs.end()) return AVERROR(EIO);
  if (!backward && mOuter.duration > 0 && time > mOuter.duration) return AVERROR(EIO);

  // The last key frame that is sure to lie before the target is the one that begins its segment.
  const bool toSegmentStart = backward && !anyFrame;
  // With segments of 10 s, a backward seek to 34 s goes to 30 s, and the other inputs are then
  // placed by that time as well.
  if (toSegmentStart) time = owner->playlist.PlaceOf(time).start;
  mCurrentTime = av_sat_add64(time, StartTime());
  for (PlaylistInput& input : mInputs) {
    const bool isOwner = &input == &*owner;
    const Playlist::Place place = input.playlist.PlaceOf(time);
    // An input with a segment that begins exactly at the new time gets no time to skip to. One
    // whose segment begins at 28 s is given the 30 s, so that it can meet the others there.
    const bool fromItsStart = toSegmentStart && place.start == time;
    input.MoveTo(place.seqNo, {.time = fromItsStart ? AV_NOPTS_VALUE : mCurrentTime,
                               .keyStream = isOwner && !anyFrame ? stream : -1});
  }
  return 0;
}

const AVInputFormat kFormat = NamedFormat("hls,applehttp", "Apple HTTP Live Streaming");
}  // namespace
}  // namespace streams::hls

const streams::InputDriverRow streams::kHlsDriver{
    &hls::kFormat, hls::Probe, [](AVFormatContext& context) -> std::unique_ptr<InputDriver> {
      return std::make_unique<hls::HlsDriver>(context);
    }};
