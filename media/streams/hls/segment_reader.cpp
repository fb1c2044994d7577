/*
 * Joins the segments of a playlist into one run of bytes for a demuxer. A read takes what waits in
 * mAhead, then the rest of the open segment, and moves curSeqNo on when that ends; OpenNext waits
 * until the number is listed, opens it and passes over segments that fail. The playlist and the
 * border queue are the caller's and are changed here. Where the demuxer must be replaced,
 * needsNewDemuxer is set and the stream ends with curSeqNo still at that segment, so that a new
 * reader begins there.
 */
#include "media/streams/hls/segment_reader.h"

#include <thread>
#include <utility>

#include "common/osal/big_endian.h"
#include "common/osal/clock_time.h"
#include "media/libnetcache/tools/mv_error.h"

namespace streams::hls {
namespace {
constexpr std::chrono::milliseconds kWaitStep{20};
// A reader so far beyond the playlist means that the server has begun to count anew.
constexpr int64_t kRestartDistance = 30;
constexpr size_t kLargestInitSection = 1 << 20;
// The size field of a tag can claim up to 256 MiB, which Fill would gather in memory.
constexpr size_t kLargestId3Tag = 1 << 20;
constexpr size_t kId3HeaderSize = 10;

// With header and footer; 0 when no tag begins here.
size_t Id3TagSize(std::string_view head) {
  if (head.size() < kId3HeaderSize || !head.starts_with("ID3")) return 0;
  size_t size = 0;
  // Seven bits of each byte count: 00 00 02 01 gives 2 * 128 + 1 = 257, so the tag has 267 bytes,
  // or 277 with a footer.
  for (const char byte : head.substr(6, 4)) size = size << 7 | (byte & 0x7f);
  const bool hasFooter = head[5] & 0x10;
  return size + kId3HeaderSize * (hasFooter ? 2 : 1);
}

std::optional<int64_t> Id3Timestamp(std::string_view tag) {
  static constexpr char kOwner[] = "com.apple.streaming.transportStreamTimestamp";
  // sizeof includes the closing zero, so the eight bytes of the time begin right behind the match.
  const size_t at = tag.find(std::string_view(kOwner, sizeof(kOwner)));
  if (at == tag.npos || tag.size() < at + sizeof(kOwner) + 8) return std::nullopt;
  const uint64_t ticks = GetBE(&tag[at + sizeof(kOwner)], 8);
  // MPEG time stamps have 33 bits, so a larger number can't be one.
  return ticks >> 33 == 0 ? std::optional<int64_t>(ticks) : std::nullopt;
}

// The same across reloads.
std::string NameOf(const Segment* section) {
  // Several sections may lie in one file and differ by their offset alone.
  return section ? section->url + '@' + std::to_string(section->offset) : "";
}
}  // namespace

SegmentReader::SegmentReader(HLSContext& context, Playlist& playlist, std::deque<Border>& borders)
    : mContext(context), mPlaylist(playlist), mBorders(borders) {
  interrupt = context.outer.interrupt_callback;
  // ByteStream::Create then marks its context as not seekable.
  streamed = true;
}

int SegmentReader::read_data(std::span<uint8_t> buffer) {
  for (;;) {
    if (const int error = mInput ? 0 : OpenNext()) return error;
    int count =
        static_cast<int>(mAhead.copy(reinterpret_cast<char*>(buffer.data()), buffer.size()));
    mAhead.erase(0, count);
    if (count == 0) count = ReadFromSegment(buffer);
    if (count > 0) mPosition += count;
    // An error within a segment counts like its end: the rest is given up and the next number
    // follows. An interruption leaves mInput open, so that a later read goes on in the same
    // segment.
    if (count > 0 || count == AVERROR_EXIT) return count;
    mInput.reset();
    ++mPlaylist.curSeqNo;
  }
}

int SegmentReader::OpenNext() {
  bool gaveUpOne = false, hasReloaded = false;
  // The count runs on over skipped segments, so max_reload bounds the whole call and not just the
  // wait for one number.
  for (int64_t reloads = 0;; ++mPlaylist.curSeqNo) {
    if (const int error = AwaitSegment(&reloads)) return error;
    Segment& segment = mPlaylist.segments[mPlaylist.curSeqNo - mPlaylist.startSeqNo];
    if (segment.gap) continue;
    if (OpenSegment(segment) == 0) return 0;
    mInput.reset();
    if (mPlaylist.needsNewDemuxer) return AVERROR_EOF;
    if (mContext.IsInterrupted() || mContext.extra.lastOpenResult == AVERROR_EXIT)
      return AVERROR_EXIT;
    // Tried for the first failure of a call alone, or a server that refuses the new address too
    // would be asked again and again. The decrement cancels the loop's increment, so the same
    // number is looked up in the reloaded list.
    if (!std::exchange(hasReloaded, true) && FindsNewAddress()) {
      --mPlaylist.curSeqNo;
      continue;
    }
    // It may have been this segment alone that the server couldn't send.
    if (mContext.HasLostServer() && std::exchange(gaveUpOne, true)) return MVERR_HTTP_TIMEOUT;
    av_log(&mContext.outer, AV_LOG_WARNING, "Failed to open segment of playlist %d\n",
           mPlaylist.index);
  }
}

// The segments of a live list may expire together with it.
bool SegmentReader::FindsNewAddress() {
  const int before = mPlaylist.renewals;
  return !mPlaylist.finished && IsRefused(mContext.extra.lastOpenResult) &&
         mContext.Load(mPlaylist) == 0 && mPlaylist.renewals != before;
}

// Each pass may reload, then looks for the number, then waits. AVERROR_EOF means that a finished
// list has no more, or that the passes are used up.
int SegmentReader::AwaitSegment(int64_t* reloads) {
  Playlist& list = mPlaylist;
  for (int64_t interval = list.ReloadInterval(); (*reloads)++ < mContext.max_reload;) {
    if (!list.finished && SteadyUs() - list.lastLoadTime >= interval) {
      if (const int error = mContext.Load(list)) {
        av_log(&mContext.outer, AV_LOG_WARNING, "Failed to reload playlist %d\n", list.index);
        mContext.outage.begin();
        if (error == AVERROR_EXIT || mContext.HasExpired() || mContext.outage.isVain())
          return error;
        // A failed load counts as one here, so that the next attempt waits for the interval too.
        list.lastLoadTime = SteadyUs();
      } else {
        mContext.outage.reset();
      }
      // For the case that nothing new has come.
      interval = std::max(list.targetDuration / 2, kShortestReloadInterval);
    }
    if (list.curSeqNo < list.startSeqNo) {
      av_log(&mContext.outer, AV_LOG_WARNING,
             "skipping %ld segments ahead, expired from playlists\n",
             list.startSeqNo - list.curSeqNo);
      list.curSeqNo = list.startSeqNo;
    }
    if (list.curSeqNo < list.endSeqNo()) return 0;
    if (list.finished) break;
    if (const int error = WaitForReload(interval)) return error;
    // With an end of 100, a reader at 130 goes on waiting, while one at 131 returns to the start
    // of the list.
    if (list.curSeqNo > list.endSeqNo() + kRestartDistance) {
      list.curSeqNo = list.startSeqNo;
      av_log(&mContext.outer, AV_LOG_ERROR, "playlist no need reload ! %ld,%ld,%zu", list.curSeqNo,
             list.startSeqNo, list.segments.size());
    }
  }
  return AVERROR_EOF;
}

int SegmentReader::WaitForReload(int64_t interval) const {
  // Short steps let an interruption or a forced update end the wait within about 20 ms.
  while (SteadyUs() - mPlaylist.lastLoadTime < interval) {
    if (mContext.IsInterrupted() || mContext.extra.hlsForceUpdateTime != 0) return AVERROR_EXIT;
    std::this_thread::sleep_for(kWaitStep);
  }
  return 0;
}

int SegmentReader::OpenSegment(Segment& segment) {
  // At position 0 nothing has been handed out, so the demuxer can still learn the new streams.
  // Without that test a new reader, which starts at this very segment, would end at once again.
  mPlaylist.needsNewDemuxer = segment.discontinuity && mPosition > 0;
  if (mPlaylist.needsNewDemuxer) return AVERROR_EOF;
  std::string init;
  const std::string initName = NameOf(segment.initSection.get());
  // This comes before the segment is opened, as LoadInitSection uses mInput and mLeft itself.
  // Equal bytes under another name aren't handed out twice, and the first section needs no new
  // demuxer because mInit is still empty.
  if (segment.initSection && initName != mInitName) {
    if (const int error = LoadInitSection(*segment.initSection, &init)) return error;
    if (init == mInit) init.clear();
    mPlaylist.needsNewDemuxer = !init.empty() && !mInit.empty();
    if (mPlaylist.needsNewDemuxer) return AVERROR_EOF;
  }
  if (const int error = mContext.open_input(mPlaylist, segment, &mInput)) return error;
  mLeft = segment.size;

  const bool isPlaced = mPlaylist.finished && mPlaylist.passedOver;
  Border border{mPosition, segment.discontinuity && !isPlaced, std::nullopt};
  std::string head;
  if (const int error = TakeId3Tags(head, &border.id3Timestamp)) return error;
  if (border.discontinuity)
    av_log(&mContext.outer, AV_LOG_ERROR, "get discontinuity, update base pts.");
  if (mPlaylist.passedOver && (mPosition == 0 || (isPlaced && segment.discontinuity)))
    border.start = mPlaylist.StartBehindDiscontinuity(mPlaylist.curSeqNo);
  // Nothing can fail from here on. A segment that failed earlier has left no border, and mInitName
  // still has its old value, so the next segment loads the init section again.
  if (border.discontinuity || border.id3Timestamp || border.start) mBorders.push_back(border);
  mInitName = initName;
  if (!init.empty()) mInit = init;
  mAhead = init + head;
  return 0;
}

int SegmentReader::LoadInitSection(Segment& section, std::string* bytes) {
  if (const int error = mContext.open_input(mPlaylist, section, &mInput)) return error;
  mLeft = section.size;
  const int result = Fill(*bytes, kLargestInitSection);
  mInput.reset();
  return result;
}

int SegmentReader::ReadFromSegment(std::span<uint8_t> buffer) {
  // mLeft is what remains of a byte range: with 1000 left, a buffer of 4096 is cut to 1000, and
  // the next call reports the end without asking the server. A negative value sets no limit.
  if (mLeft == 0) return AVERROR_EOF;
  if (mLeft > 0) buffer = buffer.first(std::min<size_t>(buffer.size(), mLeft));
  const auto began = MVRetryPause::Clock::now();
  const int count = ffurl_read(*mInput, buffer);
  // It may have waited for the server all that time.
  if (count < 0 && count != AVERROR_EOF) mContext.outage.begin(began);
  if (count > 0 && mLeft > 0) mLeft -= count;
  return count;
}

int SegmentReader::Fill(std::string& bytes, size_t size) {
  uint8_t block[4096];
  while (bytes.size() < size) {
    const int count = ReadFromSegment({block, std::min(sizeof(block), size - bytes.size())});
    // The segment's end is no failure, so callers must expect fewer bytes than they asked for.
    if (count < 0) return count == AVERROR_EOF ? 0 : count;
    bytes.append(block, block + count);
  }
  return 0;
}

// Leaves in `head` what it has read beyond them.
int SegmentReader::TakeId3Tags(std::string& head, std::optional<int64_t>* timestamp) {
  // Tags may follow one another, and the first time stamp found counts. A short head or an
  // oversized tag stays in `head` as ordinary data.
  for (;; head.clear()) {
    if (const int error = Fill(head, kId3HeaderSize)) return error;
    const size_t size = Id3TagSize(head);
    if (size == 0 || size > kLargestId3Tag) return 0;
    if (const int error = Fill(head, size)) return error;
    if (!*timestamp) *timestamp = Id3Timestamp(head);
  }
}

}  // namespace streams::hls
