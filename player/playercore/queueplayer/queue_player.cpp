/*
 * Plays a queue of items, one at a time, with a libmpv core that is driven by asynchronous
 * commands. The first item of the queue is the current one; it is loaded once a layer has reported
 * its output. libmpv's wakeup is posted to the main thread, where takeEvents() empties the event
 * queue and turns events into item state and signals. Loading and seeking pass through stages, by
 * which answers that belong to an earlier item or seek are told apart. Slots may change the queue,
 * so code that goes on after a signal first compares the current item.
 */
#include "player/playercore/queueplayer/queue_player.h"

#include <QCoreApplication>
#include <QPointer>
#include <QThreadPool>

#include <cmath>

#include "player/playercore/contracts/player_codes.h"
#include "player/playercore/queueplayer/mpv_library.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/views/surface_kind.h"
#include "sdk/kit/serial_queue.h"

namespace {

// Set before the core is initialised. Pictures go to a render context instead of a window, and the
// core starts paused until setRate(). The film stays open at its end, so the end shows as the
// property eof-reached and not as the end of the file.
constexpr std::pair<const char*, const char*> kOptions[] = {
    {"vo", "libmpv"},
    {"pause", "yes"},
    {"keep-open", "yes"},
    {"keep-open-pause", "no"},
    {"video-timing-offset", "0"},  // or drawing would wait for the picture's time
    {"sws-scaler", "bilinear"},
    {"sws-allow-zimg", "no"},
    {"audio-fallback-to-null", "yes"},
    {"tls-verify", "yes"},
    {"network-timeout", "0"},  // the owner decides how long loading may take
    {"ytdl", "no"},
    {"load-scripts", "no"},
    {"osc", "no"},
    {"load-stats-overlay", "no"},
    {"load-osd-console", "no"},
    {"load-auto-profiles", "no"},
    {"osd-level", "0"},
    {"autoload-files", "no"},
    {"demuxer-max-bytes", "32MiB"},
    {"demuxer-max-back-bytes", "8MiB"},
};

// onProperty() tells these apart by format first and then by name, with the last branch of each
// format taking what is left. A new property needs its own branch there, or it would be taken for
// eof-reached or for the height.
constexpr std::pair<const char*, mpv_format> kObserved[] = {
    {"duration", MPV_FORMAT_DOUBLE},
    {"time-pos", MPV_FORMAT_DOUBLE},
    {"demuxer-cache-time", MPV_FORMAT_DOUBLE},
    {"dwidth", MPV_FORMAT_DOUBLE},
    {"dheight", MPV_FORMAT_DOUBLE},
    {"current-tracks/video/demux-rotation", MPV_FORMAT_DOUBLE},
    {"paused-for-cache", MPV_FORMAT_FLAG},
    {"eof-reached", MPV_FORMAT_FLAG},
};

// libmpv takes a connection that breaks for the end of the film. So much may be missing of a whole.
constexpr double kEndTolerance = 3;

// Ending waits for libmpv's threads, and one of them may wait for a name server.
void destroyInBackground(mpv_handle* handle) {
  // Waits when the application object is destroyed, so that no core is still ending while the
  // process goes down. The pool itself is not deleted.
  static QThreadPool* const threads = [] {
    qAddPostRoutine([] { threads->waitForDone(); });
    return new QThreadPool;
  }();
  threads->start([handle] { mpv().terminateDestroy(handle); });
}

// The playlist entry that a loadfile command made. It is 0 when the reply does not name one, and
// then the next file to start is accepted, whatever its entry.
int64_t entryOf(const mpv_event& reply) {
  const mpv_node& result = static_cast<const mpv_event_command*>(reply.data)->result;
  if (result.format != MPV_FORMAT_NODE_MAP) return 0;
  for (int i = 0; i < result.u.list->num; ++i) {
    if (qstrcmp(result.u.list->keys[i], "playlist_entry_id") == 0) {
      return result.u.list->values[i].u.int64;
    }
  }
  return 0;
}

}  // namespace

QueuePlayer::QueuePlayer() { start(); }

QueuePlayer::~QueuePlayer() {
  if (!mHandle) return;
  // The callback carries this object, so it is removed first. The stop is needed because a layer
  // may still share the handle and keep the core alive.
  mpv().setWakeupCallback(mHandle.get(), nullptr, nullptr);
  command({"stop"});
}

