#include "app/PlayCenter/play_record/watched_film.h"

#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/UserCenter/session/user_manager.h"

namespace {

constexpr int kSecondsUntilTakenOver = 60;

// The service tells an account's user id only some time after the sign-in.
QString viewer() {
  const UserManager* user = UserManager::sharedInstance();
  const QString& account = user->user_info.mxid;
  return user->is_login && !account.isEmpty() ? account : user->userId();
}

}  // namespace

void WatchedFilm::open(std::optional<Item> place) {
  takeOver();
  mAwaitsHistory = PlayRecordManage::sharedInstance()->awaitsUsersList();
  mPlace = std::move(place);
}

void WatchedFilm::moveTo(const Item& place) {
  if (place.videoid.isEmpty()) return;  // the answer to a failed start names no film
  mPlace = place;
  if (isKept()) PlayRecordManage::sharedInstance()->addPlayRecordWithPlayerModel(place);
}

bool WatchedFilm::isViewersOwn() const { return mOwner == viewer(); }

void WatchedFilm::takeOver() {
  mOwner = viewer();
  mAwaitsHistory = false;
  mNext.clear();
}

void WatchedFilm::runOn() {
  if (isKept()) return;
  if (mNext != viewer()) {
    mNext = viewer();
    mSecondsForNext = 0;
  }
  if (++mSecondsForNext >= kSecondsUntilTakenOver) takeOver();
}
