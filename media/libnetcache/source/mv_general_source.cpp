/*
 * Reads a stream that comes in slices, pairing a queue of what has arrived with a controller that
 * loads it. Opening makes both as one Loader and sends the controller the first address; reading
 * drains the queue and turns silence, errors and the end into return codes; closing detaches the
 * Loader and winds it down. Settings are kept even while the source is closed, for the next open.
 * mLifeLock orders open and close, mLock guards the state, and a read holds its own reference to
 * the Loader, so that a close does not pull it away.
 */
#include "media/libnetcache/source/mv_general_source.h"

#include <chrono>
#include <cinttypes>
#include <cstdio>
#include <utility>

#include "media/libnetcache/base/mv_stall.h"
#include "media/libnetcache/source/general_source_parts.h"

using namespace std::chrono_literals;

namespace {
constexpr int32_t kNoPreload = 6;  // the "result" of a source that never preloaded
}  // namespace

CMVGeneralSource::CMVGeneralSource(MVCacheContextRef context, int32_t playerId, int32_t sourceId)
    : mContext(std::move(context)),
      mSourceId(sourceId),
      mReadTimeMs(mContext->config.getInt32("MVS-Read-Timeout", 200)),
      mSettings{.playerId = playerId} {
  kGeneralLog.report(LOG_INFO, playerId, "construct general source, id(%d)", playerId);
}

CMVGeneralSource::~CMVGeneralSource() {
  kGeneralLog.log(LOG_INFO, "~CMVGeneralSource enter, id(%d)", settings().playerId);
  // The Loader was given this object as its listener, so it has to end while the members still
  // exist.
  CMVGeneralSource::close();
}

std::shared_ptr<CMVGeneralSource::Loader> CMVGeneralSource::loader() const {
  const std::scoped_lock lock(mLock);
  return mLoader;
}

CMVGeneralSource::Settings CMVGeneralSource::settings() const {
  const std::scoped_lock lock(mLock);
  return mSettings;
}

bool CMVGeneralSource::wantsToStop() const {
  std::unique_lock lock(mLock);
  // The callback is copied under the lock and run without it, so that a slow one does not hold up
  // other calls.
  const MVInterruptCB interrupt = mInterrupt;
  lock.unlock();
  return interrupt.wantsToStop();
}

void CMVGeneralSource::setListener(MVRefPtr<IMVCacheListener> listener) {
  if (const auto before = mListener.get(); before && before != listener) {
    const std::scoped_lock lock(mLock);
    mListenerChanged = true;
  }
  mListener.set(std::move(listener));
}

void CMVGeneralSource::setInterruptCB(MVInterruptCB interrupt) {
  const std::scoped_lock lock(mLock);
  mInterrupt = interrupt;
}

int32_t CMVGeneralSource::open(bool preload) {
  const int32_t playerId = settings().playerId;
  kGeneralLog.log(LOG_INFO, "%s enter, id(%d)", __func__, playerId);
  std::unique_lock life(mLifeLock);
  const std::shared_ptr<Loader> running = loader();
  const int32_t result = running ? 0 : startLoading(preload);
  life.unlock();
  // Done without the life lock, as it calls the listener, which may then close or open the source.
  if (running) handOver(*running, preload);
  kGeneralLog.log(LOG_INFO, "%s eXit, id(%d)", __func__, playerId);
  return result;
}

int32_t CMVGeneralSource::startLoading(bool preload) {
  const Settings given = settings();
  kGeneralLog.log(LOG_INFO, "create memory queue");
  kGeneralLog.log(LOG_INFO, "create load queue");
  const auto made = std::make_shared<Loader>(mContext, given.playerId, *this);
  made->queue.initQueue(0);
  made->queue.config(MessageWith("sigle_slice", given.singleSlice));
  MVMessage stream = MessageWith("hd", given.hd);
  stream.setInt32("is_live", given.live);
  made->controller.config(stream);
  // On failure mLoader is still null, so the source stays closed and open can be tried again.
  if (const int32_t error = made->controller.init()) return error;
  {
    // The old state is wiped before the address goes out below; done later, this could wipe what
    // the new download has already reported.
    const std::scoped_lock lock(mLock);
    mLoader = made;
    mError = 0;
    mChunkSize = 0;
    mSizeSettled = false;
  }

  MVMessage first;
  first.setString("append_new_url", given.url);
  first.setInt32("append_new_url_chunkid", given.chunkId);
  first.setInt32("slice_gear_index", given.gearIndex);
  first.setInt32("chunk_size", given.expectedSize);
  first.setInt32("limit_speed_type", preload ? MV_LIMIT_PRELOADING : MV_LIMIT_PLAYING);
  first.setInt32("dl_timeout", given.downloadTimeout);
  first.setInt64("preload_size", given.preloadSize);
  made->controller.config(first);
  return 0;
}

