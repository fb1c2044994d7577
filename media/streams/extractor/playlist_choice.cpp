// Which playlist is played: the first load, the variant to begin with, and live refreshes.

#include <ranges>
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/truncated.h"
#include "media/libnetcache/base/mv_retry_pause.h"
#include "media/libnetcache/url/mv_download_error.h"
#include "media/m3u/playlist_url.h"
#include "media/streams/extractor/hls_extractor.h"

namespace {
// Limits the attempts of onUpdatePlaylist when lists do arrive but bring nothing new. Failed
// fetches are limited by the outage instead.
constexpr int32_t kRefreshAttempts = 10;
// Gear 1 is the second lowest bandwidth. With a single variant ChooseStartGear falls back to gear
// 0.
constexpr int32_t kGearWithoutController = 1;
constexpr size_t kLongestStreamType = 31;
// The longest that WaitForRefresh sleeps before it looks again whether it was interrupted.
constexpr std::chrono::milliseconds kRefreshPoll{20};
}  // namespace

void HlsExtractor::AcceptPlaylist(const Fetched& fetched) {
  const std::scoped_lock lock(mPlaylistLock);
  mPlaylist = fetched.playlist;
  mPlaylistHash = fetched.hash;
  // A negative gear means that no variant has been chosen, so a master just loaded is not filed as
  // the list of a gear.
  if (mGear >= 0) mMediaPlaylists[mGear].playlist = fetched.playlist;
}

void HlsExtractor::onFetchPlaylist() {
  const Fetched fetched =
      FetchWithRetries(mUrl, Fetch::kStart, "onFetchPlaylist fetchPlaylist", mbUrlIsContent);
  if (!fetched.playlist) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "HlsExtractor::onFetchPlaylist, playlist is empty.");
    return FailStart(fetched.error);
  }
  AcceptPlaylist(fetched);
  // Asked before a variant is selected, because selectStartPlaylist replaces mPlaylist with the
  // list of the chosen gear.
  const bool master = mPlaylist->isVariantPlaylist();
  const bool allVariants = master && mAbrScheme == kModelScheme;
  if (const int32_t error = !master       ? ME_OK
                            : allVariants ? fetchFullPlaylist()
                                          : selectStartPlaylist()) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "HlsExtractor::onFetchPlaylist,%s failed!",
                allVariants ? "fetchFullPlaylist" : "selectStartPlaylist");
    return FailStart(error);
  }
  ZudLogPrint(LOG_INFO, kHlsTag,
              "HlsExtractor::onFetchPlaylist, playlist fetch ok, begin to get some info");
  // From here on mPlaylist is a media playlist, which measuring and finding the start segment
  // depend on.
  MeasurePlaylist();
  initStartSegment();
  ZudLogPrint(LOG_INFO, kHlsTag, "Playlist OK, Duration Ms :%ld, Start Ms:%ld, Adjust Start Ms:%d ",
              mDurationUs / 1000,
              SegmentNumbered(*mPlaylist, mSeqNumber).value_or(Segment()).startMs, 0);
  // The full description reads the list of each gear, which just fetchFullPlaylist has loaded.
  if (mpController) allVariants ? updateFullSourceInfo(mGear) : updateSourceInfo(mGear);
  BeginDownloads();
  // Set last, when the duration, the start segment and the first download request are settled.
  mbPlaylistReady = true;
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::onFetchPlaylist done.");
}

void HlsExtractor::MeasurePlaylist() {
  int64_t durationUs = 0;
  double bytes = 0;
  for (int32_t i = 0; const std::optional<Segment> segment = SegmentAt(*mPlaylist, i); ++i) {
    durationUs += segment->durationUs;
    bytes += segment->size;
  }
  // A list that cannot be sought, such as a live one, has no duration to tell, hence -1.
  mDurationUs = IsSeekable(*mPlaylist) ? durationUs : -1;
  // Bits per second from bytes and microseconds: 500000 bytes in 4000000 us give 1000000. The
  // check also keeps a duration of zero out of the division.
  if (mDurationUs > 0) mAverageBitrate = Truncated(bytes * 8e6 / durationUs);
  // Signalled under the lock, so that a waiter between checking its condition and falling asleep
  // does not miss it.
  const std::scoped_lock lock(mStateLock);
  mStateChanged.SignalAll();
}

