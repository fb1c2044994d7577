// Where playback begins, and where it goes on after a seek.

#include "common/osal/saturated.h"
#include "media/streams/datasource/slice_url_writer.h"
#include "media/streams/extractor/hls_extractor.h"

namespace {
constexpr int32_t kSegmentsFromLiveEdge = 3;
}  // namespace

// Walks forward from number while the following segment belongs to the same period. With numbers 4
// to 9, the first three in period 0 and the rest in period 1, an input of 5 gives 6. A live
// playlist has no upper bound here, and a number that the playlist lacks gives the last one in it.
int32_t HlsExtractor::MaxSeqNumberInPeriod(int32_t number) const {
  if (mbLive) return INT32_MAX;
  const std::optional<Segment> first =
      mPlaylist ? SegmentNumbered(*mPlaylist, number) : std::nullopt;
  if (!first) return lastSeqNumberInPlaylist;
  for (std::optional<Segment> next;
       (next = SegmentNumbered(*mPlaylist, number + 1)) && next->period == first->period;)
    ++number;
  ZudLogPrint(LOG_DEBUG, kHlsTag, "MaxSeqNumberInPeriod:%d", number);
  return number;
}

void HlsExtractor::initStartSegment() {
  lastSeqNumberInPlaylist = LastNumber(*mPlaylist);
  if (mPlaylist->isComplete()) return seekStartSegment(mStartPosition.timeUs, mStartPosition.mode);
  // Counts back from the end, but not past the first number still listed: a list of 100 to 120
  // gives 118, and one of 119 to 120 gives 119 instead of 118.
  const int32_t number =
      std::max(lastSeqNumberInPlaylist - kSegmentsFromLiveEdge + 1, GetMediaSequence());
  ZudLogPrint(LOG_INFO, kHlsTag, "Seq Number [initStartSegment for live]: %d -> %d",
              mSeqNumber.load(), number);
  mSeqNumber = number;
}

void HlsExtractor::seekStartSegment(int64_t startUs, int32_t mode) {
  ZudLogPrint(LOG_INFO, kHlsTag, "seekStartSegment: startUs:%ld, flag:%d", startUs, mode);
  if (!IsSeekable(*mPlaylist)) return;
  // The loop below steps forward over gaps. It stops at the last entry even if that is a gap too,
  // so the index stays inside the list.
  int32_t index = findStartSegment(startUs, mode, *mPlaylist);
  while (index + 1 < std::ssize(*mPlaylist) && SegmentAt(*mPlaylist, index)->gap) ++index;
  const Segment segment = SegmentAt(*mPlaylist, index).value_or(Segment());
  // The marker in the URL is ignored for a segment that begins a discontinuity.
  mbStartsWithoutKeyFrame =
      !segment.discontinuity && segment.uri.find("ts_keyframe=0") != segment.uri.npos;
  if (mbStartsWithoutKeyFrame) ZudLogPrint(LOG_INFO, kHlsTag, "start with non-keyframe");
  ZudLogPrint(LOG_INFO, kHlsTag, "seekStartSegment SeqNumber [0]: %d -> %d", mSeqNumber.load(),
              segment.number);
  mSeekSeqNumber = mSeqNumber = segment.number;
}

void HlsExtractor::EndSeekInterrupt() {
  // Without the flag the interrupt is left alone, so one that was raised for another reason stays,
  // and a second call changes nothing.
  if (!mbSeekInterrupts) return;
  SetInerrupt(false);
  mbSeekInterrupts = false;
}

void HlsExtractor::onSeek(const AMessage& items) {
  const HlsTrace trace(this, __func__);
  int64_t timeUs = 0;
  items.findInt64("timeUs", &timeUs);
  // With no playlist there is nothing to search, so the target is only stored. initStartSegment
  // reads it once a complete playlist is there.
  if (!mbPlaylistReady) {
    ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::onSeek(): force return  !");
    mStartPosition = {timeUs, Item(items, "mode")};
    EndSeekInterrupt();
    mbSeekDone = true;
    return;
  }
  // Kept before seekStartSegment overwrites mSeqNumber, since SwitchGearForSeek needs both the old
  // number and the new one.
  const int32_t downloading = mSeqNumber;
  mbFirstSegment = mbAwaitsRebuild = mbNextBeginsPeriod = false;
  mLastError = mFailedPeriods = 0;
  seekStartSegment(timeUs, Item(items, "mode"));
  SwitchGearForSeek(downloading);
  // Another gear's list, or a live one that has moved on, may lack that number.
  lastSeqNumberInPlaylist = LastNumber(*mPlaylist);
  // A target of 57 in a list of 60 to 80 becomes 60.
  mSeqNumber = std::clamp<int32_t>(mSeqNumber, GetMediaSequence(), lastSeqNumberInPlaylist);
  const Segment target = SegmentNumbered(*mPlaylist, mSeqNumber).value_or(Segment());
  ZudLogPrint(LOG_INFO, kHlsTag, "onSeek():to index: %d,Period: %d.", target.number, target.period);

  // An earlier seek must have run, or it would take this one's URL.
  if (mpStreamParser && mpStreamParser->IsPrepared()) mpStreamParser->Halt();
  if (CanSeekInPeriod(target)) {
    SeekInPeriod(target);
  } else {
    if (mPeriodSource)
      ZudLogPrint(LOG_INFO, kHlsTag, "onSeek():Skip discontinuity tag,from %d to %d.",
                  mPeriodSource->GetPeriodIndex(), target.period);
    postRunDownloadingWork(target);
    ReleaseActivePeriod();
    ZudLogPrint(LOG_INFO, kHlsTag, "onSeek():Close old mpStreamParser over.");
    DelPeriodSources();
    EndSeekInterrupt();
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag,
              "PeriodSource(%p) in seek mode, Seek to:%d,,start Ms: %ld, tag:%d",
              Address(mPeriodSource), target.number, target.startMs, mbStartsWithoutKeyFrame);
  ZudLogPrint(LOG_INFO, kHlsTag, "Seek to:%d, start Ms:%ld ", target.number, target.startMs);
}

