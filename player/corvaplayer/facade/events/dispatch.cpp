// From events to listeners. All of it but the setters and onTraceLog runs on the notify thread,
// which must write no line that the application sees: each would be another event.

#include "media/pipeline/engine/message_items.h"
#include "player/corvaplayer/facade/corva_player.h"
#include "player/corvaplayer/facade/events/instance_pool.h"
#include "player/corvaplayer/facade/events/notify_handler.h"
#include "player/corvaplayer/instance/report_codes.h"

using namespace corvaplayer;

namespace {
bool IsLocalFile(CDataSourceManager& manager, int32_t id) {
  AMessage question;
  question.setInt32("datasource_local_file", 0);
  if (const sp<CDataSource> source = manager.GetDataSource(id)) source->getInfo(&question);
  return FindInt32(question, "datasource_local_file") == 1;
}
}  // namespace

template <class L>
void CorvaPlayer::setListener(L*& slot, L* listener, const char* operation) {
  log().verbose("%s, %p", operation, static_cast<void*>(listener));
  const std::scoped_lock lock(mpInstancePool->mListenerLock);
  slot = listener;
}

template <class L, class Callback, class... Arguments>
void CorvaPlayer::call(L* const& listener, Callback callback, const Arguments&... arguments) {
  const std::scoped_lock lock(mpInstancePool->mListenerLock);
  if (listener) (listener->*callback)(this, arguments...);
}

void CorvaPlayer::setOnPreparedListener(OnPreparedListener* listener) {
  setListener(mpListenerPrepared, listener, __func__);
}

void CorvaPlayer::setOnCompletionListener(OnCompletionListener* listener) {
  setListener(mpListenerCompletion, listener, __func__);
}

void CorvaPlayer::setOnBufferingUpdateListener(OnBufferingUpdateListener* listener) {
  setListener(mpListenerBufferingUpdate, listener, __func__);
}

void CorvaPlayer::setOnSeekCompleteListener(OnSeekCompleteListener* listener) {
  setListener(mpListenerSeekComplete, listener, __func__);
}

void CorvaPlayer::setOnVideoSizeChangedListener(OnVideoSizeChangedListener* listener) {
  setListener(mpListenerVideoSizeChanged, listener, __func__);
}

void CorvaPlayer::setOnSubtitleDataListener(OnSubtitleDataListener* listener) {
  setListener(mpListenerSubtitleData, listener, __func__);
}

void CorvaPlayer::setOnErrorListener(OnErrorListener* listener) {
  setListener(mpListenerError, listener, __func__);
}

void CorvaPlayer::setOnInfoListener(OnInfoListener* listener) {
  setListener(mpListenerInfo, listener, __func__);
}

void CorvaPlayer::setOnInfoExtendListener(OnInfoExtendListener* listener) {
  setListener(mpListenerInfoExtend, listener, __func__);
}

void CorvaPlayer::setOnNotifyListerner(OnNotifyListener* listener) {
  setListener(mpListenerNotify, listener, __func__);
}

void CorvaPlayer::onTraceLog(const char* text) {
  if (!text) return;
  PlayerEvent event{.msg = MEDIA_EVENT_INFO_EXTEND, .type = TYPE_MSG_TRACE};
  event.param.addString(text);
  mpNotifyHandler->notifyLine(std::move(event));
}

void CorvaPlayer::handleEvent(const PlayerEvent& event) {
  const auto& [id, msg, type, subType, param] = event;
  if (msg == MEDIA_EVENT_NOP) return;
  log().verbose("Handle CorvaPlayer Event(player:%d, msg:%d, type:%d, subType:%d)", id, msg, type,
                subType);
  if (msg == MEDIA_EVENT_INFO_EXTEND && type == TYPE_MSG_TRACE) {
    call(mpListenerInfoExtend, &OnInfoExtendListener::onInfoExtend, -1, type, subType, param);
    call(mpListenerNotify, &OnNotifyListener::onNotify, -1, msg, type, subType, param);
    return;
  }
  for (const PlayerEvent& due : admit(event)) deliver(due);
}

// The events that are due now. Cached ones go first, so that none falls behind a newer one that was
// queued before the id was prepared.
std::vector<PlayerEvent> CorvaPlayer::admit(const PlayerEvent& event) {
  const PlayerLog threadLog = PlayerLog::OfThread(kInterfaceTag);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  PlayerInstance* const record = mpInstancePool->getInstance(event.player);
  if (!record) {
    threadLog.warning("Receive disconnect instance notify!");
    return {};
  }
  if (event.msg == kEventRenewed) --record->renewalsQueued;
  if (event.msg != kEventRenewed && event.msg != kEventReplayCached)
    record->cachedEvents.push_back(event);
  if (record->preparedByApp) return std::exchange(record->cachedEvents, {});
  threadLog.warning("Receive not prepared by app instance notify(code:%d), cache it.", event.msg);
  return {};
}