void HlsExtractor::BeginDownloads() {
  // No speed is known yet by which to leave the start gear.
  if (mbFirstSegment) return postFetchNextSeg(false);
  // Past this point a period was already begun early, while the list was still arriving, and the
  // download carries on from there.
  if (!mPeriodSource) return;
  mbStartsWithoutKeyFrame = false;
  // The number handed over by the early start is taken once and cleared.
  mSeqNumber = std::exchange(mEarly.handedOver, -1);
  if (!mbAwaitsRebuild)
    mPeriodSource->SetMaxSegmentNumber(MaxSeqNumberInPeriod(mPeriodSource->GetFirstSegment()));
  // The early download may have ended before the list was ready. Taking the flag makes sure that
  // its successor is requested once.
  if (mEarly.downloadFinished.exchange(false)) postFetchNextSeg(true);
}

// By rising bandwidth.
std::vector<VariantRecord> HlsExtractor::VariantsOf(const Playlist& master) const {
  const bool remote = !IsLocalUrl(mUrl) && !mbUrlIsContent;
  std::vector<VariantRecord> all;
  std::vector<VariantRecord> withVideo;
  AString uri;
  sp<AMessage> meta;
  for (size_t i = 0; master.itemAt(i, &uri, &meta); ++i) {
    AString streamType, audioUri, videoUri;
    if (meta) meta->findString("streamtype", &streamType);
    // With separate renditions the video's own address replaces that of the variant. A list from
    // the network may do so just with a plain network address; otherwise the variant's address
    // stays.
    if (master.hasSeparateRenditions()) {
      master.getTypeURI(i, "audio", &audioUri);
      if (master.getTypeURI(i, "video", &videoUri) && (!remote || IsPlainNetworkUrl(videoUri)))
        uri = videoUri;
    }
    // The index in the master is kept because sorting and dropping change the positions, and
    // RenewVariants needs it to match variants again.
    all.push_back({uri.c_str(), audioUri.c_str(), meta ? Item(*meta, "bandwidth") : 0,
                   std::string(streamType.c_str()).substr(0, kLongestStreamType), int64_t(i)});
    ZudLogPrint(LOG_INFO, kHlsTag, "Master List index:%zu, bandwidth:%d, streamtype:%s", i,
                all.back().bandwidth, LogText(all.back().streamType).c_str());
    if (master.hasType(i, "video")) withVideo.push_back(all.back());
  }
  // Variants without video are left out unless there are no others, as in a stream that is sound
  // alone.
  std::vector<VariantRecord>& kept = withVideo.empty() ? all : withVideo;
  // Afterwards the position is the gear: bandwidths 2000 and 1000 become gears 1 and 0. A stable
  // sort keeps the master's order among equals.
  std::ranges::stable_sort(kept, {}, &VariantRecord::bandwidth);
  // `kept` is a reference, so without the move the records would be copied.
  return std::move(kept);
}

void HlsExtractor::ListVariants() {
  // Reads mPlaylist while it is still the master, so it has to come before the chosen list is
  // accepted. The lock is taken just for the exchange.
  std::vector<VariantRecord> variants = VariantsOf(*mPlaylist);
  const std::scoped_lock lock(mPlaylistLock);
  mbVariant = true;
  mMediaPlaylists = std::move(variants);
}

int32_t HlsExtractor::ChooseStartGear() {
  const GearLadder ladder = Ladder();
  if (!mpController) return std::min(kGearWithoutController, ladder.gearCount - 1);
  for (int32_t i = 0; i < ladder.gearCount; ++i)
    mpController->PreUpdateStreamType(i, ladder.streamType[i]);
  mpController->PreUpdateGearCount(ladder.gearCount);
  // Needs at least one variant, or the upper bound would be -1. That is why selectStartPlaylist
  // does not drop the last one.
  const int32_t gear = std::clamp(mpController->GetStartGearIndex(), 0, ladder.gearCount - 1);
  if (int32_t type = -1; mpController->GetStreamTypeByGearIndex(gear, &type) == ME_OK)
    mStartStreamType = type;
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor gonFetchPlaylist%s(%d, %d, %s)",
              mAbrScheme == kModelScheme ? " aiabr" : "", gear, mStartStreamType.load(),
              LogText(ladder.streamType[gear]).c_str());
  // The count was lent for this choice. The controller gets the whole description later, from
  // updateSourceInfo or updateFullSourceInfo.
  mpController->PreUpdateGearCount(0);
  return gear;
}