void QueuePlayer::start() {
  mpv_handle* const handle = mpv().create ? mpv().create() : nullptr;
  // Without the library the handle stays empty, and an item that becomes current will fail.
  if (!handle) return;
  // Owned from here on, so the return after a failed initialisation ends the core as well.
  mHandle.reset(handle, destroyInBackground);
  for (const auto& [name, value] : kOptions) mpv().setOptionString(handle, name, value);
  // Its software renderer ends the process when it is to turn a picture.
  if (videoSurfaceKind() == SurfaceKind::kPlain) {
    mpv().setOptionString(handle, "video-rotate", "no");
  }
  if (withoutSoundCard) mpv().setOptionString(handle, "ao", "null");
  if (mpv().initialize(handle) < 0) return mHandle.reset();

  for (const auto& [name, format] : kObserved) mpv().observeProperty(handle, 0, name, format);
  // Called on a thread of libmpv, so it does no more than post. The guarded pointer is tested on
  // the main thread, as the player may be gone by then.
  mWakeUp = [self = QPointer(this)] {
    kit::postToMain([self] {
      if (self) self->takeEvents();
    });
  };
  // Comes last because it may call at once, and mWakeUp has to be filled by then.
  mpv().setWakeupCallback(
      handle, [](void* self) { static_cast<QueuePlayer*>(self)->mWakeUp(); }, this);
}

void QueuePlayer::set(const char* property, const QString& value) {
  if (!mHandle) return;
  const QByteArray bytes = value.toUtf8();
  const char* text = bytes.constData();
  // For a string libmpv wants the address of the pointer. The call does not wait for the core, and
  // its reply, numbered 0, is ignored.
  mpv().setPropertyAsync(mHandle.get(), 0, property, MPV_FORMAT_STRING, &text);
}

// Returns the number by which onReply() recognises the answer. Numbers start at 1, so 0 can stand
// for no request; it is also the answer without a core.
uint64_t QueuePlayer::command(const QList<QByteArray>& words) {
  if (!mHandle) return 0;
  std::vector<const char*> arguments;
  for (const QByteArray& word : words) arguments.push_back(word.constData());
  arguments.push_back(nullptr);
  mpv().commandAsync(mHandle.get(), ++mLastRequest, arguments.data());
  return mLastRequest;
}

bool QueuePlayer::insertItem(const Item& item) {
  // The same item cannot stand in the queue twice, because items are compared to tell whether the
  // current one has changed.
  if (mQueue.contains(item)) return false;
  mQueue.append(item);
  if (mQueue.size() == 1) itemBecameCurrent();
  return true;
}

void QueuePlayer::advanceToNextItem() {
  if (mQueue.isEmpty()) return;
  mQueue.removeFirst();
  itemBecameCurrent();
}

void QueuePlayer::removeAllItems() {
  mQueue.clear();
  itemBecameCurrent();
}

// Resets what belonged to the previous item, whose late events are then ignored because the load
// stage is no longer kBegun. A pending seek handler is dropped without a call. The signal comes
// last, when the new state is complete.
void QueuePlayer::itemBecameCurrent() {
  mLoad = Stage::kNone;
  mSeek = Stage::kNone;
  mSeekHandler = nullptr;
  mStalled = mAtEnd = false;
  mDurationRequest = 0;
  if (const Item item = currentItem()) {
    item->status = QueueItem::kUnknown;
    // Until libmpv reports a position, the item shows where it is going to start.
    item->currentTime = item->loadedUntil = item->startTime;
    loadCurrentItem();
  } else {
    command({"stop"});
  }
  emit currentItemChanged();
}

void QueuePlayer::outputIsReady() {
  mHasOutput = true;
  // Loads an item that was queued before there was an output. One already asked for is left alone.
  if (currentItem() && mLoad == Stage::kNone) loadCurrentItem();
}

void QueuePlayer::loadCurrentItem() {
  if (!mHandle) {
    // Queued, so whoever inserted the item gets control back before the failure is signalled.
    QMetaObject::invokeMethod(this, &QueuePlayer::failCurrentItem, Qt::QueuedConnection);
    return;
  }
  if (!mHasOutput) return;
  const Item item = currentItem();
  set("start", item->startTime > 0 ? fixedText(item->startTime) : "none");
  // Replaces the film that is playing. The start position was set before, as it is read when the
  // file is loaded.
  mLoadRequest = command({"loadfile", item->url.toUtf8()});
  mLoad = Stage::kAsked;
}

void QueuePlayer::setRate(float rate) {
  if (rate == mRate) return;
  // A change from 1 to 2 is no resumption. After a pause the signal is sent here if the item can
  // play now; otherwise it comes from onPictureMoves() or at the end of a stall.
  const bool resumes = mRate <= 0 && rate > 0;
  mRate = rate;
  // A rate of 0 pauses and leaves the speed as it was, as libmpv has no speed of 0.
  if (rate > 0) set("speed", fixedText(rate));
  set("pause", rate > 0 ? "no" : "yes");
  emit rateChanged();
  if (resumes && itemIsReady() && !mStalled) emit playbackResumed();
}

