#include "media/modules/decoder/picture_map.h"

namespace {
constexpr size_t kAlwaysAdmitted = 2;  // up to so many pictures, none counts as late
constexpr int64_t kEarliestJumpTarget = 1'000'000;
}  // namespace

void PictureMap::KeepLatePictures(int64_t jump) {
  const std::scoped_lock lock(mLock);
  mJump = jump;
}

void PictureMap::Insert(TimedPicture picture) {
  const std::scoped_lock lock(mLock);
  if (mPictures.size() > kAlwaysAdmitted && picture.pts < mPictures.begin()->first) {
    if (!mJump) return;
    if (picture.pts > kEarliestJumpTarget && mPictures.begin()->first - picture.pts > *mJump)
      mPictures.clear();
  }
  mPictures.try_emplace(picture.pts, std::move(picture.pixels));
}

std::optional<TimedPicture> PictureMap::Take(size_t needed) {
  const std::scoped_lock lock(mLock);
  if (mPictures.empty() || mPictures.size() < needed) return std::nullopt;
  auto earliest = mPictures.extract(mPictures.begin());
  return TimedPicture{earliest.key(), std::move(earliest.mapped())};
}

void PictureMap::Release() {
  const std::scoped_lock lock(mLock);
  mPictures.clear();
}