void CorvaPlayer::deliver(const PlayerEvent& event) {
  const auto& [id, msg, type, subType, param] = event;
  if (!mpInstancePool->hasInstance(id)) return;  // a listener has deleted it amid its cached events
  if (msg == kEventAnnouncePrepared)
    return call(mpListenerPrepared, &OnPreparedListener::onPrepared, id);
  dispatch(event);
  {
    const std::scoped_lock lock(mpInstancePool->mListenerLock);
    if (mpListenerNotify) log().verbose("OnNotifyListener setted, notify to it.");
    call(mpListenerNotify, &OnNotifyListener::onNotify, id, msg, type, subType, param);
  }
  log().verbose("Handle CorvaPlayer Event(msg:%d) Done", msg);
}

void CorvaPlayer::dispatch(const PlayerEvent& event) {
  const auto& [id, msg, type, subType, param] = event;
  switch (msg) {
    case MEDIA_EVENT_PREPARED:
      log().verbose("MEDIA_EVENT_PREPARED %d", msg);
      return notePrepareStep(id, PlayerInstance::kReportedPrepared,
                             IsLocalFile(*mpInstancePool->getDataSourceManager(), id));
    case MEDIA_EVENT_PLAYBACK_COMPLETE:
      log().verbose("MEDIA_EVENT_PLAYBACK_COMPLETE %d", msg);
      return call(mpListenerCompletion, &OnCompletionListener::onCompletion, id);
    case MEDIA_EVENT_BUFFERING_UPDATE:
      log().verbose("MEDIA_EVENT_BUFFERING_UPDATE %d", msg);
      return call(mpListenerBufferingUpdate, &OnBufferingUpdateListener::onBufferingUpdate, id,
                  type);
    case MEDIA_EVENT_SEEK_COMPLETE:
      log().verbose("MEDIA_EVENT_SEEK_COMPLETE %d", msg);
      return call(mpListenerSeekComplete, &OnSeekCompleteListener::onSeekComplete, id);
    case MEDIA_EVENT_SET_VIDEO_SIZE:
      log().verbose("MEDIA_EVENT_SET_VIDEO_SIZE %d", msg);
      return call(mpListenerVideoSizeChanged, &OnVideoSizeChangedListener::onVideoSizeChanged, id,
                  type, subType);
    case MEDIA_EVENT_ERROR:
      log().verbose("MEDIA_EVENT_ERROR %d", msg);
      if (type == kErrorNotForListeners) return log().error("Donot notfiy the -38 error type");
      return call(mpListenerError, &OnErrorListener::onError, id, type, subType);
    case MEDIA_EVENT_INFO:
      log().verbose("MEDIA_EVENT_INFO %d", msg);
      if (type == MEDIA_INFO_BUFFERING_END)
        notePrepareStep(id, PlayerInstance::kReportedBuffered, false);
      return call(mpListenerInfo, &OnInfoListener::onInfo, id, type, subType, param);
    case MEDIA_EVENT_SUBTITLE_DATA:
      log().verbose("MEDIA_EVENT_SUBTITLE_DATA %d", msg);
      return announceSubtitle(event);
    case MEDIA_EVENT_INFO_EXTEND:
      log().verbose("MEDIA_EVENT_INFO_EXTEND %d", msg);
      if (type == TYPE_MSG_FIRST_FRAME_TIME) return announceFirstFrame(event);
      return call(mpListenerInfoExtend, &OnInfoExtendListener::onInfoExtend, id, type, subType,
                  param);
    default:
      log().error("Receive unknown event! event msg type %d", msg);
  }
}

// A source from the network counts as prepared only when its first buffering has ended, too.
void CorvaPlayer::notePrepareStep(int32_t id, int32_t step, bool local) {
  constexpr int32_t kBothSteps =
      PlayerInstance::kReportedPrepared | PlayerInstance::kReportedBuffered;
  {
    const std::scoped_lock lock(mpInstancePool->mApiLock);
    PlayerInstance* const record = mpInstancePool->getInstance(id);
    if (!record || record->renewalsQueued > 0) return;
    record->prepareFlags |= step;
    if (record->preparedNotified || (record->prepareFlags != kBothSteps && !local)) return;
    record->preparedNotified = true;
  }
  call(mpListenerPrepared, &OnPreparedListener::onPrepared, id);
}

void CorvaPlayer::announceFirstFrame(const PlayerEvent& event) {
  const auto announce = [&](int32_t what) {
    call(mpListenerInfoExtend, &OnInfoExtendListener::onInfoExtend, event.player, what,
         event.subType, event.param);
  };
  announce(TYPE_MSG_BEGIN_PLAYBACK);
  {
    const std::scoped_lock lock(mpInstancePool->mApiLock);
    PlayerInstance* const record = mpInstancePool->getInstance(event.player);
    if (!record || std::exchange(record->firstFrameReported, true)) return;
  }
  announce(TYPE_MSG_FIRST_FRAME_TIME);
}

void CorvaPlayer::announceSubtitle(const PlayerEvent& event) {
  const std::scoped_lock lock(mpInstancePool->mListenerLock);
  if (!mpListenerSubtitleData) return log().error("mpListenerSubtitleData is null");
  SubtitleData data;
  data.convertFromParam(Param(event.param));  // reading moves the cursor, and onNotify reads next
  mpListenerSubtitleData->onSubtitleData(this, event.player, data);
}