void QueuePlayer::setVolume(float volume) {
  // Stored as given; the value for libmpv is clamped and its cube root taken: 0.125 becomes 100
  // times 0.5, which is 50.
  mVolume = volume;
  set("volume", fixedText(100 * std::cbrt(std::clamp(volume, 0.0f, 1.0f))));  // its scale is cubic
}

void QueuePlayer::setVideoGravity(uint64_t gravity) {
  set("keepaspect", gravity == kGravityStretch ? "no" : "yes");
  set("panscan", gravity == kGravityAspectFill ? "1" : "0");
}

void QueuePlayer::seekToTime(double time, SeekHandler handler) {
  // Tells the previous seek that it was overtaken. This must come before the new handler is
  // stored, or the new one would get that answer.
  finishSeek(false);
  mSeekHandler = std::move(handler);
  // A negative time would count from the end.
  mSeekRequest = command({"seek", fixedText(std::max(time, 0.0)).toUtf8(), "absolute+exact"});
  mSeek = Stage::kAsked;
}

void QueuePlayer::finishSeek(bool finished) {
  mSeek = Stage::kNone;
  // The handler is taken out before it is called, so it may start another seek without its new
  // handler being lost.
  if (const SeekHandler handler = std::exchange(mSeekHandler, nullptr)) handler(finished);
}

bool QueuePlayer::itemIsReady() const {
  return currentItem() && currentItem()->status == QueueItem::kReadyToPlay;
}

void QueuePlayer::failCurrentItem() {
  // A failure before the item is ready marks it as failed; afterwards it is playback that broke
  // off. The queued call may also find the queue empty, and then nothing happens.
  if (itemIsReady()) return emit failedToPlayToEnd();
  if (!currentItem()) return;
  currentItem()->status = QueueItem::kFailed;
  emit itemStatusChanged();
}

void QueuePlayer::takeEvents() {
  // One wakeup can stand for several events, so all are taken until none is left. The timeout of 0
  // keeps the main thread from waiting, and an event is valid until the next call.
  for (;;) {
    const mpv_event* const event = mpv().waitEvent(mHandle.get(), 0);
    if (event->event_id == MPV_EVENT_NONE) return;
    onEvent(*event);
  }
}

void QueuePlayer::onEvent(const mpv_event& event) {
  if (event.event_id == MPV_EVENT_COMMAND_REPLY) return onReply(event);
  if (event.event_id == MPV_EVENT_START_FILE && mLoad == Stage::kAccepted) {
    // A later entry is the first film of ours, when that was a playlist.
    const int64_t entry = static_cast<const mpv_event_start_file*>(event.data)->playlist_entry_id;
    // If our file became entry 7, the start of entry 6 still belongs to the film before and is
    // passed over, while 7 or 8 begins ours.
    if (entry >= mLoadEntry) mLoad = Stage::kBegun;
  }
  // Until our file has begun, the remaining events speak of the film before and would spoil the
  // new item's state.
  if (mLoad != Stage::kBegun) return;
  switch (event.event_id) {
    case MPV_EVENT_SEEK:
      if (mSeek == Stage::kAccepted) mSeek = Stage::kBegun;
      return;
    case MPV_EVENT_PLAYBACK_RESTART:
      return onPlaybackRestart();
    case MPV_EVENT_GET_PROPERTY_REPLY:
      return onAnswer(event);
    case MPV_EVENT_PROPERTY_CHANGE:
      return onProperty(*static_cast<const mpv_event_property*>(event.data));
    // The reason REDIRECT means that the address was a playlist whose films follow, so the item
    // goes on. Other reasons count as a failure.
    case MPV_EVENT_END_FILE:
      // A film that plays to its end is kept open.
      if (static_cast<const mpv_event_end_file*>(event.data)->reason !=
          MPV_END_FILE_REASON_REDIRECT) {
        failCurrentItem();
      }
      return;
    default:
      return;
  }
}

void QueuePlayer::onReply(const mpv_event& event) {
  // Numbers are compared, so the reply to a load or seek that has since been replaced changes
  // nothing.
  if (event.reply_userdata == mLoadRequest && mLoad == Stage::kAsked) {
    if (event.error < 0) return failCurrentItem();
    mLoadEntry = entryOf(event);
    mLoad = Stage::kAccepted;
  } else if (event.reply_userdata == mSeekRequest && mSeek == Stage::kAsked) {
    // A stream that cannot seek plays on, and that is all there is to wait for.
    if (event.error < 0) return finishSeek(true);
    mSeek = Stage::kAccepted;
  }
}