int32_t HlsExtractor::selectStartPlaylist() {
  const HlsTrace trace(this, __func__);
  ListVariants();
  // Without its sound the film would be silent.
  if (std::ranges::any_of(mMediaPlaylists, &VariantRecord::HasSoundApart)) return HLS_NOT_FOR_US;
  Fetched fetched;
  for (;;) {
    // Chosen anew in each round, since dropping a variant moves those behind it. If mp4hd is
    // missing from two gears, it is dropped and mp4sd is the one left.
    mGear = ChooseStartGear();
    fetched = FetchWithRetries(mMediaPlaylists[mGear].uri, Fetch::kStart,
                               "onFetchPlaylist fetch start Playlist");
    if (fetched.playlist || fetched.error == HLS_NOT_FOR_US || IsAbandoned() ||
        mMediaPlaylists.size() == 1)
      break;
    DropVariant(mGear);
  }
  if (!fetched.playlist || fetched.playlist->isVariantPlaylist()) {
    ZudLogPrint(LOG_WARNING, kHlsTag,
                "HlsExtractor::selectStartPlaylist, start playlist is empty.");
    // A variant that leads to another master is malformed, even though it loaded without an error.
    return fetched.playlist ? HLS_PLAYLIST_MALFORMED : fetched.error;
  }
  AcceptPlaylist(fetched);
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::selectStartPlaylist(%d, %zu)", mGear,
              mMediaPlaylists.size());
  return ME_OK;
}

// The server may lack one variant and have the others.
void HlsExtractor::DropVariant(int32_t gear) {
  const std::scoped_lock lock(mPlaylistLock);
  mMediaPlaylists.erase(mMediaPlaylists.begin() + gear);
  // Keeps mGear on the same variant: with mGear 2, dropping gear 0 makes it 1. If mGear itself is
  // dropped, the caller has to choose again.
  if (gear < mGear) --mGear;
}

// The model wants to know the segments of every gear.
int32_t HlsExtractor::fetchFullPlaylist() {
  if (const int32_t error = selectStartPlaylist()) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "HlsExtractor::fetchFullPlaylist, start playlist is empty.");
    return error;
  }
  // The index moves on just when the list is there. After a load the same gear is visited again
  // and passed; after a drop the next variant has moved into its place.
  for (int32_t gear = 0; gear < std::min<ptrdiff_t>(mMediaPlaylists.size(), kMaxGears);) {
    if (mMediaPlaylists[gear].playlist) {
      ++gear;
      continue;
    }
    const Fetched fetched = FetchWithRetries(mMediaPlaylists[gear].uri, Fetch::kPlain,
                                             "onFetchPlaylist fetch specific Playlist");
    if (!fetched.playlist && (IsAbandoned() || fetched.error == HLS_NOT_FOR_US)) {
      ZudLogPrint(LOG_WARNING, kHlsTag,
                  "HlsExtractor::fetchFullPlaylist, download playlist failed.");
      return fetched.error;
    }
    if (!fetched.playlist || fetched.playlist->isVariantPlaylist()) {
      DropVariant(gear);
      continue;
    }
    // Taken after the fetch, so that others are not kept from the lists while the network is slow.
    const std::scoped_lock lock(mPlaylistLock);
    mMediaPlaylists[gear].playlist = fetched.playlist;
  }
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::selectStartPlaylist aiabr(%d, %zu)", mGear,
              mMediaPlaylists.size());
  return ME_OK;
}