void CMVGeneralSource::handOver(Loader& loader, bool preload) {
  if (!preload) loader.controller.config(MessageWith("limit_speed_type", MV_LIMIT_PLAYING));
  loader.queue.config(MessageWith("sigle_slice", settings().singleSlice));
  if (!mListener.get()) return;

  std::unique_lock lock(mLock);
  const bool takenOver = mPlayerIdAssigned, wasPreloading = mWasPreloading;
  // Taking the message out under the lock lets it be delivered once; the return above leaves it
  // stored until there is a listener.
  const std::optional<MVMessage> missed = std::exchange(mStoredMessage, std::nullopt);
  lock.unlock();
  if (takenOver) {
    // The controller is asked for the real result after a preload; without one, the listener gets
    // this 6.
    MVMessage query = MessageWith("preload_ret", kNoPreload);
    if (wasPreloading) loader.controller.getInfo(query);
    mListener.sendInfo(MV_INFO_PRELOAD_RESULT,
                       MessageWith("result", query.int32Or("preload_ret", 0)));
  }
  if (missed) mListener.notify(*missed);
}

void CMVGeneralSource::close() {
  // Held to the end, so that an open that follows does not start before the old controller is
  // released.
  const std::scoped_lock life(mLifeLock);
  std::unique_lock lock(mLock);
  const std::shared_ptr<Loader> closing = std::exchange(mLoader, nullptr);
  lock.unlock();
  if (!closing) return;
  // Wakes getSize, which finds mLoader null and stops waiting.
  mChanged.signalAll();
  closing->controller.release();
  closing->queue.recycle();
  lock.lock();
  // The next open needs a new "url"; the other settings stay.
  mSettings.url.clear();
  lock.unlock();
}

int32_t CMVGeneralSource::read(std::span<uint8_t> buffer) {
  const std::shared_ptr<Loader> running = loader();
  if (!running) return MVERR_IO;
  if (MVMessage nothing; !wantsToStop()) config(nothing);
  const int64_t startUs = mv_steady_us();
  size_t got = 0;
  int32_t error = mError;
  while (got < buffer.size() && !wantsToStop()) {
    // Taken before the queue is asked, so that all bytes that came before a failure are read.
    error = mError;
    // One call gives bytes of one slice, so filling a buffer of 1000 from slices of 300 and 900
    // bytes takes two: 300 and then 700.
    const int32_t count = running->queue.readData(buffer.subspan(got));
    got += count;
    if (count > 0) {
      mStallStartUs = 0;
    } else {
      // The end may have been set during this very read and is taken at once. Another error that
      // has just come waits for one more look at the queue, as bytes may have arrived before it.
      if (mError == MVERR_EOF) error = MVERR_EOF;
      if (error < 0) break;
      watchStall(*running);
      // Compared with the Loader in use and not with null, as the source may have been closed and
      // opened again meanwhile.
      if (loader() != running) break;
      running->queue.waitForData(std::ssize(buffer.subspan(got)), 10ms);
    }
    if (mv_steady_us() - startUs > mReadTimeMs * kUsPerMs) break;
  }
  kGeneralLog.trace("got = %zu, size = %zu, time = %" PRId64 ", mError: %d", got, buffer.size(),
                    mv_steady_us() - startUs, error);
  // Bytes win over an error, which a later read returns once the queue gives nothing more. With
  // neither, MVERR_STALL says that nothing has come yet.
  if (got > 0) return static_cast<int32_t>(got);
  return error < 0 ? error : MVERR_STALL;
}

void CMVGeneralSource::watchStall(Loader& loader) {
  const int64_t nowUs = mv_steady_us();
  // A 0 means that no stall is running. As read clears it when bytes come, the time runs on across
  // several empty reads.
  if (mStallStartUs == 0) mStallStartUs = nowUs;
  const Settings given = settings();
  const int32_t limitMs = mv_stall_limit_ms(mContext->config, given.ads != 0);
  if (nowUs - mStallStartUs <= limitMs * kUsPerMs) return;
  kGeneralLog.report(LOG_INFO, given.playerId,
                     "read timeout, ReadTimeout[%d], mLastConfigSpeed[%d], mMaxSegNum[%d]", limitMs,
                     mLastConfigSpeed.load(), given.maxSegmentNo);
  // While the configured speed is a throttled one, slow data is expected and no reset is sent. The
  // clock restarts either way, so the next report comes at least a full limit later.
  if (!mv_is_throttled(mLastConfigSpeed))
    loader.controller.postMsg(MVMessage::create(MV_LOAD_SLICE_RESET));
  mStallStartUs = 0;
}

int64_t CMVGeneralSource::seek(int64_t offset, int32_t whence) {
  const std::scoped_lock lock(mLock);
  if (whence == MV_SEEK_SIZE) return mChunkSize;
  kGeneralLog.log(LOG_INFO, "general source seek: %d", mSettings.singleSlice);
  // Seeks that do not set a position in the single slice of an open source get their offset back,
  // and nothing moves.
  if (whence != SEEK_SET || !mSettings.singleSlice || !mLoader) return offset;
  if (offset < 0) return -1;
  MVMessage position;
  position.setInt64("seek_off", offset);
  // This takes the queue's lock inside mLock. The queue calls its listener without its own lock,
  // so a notice does not take the two in the reverse order.
  mLoader->queue.config(position);
  // Going back from the end makes the slice readable again; any other error stays.
  if (mError == MVERR_EOF) mError = 0;
  return offset;
}