// An item is ready with its duration, of which libmpv would tell only some time later.
void QueuePlayer::onPlaybackRestart() {
  // The first restart of an item starts the questions that make it ready; later ones come after
  // seeks. The answer about the duration completes the item, so whether it can seek is asked
  // before.
  if (currentItem()->status != QueueItem::kUnknown) return onPictureMoves();
  mpv().getPropertyAsync(mHandle.get(), 0, "seekable", MPV_FORMAT_FLAG);
  mDurationRequest = ++mLastRequest;
  mpv().getPropertyAsync(mHandle.get(), mDurationRequest, "duration", MPV_FORMAT_DOUBLE);
}

void QueuePlayer::onAnswer(const mpv_event& reply) {
  const Item item = currentItem();
  // Drops answers that no longer matter: the request is 0 after a change of item, and the status
  // is set once the item is ready.
  if (mDurationRequest == 0 || item->status != QueueItem::kUnknown) return;
  // A film without a known duration answers with an error and becomes ready all the same.
  if (reply.error >= 0) onProperty(*static_cast<const mpv_event_property*>(reply.data));
  if (reply.reply_userdata != mDurationRequest) return;
  item->status = QueueItem::kReadyToPlay;
  for (const QString& url : std::as_const(item->subtitleUrls))
    command({"sub-add", url.toUtf8(), url == item->subtitleUrls.first() ? "select" : "auto"});
  // The next tick from onTime() comes with a new whole second.
  mLastTick = item->currentTime;
  emit itemStatusChanged();
  if (item == currentItem()) onPictureMoves();
  // An end reached before the item was ready has merely been noted by onProperty(), so it is
  // reported now.
  if (item == currentItem() && mAtEnd) onEnd();
}

void QueuePlayer::onPictureMoves() {
  const Item item = currentItem();
  // A restart before the seek has begun belongs to something earlier and does not finish it. The
  // handler may change the queue, hence the test that follows.
  if (mSeek == Stage::kBegun) finishSeek(true);
  if (item != currentItem()) return;
  if (mRate > 0) emit playbackResumed();
  if (item == currentItem()) emit timeTick();
}

void QueuePlayer::onProperty(const mpv_event_property& property) {
  // This format means that the property has no value at the moment, so there is no data to read.
  if (property.format == MPV_FORMAT_NONE) return;
  const std::string_view name = property.name;
  if (property.format == MPV_FORMAT_FLAG) {
    const bool on = *static_cast<const int*>(property.data);
    if (name == "paused-for-cache") return onStall(on);
    if (name == "seekable") {
      currentItem()->isOpenEnded = !on;
      return;
    }
    // The flag that is left is eof-reached.
    mAtEnd = on;
    if (on && itemIsReady()) onEnd();
    return;
  }
  const double value = *static_cast<const double*>(property.data);
  QueueItem& item = *currentItem();
  if (name == "time-pos") {
    onTime(value);
  } else if (name == "duration") {
    item.duration = value;
  } else if (name.ends_with("demux-rotation")) {
    mRotation = static_cast<int>(value);
  } else if (name == "demuxer-cache-time") {
    item.loadedUntil = value;
    emit loadedTimeRangesChanged();
  } else {
    (name == "dwidth" ? item.presentationSize.rwidth() : item.presentationSize.rheight()) = value;
    emit presentationSizeChanged();
  }
}

void QueuePlayer::onTime(double time) {
  currentItem()->currentTime = time = std::max(time, 0.0);
  // The position is stored each time, but the tick comes when the whole second differs: from 4.9
  // to 5.1 it does, from 5.1 to 5.8 not, and a jump back to 3.2 ticks again.
  if (!itemIsReady() || std::floor(time) == std::floor(mLastTick)) return;
  mLastTick = time;
  emit timeTick();
}

void QueuePlayer::onStall(bool stalled) {
  // Passes on changes alone; a repeated value sends no signals. The stored state also keeps
  // setRate() from announcing playback during a stall.
  if (std::exchange(mStalled, stalled) == stalled) return;
  emit bufferEmptyChanged(stalled);
  emit likelyToKeepUpChanged(!stalled);
  if (stalled) {
    emit playbackStalled();
  } else if (mRate > 0) {
    emit playbackResumed();
  }
}

void QueuePlayer::onEnd() {
  const QueueItem& item = *currentItem();
  // With a film of 100 seconds, an end at 96 counts as broken off, and one at 97 or later as
  // played through.
  if (item.currentTime < item.duration - kEndTolerance) return emit failedToPlayToEnd();
  emit didPlayToEnd();
}