// Must run after seekStartSegment, because it takes mSeqNumber for the target of the seek. A gear
// that stays outside the list of playlists, such as the initial -1, leaves the playlist as it is.
void HlsExtractor::SwitchGearForSeek(int32_t downloading) {
  const int32_t gears = mMediaPlaylists.size();
  if (gears < 2 || mRenderStreamType == -1 || !mpController) return;
  int32_t shown = -1;
  mpController->GetTypeIndexByStreamType(mRenderStreamType, &shown);
  const int32_t wanted = mpController->GetSeekFixedGearIndex(shown);
  int32_t gear = -1;
  if (wanted == kSeekGoesBySpeed) {
    gear = mpController->GetCurrentGearIndex();
    // Playing 12 and downloading 20, a seek to 15 lands between them and keeps the current gear. A
    // seek to 25, or back to 10, lets the speed decide. Both bounds are exclusive, and a playing
    // number of 0 doesn't count.
    if (const int32_t playing = mRead.segment;
        playing > 0 && playing < mSeqNumber && mSeqNumber < downloading) {
      ZudLogPrint(LOG_INFO, kHlsTag,
                  "seek in range of netcache, downloading index before seek:%d, playing index "
                  "before seek: %d, seek to:%d",
                  downloading, playing, mSeqNumber.load());
    } else {
      gear = mpController->GetSeekGearBySpeed(gear);
    }
  } else if (wanted != kSeekKeepsType) {
    gear = mpController->GetResolutionGearIndexByTypeIndex(wanted);
  } else if (shown != -1) {
    gear = mpController->GetResolutionGearIndexByTypeIndex(shown);
    if (gear < gears) mpController->SetCurrentGearIndex(gear);
  }
  if (gear >= 0 && gear < gears) {
    onChangeOtherPlaylist(gear, true);
    mpController->SetSeekGear(gear);
  }
  ZudLogPrint(LOG_INFO, kHlsTag,
              "onSeek():switch render gear index %d, seek gear index:%d, steamtype index:%d, "
              "switch index:%d, size:%d.",
              mRenderStreamType.load(), wanted, shown, gear, gears);
}

// Works on mSeqNumber, not on a segment that is passed in, so the caller must have set that to the
// target first. The result is empty when the playlist lacks the number.
std::string HlsExtractor::getNetCacheURI() const {
  const std::optional<Segment> segment = SegmentNumbered(*mPlaylist, mSeqNumber);
  if (!segment) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "getNetCacheURI failed");
    return {};
  }
  return EncodeMvsScheme(AddPcdnFlag(segment->uri, PCDN_SEEK), segment->number,
                         Saturated(segment->durationUs), mbPeerAssisted);
}

// The parser's times count from the first segment that it saw, so it can't go back before that.
bool HlsExtractor::CanSeekInPeriod(const Segment& target) const {
  ZudLogPrint(LOG_DEBUG, kHlsTag, "last seek result: %d", mDownloadingWorkResult);
  // With a source whose first segment is 40, a seek to 45 in the same period can keep the parser,
  // while one to 35 needs a new one. A source that has reached its end isn't used again.
  return mPeriodSource && !mbRebuildParser && !mbLive && mpStreamParser &&
         mpStreamParser->IsPrepared() && mPeriodSource->GetPeriodIndex() == target.period &&
         target.number >= mPeriodSource->GetFirstSegment() && !mPeriodSource->IsEos() &&
         mPeriodSource->HasReader();
}

void HlsExtractor::SeekInPeriod(const Segment& target) {
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::onSeek()2 update url %d.", target.number);
  mbStartsWithoutKeyFrame = false;
  // The URL is replaced before the interrupt ends and before the parser is told to seek, so that
  // what it reads next belongs to the target.
  mPeriodSource->SetSeekUrl(getNetCacheURI(), mGear);
  EndSeekInterrupt();
  mpStreamParser->UpdateReadingIndex(mReadingSeqNumber = target.number);
  mpStreamParser->UpdateGearIndex(mGear);
  mbSeekDone = true;
  mpStreamParser->Seek(target.startMs);
  ZudLogPrint(LOG_INFO, kHlsTag,
              "HlsExtractor::onSeek() run stream parser seek and update reading index %d.",
              target.number);
  DelPeriodSources();
  MarkEndAtLastSegment(*mPeriodSource, target.number);
}
