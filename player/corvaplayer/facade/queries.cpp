// Questions to an instance, and its parameters.

#include "common/osal/log_text.h"
#include "media/configcenter/manager/config_manager_center_interface.h"
#include "media/player_types/parcel.h"
#include "player/corvaplayer/facade/corva_player.h"
#include "player/corvaplayer/facade/events/instance_pool.h"
#include "player/corvaplayer/facade/events/parcel_layouts.h"

namespace {
// From here on the next source is loaded.
constexpr int64_t kNearEndMs = 4999;

// Parameters cross to an instance as a Parcel, while the facade's callers use Param.
Parcel ParcelOf(const Param& param) {
  Parcel parcel;
  ParamWriteToParcel(param, &parcel);
  return parcel;
}
}  // namespace

// Like the two below, answers false when there is no active instance, so the caller can't tell
// that from an instance that is not playing.
bool CorvaPlayer::isPlaying() {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  return instance && instance->isPlaying();
}

bool CorvaPlayer::isSeeking() {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  return instance && instance->isSeeking();
}

bool CorvaPlayer::isLooping() {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  return instance && instance->isLooping();
}

// The size and the error share one return value. 0 is what remains when the instance writes no
// width. The height works alike.
int32_t CorvaPlayer::getVideoWidth() {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  int32_t size = 0;
  instance->getVideoWidth(&size);
  return size;
}

int32_t CorvaPlayer::getVideoHeight() {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  int32_t size = 0;
  instance->getVideoHeight(&size);
  return size;
}

// Both sizes are read under one lock, so no other call that takes it can change the active source
// between them.
int32_t CorvaPlayer::getVideoSize(int32_t* width, int32_t* height) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  instance->getVideoWidth(width);
  instance->getVideoHeight(height);
  return PLAYER_OK;
}

// Reading the position also drives the change to the next source, so how often it is polled
// decides how soon that is noticed. A negative id stands for the active source.
int32_t CorvaPlayer::getCurrentPosition(int64_t* msec, int32_t id) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  if (id < 0) id = mActiveId;
  const PlayerInstance* const record = mpInstancePool->getInstance(id);
  if (!record) logMissing(id, __func__);
  if (!record || !record->instance) return PLAYER_INVALID_OPERATION;
  // An instance that has no position is no error to the caller, but the check below must not use
  // *msec then. Callers set it beforehand to tell, as Position() in test_player.h does with -1.
  if (record->instance->getCurrentPosition(msec) != PLAYER_OK) return PLAYER_OK;
  // With a duration of 60000, position 55001 leaves 4999 and counts as near the end; 55000 leaves
  // 5000 and does not. An unknown duration, 0 or less, never does. Each poll within that stretch
  // calls handleCompleting() again.
  if (record->cachedDuration > 0 && record->cachedDuration - *msec <= kNearEndMs)
    handleCompleting();
  return PLAYER_OK;
}

int32_t CorvaPlayer::getDuration(int64_t* msec) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  PlayerInstance* const record = mpInstancePool->getInstance(mActiveId);
  if (!record) logMissing(mActiveId, __func__);
  if (!record || !record->instance) return PLAYER_INVALID_OPERATION;
  // The first positive duration is kept for the near-end check in getCurrentPosition. Later
  // answers reach the caller but do not replace it; 0 or less is tried again at the next call.
  if (record->instance->getDuration(msec) == PLAYER_OK && record->cachedDuration <= 0)
    record->cachedDuration = *msec;
  return PLAYER_OK;
}

int32_t CorvaPlayer::setParameter(int32_t key, const Param& value, int32_t id) {
  log().verbose("%s enter, id:%d", __func__, id);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOrActive(id);
  if (!instance) return PLAYER_INVALID_OPERATION;
  // A configuration goes to the manager and not to the instance, yet an instance must exist for it
  // to be accepted.
  if (key == KEY_PARAMETER_UPDATE_CONFIG) {
    if (const char* json = Param(value).getString(0)) mpConfigManager->updateConfig(json, true);
    return PLAYER_OK;
  }
  Parcel items = ParcelOf(value);
  return instance->SetParameter(key, items);
}

int32_t CorvaPlayer::getParameter(int32_t key, Param* inout) {
  log().verbose("%s enter", __func__);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance || !inout) return PLAYER_INVALID_OPERATION;
  // String 0 names the configuration. The answer is appended after what the caller passed, and is
  // null when there is none of that name.
  if (key == KEY_PARAMETER_GET_CONFIG) {
    const std::optional<std::string> config = mpConfigManager->getConfig(inout->getString(0));
    inout->addString(config ? config->c_str() : nullptr);
    return PLAYER_OK;
  }
  Parcel reply;
  // Nothing that `inout` held is passed to the instance. Its contents are replaced whatever the
  // result is, so the caller has to look at the result first.
  const int32_t result = instance->GetParameter(key, &reply);
  *inout = ParcelToParamReply(key, reply);
  // A lambda, so that the text is built only for the two keys that log it.
  const auto text = [inout] { return LogText(TextOrNull(Param(*inout).getString(1))); };
  if (key == KEY_PARAMETER_NETSOURCE_URL)
    log().verbose("KEY_PARAMETER_NETSOURCE_URL, get url:%s", text().c_str());
  if (key == KEY_PARAMETER_NETSOURCE_URL_RESPHEADER)
    log().verbose("KEY_PARAMETER_NETSOURCE_URL_RESPHEADER, get url:%s", text().c_str());
  return result;
}

int32_t CorvaPlayer::setRenderConfig(int32_t key, const Param& configuration) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  Parcel items = ParcelOf(configuration);
  return instance->setRenderConfig(key, items);
}

// The first integer of the request says what is asked. Only an answer about tracks is translated;
// after any other request the reply is an empty Param, and the result is all that the caller
// learns.
int32_t CorvaPlayer::invoke(const Param& request, Param* reply) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance || !reply) return PLAYER_INVALID_OPERATION;
  Parcel items = ParcelOf(request);
  Parcel answer;
  const int32_t result = instance->invoke(items, &answer);
  *reply = Param(request).getInt32(0) == INVOKE_ID_GET_TRACK_INFO ? ParcelToParamTracks(answer)
                                                                  : Param();
  return result;
}