void HlsExtractor::onUpdatePlaylist() {
  Fetched fetched;
  bool isNewAddress = false;
  MVRetryPause outage;
  for (int32_t attempt = 1;; ++attempt) {
    // Taken before the fetch, so that the time it takes counts towards the pause between
    // refreshes.
    const int64_t began = SteadyUs();
    fetched =
        fetchPlaylist(mGear >= 0 ? mMediaPlaylists[mGear].uri : mAddress.url(), Fetch::kPlain);
    fetched.playlist ? outage.reset() : outage.begin();
    const StreamAddress::Outcome address = JudgeAddress(fetched);
    if (address != StreamAddress::kStays && !IsInterrupted()) {
      // A renewed address is fetched at once, without the pause. If there is none, or its variants
      // do not match, the loop ends without a playlist and the refresh fails.
      isNewAddress = address == StreamAddress::kRenewed && RenewVariants();
      if (isNewAddress) continue;
      break;
    }
    // Done once for the first list from a new address, before its numbers are compared with
    // mSeqNumber.
    if (fetched.playlist && std::exchange(isNewAddress, false)) FindPlaceIn(*fetched.playlist);
    if (IsOtherMediaPlaylist(fetched) && GoesOn(*fetched.playlist)) {
      ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::onUpdatPlaylist over!");
      break;
    }
    if (!WaitForRefresh(began)) {
      ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::onUpdatPlaylist is interrupt!");
      // An interruption alone, such as by a seek, is no failure and ends the refresh quietly.
      if (IsAbandoned()) Fail(fetched.error, false);
      return;
    }
    // The reader may be waiting for this thread to give it the next period.
    const bool enough = attempt >= kRefreshAttempts || !PeriodQueue.empty();
    // If lists arrive, the tenth attempt or a waiting period ends the loop and the latest list is
    // used. If none arrive, the outage decides when to give up.
    if (fetched.playlist ? enough : outage.isVain()) {
      ZudLogPrint(LOG_INFO, kHlsTag, "onUpdatPlaylist try more than 9,ret = %d!", fetched.error);
      break;
    }
  }
  if (!fetched.playlist || fetched.playlist->isVariantPlaylist()) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "onUpdatPlaylist failed!");
    return Fail(fetched.error);
  }
  AcceptPlaylist(fetched);
  // -1 means that no segment has been chosen yet, so the start is worked out from the fresh list.
  if (mSeqNumber == -1) initStartSegment();
  postFetchNextSeg(false);
}

StreamAddress::Outcome HlsExtractor::JudgeAddress(const Fetched& fetched) {
  if (fetched.playlist) mAddress.serve();
  // A passing error such as a timeout leaves the address alone. A lasting refusal asks for a new
  // one, and that wait gives way to an interruption.
  return mv_is_lasting_refusal(fetched.error) ? mAddress.refuse([this] { return IsInterrupted(); })
                                              : StreamAddress::kStays;
}

// A new address is that of the whole stream.
bool HlsExtractor::RenewVariants() {
  // Without variants the address is that of the media playlist itself, and there is nothing more
  // to renew.
  if (mMediaPlaylists.empty()) return true;
  const Fetched master = fetchPlaylist(mAddress.url(), Fetch::kPlain);
  if (!master.playlist) return false;
  const std::vector<VariantRecord> renewed = VariantsOf(*master.playlist);
  const std::scoped_lock lock(mPlaylistLock);
  // This changes the records while it checks them, and stops at the first variant that the new
  // master lacks. Replacing a record also lets go of the list loaded from the old address.
  return std::ranges::all_of(mMediaPlaylists, [&](VariantRecord& variant) {
    const auto found = std::ranges::find(renewed, variant.masterIndex, &VariantRecord::masterIndex);
    if (found == renewed.end()) return false;
    variant = *found;
    return true;
  });
}

// It may count anew. Then the segments go on in a period of their own.
void HlsExtractor::FindPlaceIn(const Playlist& other) {
  const std::optional<Segment> last = SegmentNumbered(*mPlaylist, mSeqNumber);
  std::vector<std::string> urls;
  for (int32_t i = 0; const auto segment = SegmentAt(other, i); ++i) urls.push_back(segment->uri);
  const auto same = last ? indexOfSameFile(last->uri, urls) : std::nullopt;
  // If the last file stood as number 102 and the new list has it at index 1 counting from 0,
  // mSeqNumber becomes 1 and the next segment is 2. If it is not found or has kept its number,
  // nothing changes.
  if (!same || FirstNumber(other) + int64_t(*same) == mSeqNumber) return;
  mSeqNumber = FirstNumber(other) + *same;
  mbNextBeginsPeriod = !mbFirstSegment;
}