int32_t CMVGeneralSource::getSize(int64_t* size) {
  const auto settled = [this] { return !mLoader || mSizeSettled || mError != 0; };
  std::unique_lock lock(mLock);
  while (!settled()) {
    lock.unlock();
    // The callback cannot wake the wait below, so it is polled between waits of up to 200 ms,
    // without the lock.
    const bool stop = wantsToStop();
    lock.lock();
    if (stop) break;
    mChanged.waitRelative(lock, 200ms, settled);
  }
  *size = mChunkSize;
  kGeneralLog.log(LOG_INFO, "getSize exit, size: %" PRId64 ", error: %d", mChunkSize,
                  mError.load());
  return mError;
}

int32_t CMVGeneralSource::getDownloadStatInfo(MVDownloadStatInfo& info) {
  const std::shared_ptr<Loader> running = loader();
  return running ? running->controller.getDownloadStatInfo(info) : -1;
}

int32_t CMVGeneralSource::getInfo(MVMessage& query) {
  const Settings given = settings();
  const std::shared_ptr<Loader> running = loader();
  MVMessage answers = MessageWith("playerid", given.playerId);
  answers.setInt32("is_running", running != nullptr);
  answers.setInt64("preload_size", given.preloadSize);
  if (query.contains("fileid")) {
    kGeneralLog.log(LOG_INFO, "fileid: %s, playerid: %d", given.fileId.c_str(), given.playerId);
    if (given.playerId == MV_PLAYER_PRELOAD) answers.setString("fileid", given.fileId);
  }
  query.fillFrom(answers);
  if (running) running->controller.getInfo(query);
  return 0;
}

void CMVGeneralSource::config(MVMessage& parameters) {
  // Comes before the checks below, so that settings are kept even when the source is closed or the
  // command goes no further.
  takeSettings(parameters);
  const int32_t code = parameters.msgCode;
  if (mError < 0 && (code == MV_CMD_SWITCH_IP || code == MV_CMD_RESUME)) return;
  if (code == MV_CMD_SWITCH_IP) {
    const std::scoped_lock lock(mLock);
    parameters.setString("download_ip", mConnectIp);
  }
  if (int32_t speed = 0; parameters.findInt32("limit_speed", &speed)) mLastConfigSpeed = speed;

  const std::shared_ptr<Loader> running = loader();
  if (!running) return;
  running->controller.config(parameters);
  if (code == MV_CMD_STREAM_TYPE) running->controller.config(parameters);
}

void CMVGeneralSource::takeSettings(const MVMessage& parameters) {
  static constexpr std::pair<const char*, int32_t Settings::*> kNumbers[] = {
      {"playerid", &Settings::playerId},
      {"sliceid", &Settings::chunkId},
      {"slice_gear_index", &Settings::gearIndex},
      {"chunk_size", &Settings::expectedSize},
      {"max_segment_no", &Settings::maxSegmentNo},
      {"ads", &Settings::ads},
      {"hd", &Settings::hd},
      {"is_live", &Settings::live},
      {"sigle_slice", &Settings::singleSlice},
      {"dl_timeout", &Settings::downloadTimeout},
  };
  int32_t value = 0;
  if (parameters.findInt32("max_segment_no", &value))
    kGeneralLog.report(LOG_INFO, settings().playerId, "config max segment number: %d", value);
  if (parameters.findInt32("sigle_slice", &value))
    kGeneralLog.log(LOG_INFO, "general source, find single slice: %d", value);

  const std::scoped_lock lock(mLock);
  // Noted before the loop, which may overwrite the id. The flag marks the step from preloading to
  // a real player, not an id that was real from the start.
  const bool ownerless = mSettings.playerId == MV_PLAYER_PRELOAD;
  // An absent key leaves its member as it was, so a message may carry just what changes. A further
  // 32-bit setting needs no more than a row in the table.
  for (const auto& [key, member] : kNumbers) parameters.findInt32(key, &(mSettings.*member));
  if (ownerless && mSettings.playerId != MV_PLAYER_PRELOAD) mPlayerIdAssigned = true;
  // A live stream learns of its end late, perhaps when the reader is there already.
  if (mLoader && parameters.int32Or("max_segment_no", -1) >= 0) endIfLastWasRead();
  parameters.findString("url", &mSettings.url);
  parameters.findString("fileid", &mSettings.fileId);
  // A size of 0 or below is stored, but does not mark the source as preloading.
  if (parameters.findInt64("preload_size", &mSettings.preloadSize) && mSettings.preloadSize > 0) {
    mListenerChanged = false;
    mWasPreloading = true;
  }
}
