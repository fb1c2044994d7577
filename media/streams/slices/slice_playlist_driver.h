#pragma once

#include <map>

#include "media/streams/input/input_driver.h"
#include "media/streams/input/media_input.h"
#include "media/streams/slices/slice_list.h"
#include "media/streams/slices/slice_streams.h"

namespace streams {

extern const InputDriverRow kSlicePlaylistDriver;

// Plays a "#PLSEXTM3U" list of separate media files as one input, with the streams of the first
// that it opens, or of the list's first two where those may have others. Presentation times are
// moved onto the list's timeline; decoding times are not. Its options are "start time", in
// milliseconds, and "first seek".
class SlicePlaylistDriver : public InputDriver {
 public:
  // For a slice whose video codec is not that of the one before: the player needs new decoders.
  static constexpr int kCodecChanged = AVERROR(ENOEXEC);

  explicit SlicePlaylistDriver(AVFormatContext& parent);

  int Open(const AVDictionary* options) override;
  int Read(AVPacket* packet) override;
  int Seek(int stream, int64_t timestamp, int flags) override;
  const AVFormatContext* OnlyFile() const override;

 private:
  // Where the sound of the current slice begins and ends on the timeline.
  struct Marks {
    int64_t lastBegun = -1;  // the slice that got its begin mark last
    int64_t startMs = 0;
    int64_t endMs = 0;  // both 0 once the end is marked
  };

  // The time stamps of a transport stream begin anywhere. Microseconds.
  static int64_t FirstStamp(const AVFormatContext& input) {
    return std::max<int64_t>(input.start_time, 0);
  }
  SliceList::Slice& Current() { return mList.slices[mCurrent]; }
  // What takes the current slice's time stamps to their place behind the slices before it.
  int64_t PlaceInFilm() { return Current().start + FirstStamp(mParent) - FirstStamp(*mInput); }
  bool IsRtmpe() const { return mParent.flags & AVFMT_FLAG_MIRVO_RTMPE; }

  int OpenFirstSlice(const std::string& text);
  int OpenCurrent();
  int LearnStreams();
  int CopyStreams();
  void ChooseInsertion();

  int ReadFromSlice(AVPacket* packet);
  int ReadOn(AVPacket* packet);
  void MarkSound(AVPacket& packet, const AVStream& stream);
  int FollowRtmpe(const AVPacket& packet, const AVStream& stream);
  int HandOut(AVPacket& packet, const AVStream& stream);
  int InsertParameterSets(AVPacket& packet, const AVStream& stream);
  bool IsRepeated(const AVPacket& packet);
  int AwaitPieces();
  void GoOnInNewPieces();
  int SwitchSlice();
  int ReadFailure(int result);

  bool ListsPieces() const;
  bool ListPiecesAnew();
  int EnterForSeek(size_t index);
  int SeekInSlice(const AVStream& stream, int64_t offset, int flags);

  AVFormatContext& mParent;
  HlxFFmpegData& mExtra;
  SliceList mList;
  size_t mCurrent = 0;
  FormatContextPtr mInput;  // of the current slice; null when it isn't open
  SliceStreams mStreams{mParent};
  Marks mMarks;
  bool mFirstSeek = true;
  int mSeekFlags = 0;
  bool mNeedReseek = false;  // an RTMPE slice has broken off
  int mNalLength = 0;        // 0: no parameter sets are inserted
  bool mInsertionPending = false;

  // For an only file that is an MP4 in pieces, and may still be written.
  int64_t mListedSize = 0;           // of the file, when its pieces were listed
  FormatContextPtr mFirstOpened;     // once another took its place: it knows that the file grows
  std::map<int, int64_t> mReadUpTo;  // the latest decoding time since a seek, by the file's stream
  bool mRepeats = false;             // reads again what was handed out
};

}  // namespace streams