// A live list may change without a new segment, and then asking again at once brings nothing.
bool HlsExtractor::GoesOn(const Playlist& playlist) const {
  return LastNumber(playlist) > mSeqNumber || playlist.isComplete() || CountsAnew(playlist);
}

// Until half a target duration has passed since the fetch began; false when it is interrupted.
bool HlsExtractor::WaitForRefresh(int64_t fetchedUs) {
  // A target duration of 6 gives 3 seconds. Zero is raised to 1, so there is still half a second
  // between requests.
  const int64_t intervalUs = std::max(TargetDuration(*mPlaylist), 1) * 500000L;
  ZudLogPrint(LOG_DEBUG, kHlsTag,
              "HlsExtractor::onUpdatPlaylist, playlist is no changed.[%ld  %ld]",
              SteadyUs() - fetchedUs, intervalUs);
  for (; !IsInterrupted(); CThread::Sleep(kRefreshPoll)) {
    if (SteadyUs() - fetchedUs >= intervalUs) return true;
  }
  return false;
}

GearLadder HlsExtractor::Ladder() const {
  GearLadder ladder{.sourceId = mDataSourceId};
  if (mMediaPlaylists.size() > kMaxGears)
    ZudLogPrint(LOG_WARNING, kHlsTag, "Bandwidth size is overflow !");
  // Gears beyond kMaxGears are cut off from the top; the others keep the index they have in
  // mMediaPlaylists.
  for (const VariantRecord& variant : mMediaPlaylists | std::views::take(kMaxGears)) {
    ladder.bandwidth[ladder.gearCount] = variant.bandwidth;
    ladder.streamType[ladder.gearCount++] = variant.streamType;
  }
  return ladder;
}

SourceDescription HlsExtractor::Describe(const Playlist& playlist, int32_t gear,
                                         size_t segments) const {
  SourceDescription description{Ladder(), !IsSeekable(playlist)};
  // Not std::clamp, because without variants the upper bound is -1. This order of min and max then
  // still gives 0.
  description.currentGear = std::max(std::min(gear, description.gearCount - 1), 0);
  for (size_t i = 0; i < segments; ++i) {
    const Segment segment = SegmentAt(playlist, i).value_or(Segment());
    description.segments.push_back({segment.size, segment.durationUs});
  }
  return description;
}

void HlsExtractor::updateSourceInfo(int32_t gear) {
  ZudLogPrint(LOG_DEBUG, kHlsTag, "updateSourceInfo playlist size:%zu,index:%d", mPlaylist->size(),
              gear);
  const SourceDescription description = Describe(*mPlaylist, gear, mPlaylist->size());
  mpController->UpdateDescription(&description);
}

void HlsExtractor::updateFullSourceInfo(int32_t gear) {
  ZudLogPrint(LOG_DEBUG, kHlsTag, "updateFullSourceInfo medialist size:%zu",
              mMediaPlaylists.size());
  MasterDescription master{Ladder()};
  // The gears are described with equally many segments, the fewest that one of them has: with 10
  // and 9 it is 9 for both. So the minimum must be final before the loop that describes them.
  size_t segments = mPlaylist->size();
  for (int32_t i = 0; i < master.gearCount; ++i) {
    const size_t own = VariantPlaylist(i)->size();
    if (own != segments)
      ZudLogPrint(LOG_WARNING, kHlsTag,
                  "different seg count, mPlaylist size: %zu, tmpSegs:%zu, of m3u8 index:%d ",
                  segments, own, i);
    segments = std::min(segments, own);
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag, "updateFullSourceInfo playlist size:%zu", segments);
  for (int32_t i = 0; i < master.gearCount; ++i)
    master.variants.push_back(Describe(*VariantPlaylist(i), i, segments));
  mpController->UpdateMasterDescription(&master, gear);
}
