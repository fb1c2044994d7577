/*
 * Buffers decoded pictures between Insert and Take and corrects their stamps at both ends. Insert
 * fills in missing or repeated stamps and sorts them, and Take makes each later than the one
 * handed out before, unless time has jumped back. IsSmallStepBack reads mJump, so it is called
 * with mLock held.
 */
#include "media/modules/decoder/picture_map.h"

extern "C" {
#include <libavutil/avutil.h>
}

#include <utility>

#include "media/rezav/base/records.h"

namespace {
constexpr int64_t kUsualJump = kTicksPerSecond;  // no reordering of pictures reaches so far
constexpr int64_t kEarliestJumpTarget = 1'000'000;
}  // namespace

void PictureMap::KeepLatePictures(int64_t jump) {
  const std::scoped_lock lock(mLock);
  mJump = jump;
}

void PictureMap::SetInterval(int64_t interval) {
  const std::scoped_lock lock(mLock);
  mInterval = interval;
}

bool PictureMap::IsSmallStepBack(int64_t from, int64_t to) const {
  return to <= from && av_sat_sub64(from, to) <= mJump.value_or(kUsualJump);
}

void PictureMap::Insert(TimedPicture picture) {
  const std::scoped_lock lock(mLock);
  // The sourcer gives a packet without a stamp that of the one before.
  if (std::exchange(mLastGiven, picture.pts) == picture.pts || picture.pts == AV_NOPTS_VALUE)
    picture.pts = av_sat_add64(mLastInserted, mInterval);
  const bool jumpsBack =
      picture.pts < mLastInserted && !IsSmallStepBack(mLastInserted, picture.pts);
  if (jumpsBack && mJump && picture.pts > kEarliestJumpTarget) mPictures.clear();
  mLastInserted = picture.pts;

  mPictures.push_back(std::move(picture));
  // With 0 and 7200 waiting, an arriving 3600 goes to the second picture, and the new one gets
  // 7200. A large step back stops the loop.
  for (size_t i = mPictures.size() - 1;
       i > 0 && IsSmallStepBack(mPictures[i - 1].pts, mPictures[i].pts); --i)
    std::swap(mPictures[i - 1].pts, mPictures[i].pts);
}

std::optional<TimedPicture> PictureMap::Take(size_t needed) {
  const std::scoped_lock lock(mLock);
  if (mPictures.empty() || mPictures.size() < needed) return std::nullopt;
  TimedPicture picture = std::move(mPictures.front());
  mPictures.pop_front();
  // A stamp at or slightly before the last one becomes the last plus 1000, just beyond what counts
  // as the same picture.
  if (mLastTaken && IsSmallStepBack(*mLastTaken, picture.pts))
    picture.pts = av_sat_add64(*mLastTaken, kSamePictureTicks + 1);
  mLastTaken = picture.pts;
  return picture;
}

void PictureMap::Release() {
  const std::scoped_lock lock(mLock);
  mPictures.clear();
  mLastGiven = mLastTaken = std::nullopt;
}
