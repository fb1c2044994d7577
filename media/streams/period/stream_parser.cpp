/*
 * Demuxes one period with FFmpeg on a thread of its own and queues the packets as samples for a
 * reader on another thread. Open starts the thread and has it prepare; from then on OnRun
 * alternates between commands and reading one packet at a time. mListLock guards what both sides
 * share: the sample list, the last error, the seek target and the findings. A failed read stops
 * the reading until a seek, which first halts the thread, then empties the list and lets it go on
 * at the new place.
 */
#include "media/streams/period/stream_parser.h"

#include <utility>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include "common/osal/saturated.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/rezav/module/media_packet.h"

namespace {
constexpr size_t kFrameListCapacity = 500;
constexpr uint32_t kTracksSelectedAtOpen = 0xffff;
constexpr std::chrono::milliseconds kSampleWait{10};
constexpr int32_t kReadFailedInfo = 40001;

bool IsCacheError(int32_t result) { return mv_error_to_player_code(result, kReadFailedInfo) != 0; }

// Looks at an H.264 packet with start codes. For 00 00 00 01 06 the leading zero is dropped, and
// the low five bits of the byte after 00 00 01 give unit type 6, which is SEI. It is alone when no
// other start code follows.
bool HoldsOnlySei(const AVPacket& packet) {
  constexpr std::string_view kStartCode("\0\0\1", 3);
  constexpr int kSei = 6;
  // Keeps bytes[3] and the substr below in range, even after a leading zero is dropped.
  if (packet.size < 9) return false;
  std::string_view bytes(reinterpret_cast<const char*>(packet.data), packet.size);
  if (bytes[0] == 0 && !bytes.starts_with(kStartCode)) bytes.remove_prefix(1);
  if (!bytes.starts_with(kStartCode) || (bytes[3] & 0x1f) != kSei) return false;
  return bytes.substr(4, bytes.size() - 5).find(kStartCode) == bytes.npos;
}
}  // namespace

sp<CFFmpegStreamParser> CFFmpegStreamParser::Create(sp<IPeriodSourceInfo> period,
                                                    IInterruptQuery* interrupt,
                                                    StreamParserMode mode) {
  return {new CFFmpegStreamParser(std::move(period), interrupt, mode), ObjectDeleter()};
}

CFFmpegStreamParser::CFFmpegStreamParser(sp<IPeriodSourceInfo> period, IInterruptQuery* interrupt,
                                         StreamParserMode mode)
    : CActiveObject("FFmgStrmParser"),
      mpPeriod(std::move(period)),
      mpInterrupt(interrupt),
      mMode(mode) {}

CFFmpegStreamParser::~CFFmpegStreamParser() {
  ZudLogPrint(LOG_INFO, kTag,
              "video info: cnt:%ld, first pts:%ld, last pts:%ld. audio info: cnt:%ld, first "
              "pts:%ld, last pts:%ld",
              mVideo.count, mVideo.firstPts, mVideo.lastPts, mAudio.count, mAudio.firstPts,
              mAudio.lastPts);
}

void CFFmpegStreamParser::SetReadyCallback(IStreamParserReady* callback) {
  const std::scoped_lock lock(mListLock);
  mSurroundings.callback = callback;
}

void CFFmpegStreamParser::SetOwner(IStreamParserOwner* owner) {
  const std::scoped_lock lock(mListLock);
  mSurroundings.owner = owner;
}

void CFFmpegStreamParser::SetEnvironment(sp<SMediaInfo> tracks, ZudGeneralConfig* config) {
  const std::scoped_lock lock(mListLock);
  mSurroundings.tracks = std::move(tracks);
  mSurroundings.config = config;
}

int32_t CFFmpegStreamParser::Open(bool async) {
  // A static initializer runs once per process, even when several parsers open at the same time.
  [[maybe_unused]] static const int registered =
      streams::ffurl_register_protocol(&streams::kDataSrcProtocol);
  ZudLogPrint(LOG_INFO, kTag, "Open StreamParser, this: %p", static_cast<void*>(this));
  if (!mpWorkQ) {
    ZudLogPrint(LOG_INFO, kTag, "Open StreamParser, construct active object");
    if (const int32_t error = Construct()) {
      ZudLogReport(LOG_ERROR, kTag, "CFFmpegStreamParser Open failed(%d)!", error);
      return error;
    }
    // OnRun answers this before it takes any other command, so the thread is running when Open
    // goes on.
    mpWorkQ->SendCmd(CMD_RUN);
  }
  if (!mpPeriod) return -1;
  mSelected = kTracksSelectedAtOpen;
  const SCmd prepare(CMD_STREAM_PARSER_PREPARE);
  // A posted prepare only reports whether it could be queued; its own failure shows later through
  // HasFailed. A sent one waits for the outcome, and the stored error then takes precedence over
  // the command's.
  if (const int32_t error = async ? PostCmd(prepare) : SendCmd(prepare)) {
    const std::scoped_lock lock(mListLock);
    return mLastError != 0 ? mLastError : error;
  }
  ZudLogPrint(LOG_INFO, kTag, "Prepare done mIsExternalBuffer:%d",
              mpPeriod->GetUrl().starts_with("datasrc://"));
  return ME_OK;
}

int32_t CFFmpegStreamParser::Close() {
  // Set before the command, so that a read in progress finds itself interrupted and the thread
  // gets to the stop.
  mbClosed = true;
  if (mpWorkQ) SendCmd(SCmd(CMD_STREAM_PARSER_STOP));
  return ME_OK;
}

void CFFmpegStreamParser::Halt() {
  // The reply shows that no read is under way. An earlier seek may have let reading go on.
  do {
    mbSeeking = true;
    SendCmd(SCmd(CMD_PENDING_CHANGED));
  } while (!mbSeeking);
}

int32_t CFFmpegStreamParser::Seek(int64_t timeMs) {
  Halt();
  // mbSeeking stays true from Halt until the thread handles the seek. Until then no new packet is
  // read, and callers asking for samples get AVERROR_EXIT, so nothing from the old place slips
  // into the emptied list.
  const std::scoped_lock lock(mListLock);
  mSeekTargetMs = timeMs;
  mFrameList.clear();
  mLastError = 0;
  return PostCmd(SCmd(CMD_STREAM_PARSER_SEEK));
}

bool CFFmpegStreamParser::IsInterrupted() {
  return mbClosed || mbSeeking || (mpInterrupt && mpInterrupt->IsInterrupted());
}

int32_t CFFmpegStreamParser::_GetSamplesNonBlock(CMediaSample* sample, bool remove) {
  if (IsInterrupted()) {
    ZudLogPrint(LOG_DEBUG, kTag, "interrupt");
    return AVERROR_EXIT;
  }
  std::unique_lock lock(mListLock);
  // An error counts only after a successful prepare. Before that the caller gets AVERROR(EAGAIN),
  // and HasFailed tells of a failed prepare.
  const auto ended = [this] { return mbPrepared && mLastError != 0; };
  if (mFrameList.empty()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "_GetSamplesNonBlock size=0, GotEos ? %d [%p,%p,%p]",
                mpPeriod->IsEos(), static_cast<void*>(this), static_cast<void*>(mpPeriod.get()),
                static_cast<void*>(sample));
    // Waits 10 ms at the most, and ends early for a sample or an error.
    mListChanged.WaitRelative(lock, kSampleWait, [&] { return !mFrameList.empty() || ended(); });
  }
  // The error comes out only once the list is empty, so samples read before it are still
  // delivered.
  if (mFrameList.empty()) {
    if (!ended()) return AVERROR(EAGAIN);
    ZudLogPrint(LOG_DEBUG, kTag, "_GetSamplesNonBlock error, %d", mLastError);
    return mLastError;
  }
  *sample = mFrameList.front();
  if (remove) mFrameList.pop_front();
  // Reading stops above 500 samples and resumes below 250, so the thread is not woken for each
  // sample taken. The exchange makes one stop post one command.
  if (mFrameList.size() < kFrameListCapacity / 2 && std::exchange(mbListFull, false))
    PostCmd(SCmd(CMD_PIPE_SPACE));
  return ME_OK;
}

bool CFFmpegStreamParser::HasFailed() {
  const std::scoped_lock lock(mListLock);
  return !mbPrepared && mLastError != 0;
}

int32_t CFFmpegStreamParser::GetFrameListCount() {
  const std::scoped_lock lock(mListLock);
  return mbPrepared ? static_cast<int32_t>(mFrameList.size()) : kNoFrameList;
}

void CFFmpegStreamParser::UpdateReadingIndex(int32_t segment) {
  ZudLogPrint(LOG_DEBUG, kTag, "UpdateReadingIndex:%d", segment);
  // Only a change of number marks a beginning; MakeSample puts the mark on the next packet and
  // clears it.
  if (mReadingIndex.exchange(segment) != segment) mbSegmentBegins = true;
}

void CFFmpegStreamParser::UpdateGearIndex(int32_t gear) {
  ZudLogPrint(LOG_DEBUG, kTag, "UpdateGearIndex:%d", gear);
  mGearIndex = gear;
}

int32_t CFFmpegStreamParser::GetTrackCount() {
  const std::scoped_lock lock(mListLock);
  return mFindings.tracks.size();
}

std::optional<TrackFormat> CFFmpegStreamParser::GetTrackFormat(int32_t index) {
  const std::scoped_lock lock(mListLock);
  if (index < 0 || index >= std::ssize(mFindings.tracks)) return std::nullopt;
  return mFindings.tracks[index];
}

uint32_t CFFmpegStreamParser::TrackBit(int32_t index) {
  // An index outside the known or selectable tracks gives 0, an empty mask, and never reaches the
  // shift.
  return index >= 0 && index < std::min(GetTrackCount(), kSelectableTracks) ? 1u << index : 0;
}

int64_t CFFmpegStreamParser::getCurrentBitrate() {
  const std::scoped_lock lock(mListLock);
  ZudLogPrint(LOG_DEBUG, kTag, "CFFmpegStreamParser::getCurrentBitrate %ld bps", mFindings.bitrate);
  return mFindings.bitrate;
}

StartPlayTimes CFFmpegStreamParser::getStartPlayParam() {
  const std::scoped_lock lock(mListLock);
  const StartPlayTimes& times = mFindings.times;
  ZudLogPrint(LOG_DEBUG, kTag, "CFFmpegStreamParser::getStartPlayParam: %ld,%ld,%ld,%ld,%ld",
              times.ffmpegOpen, times.avioOpen, times.probe, times.readHeader,
              times.findStreamInfo);
  return times;
}

bool CFFmpegStreamParser::HasDescribed(const SMediaInfo& tracks) {
  const std::scoped_lock lock(mListLock);
  // Compares the address, not the contents: it asks whether this very object was the one given to
  // SetEnvironment.
  return mbPrepared && mSurroundings.tracks.get() == &tracks;
}

sp<StreamCatalog> CFFmpegStreamParser::GetCatalog() {
  const std::scoped_lock lock(mListLock);
  return mFindings.catalog;
}

void CFFmpegStreamParser::OnRun() {
  mState = STATE_RUNNING;
  // Set before the reply, so it already stands when Open sends the prepare.
  SetPending(ETYPE_PENDING_START);
  Reply(ME_OK);
  for (SCmd cmd; mbRun;) {
    // After an error there is nothing to read, so the thread sleeps until a command comes. While
    // running it only peeks, and uses the time without commands for reading.
    if (mState != STATE_RUNNING) {
      GetCmd(cmd);
    } else if (!PeekCmd(cmd)) {
      read_frame_thread();
      continue;
    }
    ProcessCmd(cmd);
  }
}

int32_t CFFmpegStreamParser::ProcessCmd(SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "StreamParser: process cmd(%d) start[state:%d]", cmd.code,
              mState.load());
  int32_t result = ME_OK;
  switch (cmd.code) {
    case CMD_PIPE_SPACE:
      ClearPending(ETYPE_PENDING_WAITOUT);
      break;
    case CMD_STREAM_PARSER_PREPARE:
      result = HandlePrepare();
      break;
    case CMD_STREAM_PARSER_SEEK:
      HandleSeekPlay();
      break;
    case CMD_STREAM_PARSER_STOP:
      // Ends the loop in OnRun, but the command is still acknowledged below, so the waiting Close
      // returns.
      mbRun = false;
      break;
    // Has no work of its own: its reply alone tells Halt that the thread is back from reading.
    case CMD_PENDING_CHANGED:
      break;
    default:
      ZudCheck(false, "Should not be here.");
      ZudLogPrint(LOG_ERROR, kTag, "wrong cmd %d.\n", cmd.code);
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "StreamParser: process cmd(%d) end[state:%d]", cmd.code,
              mState.load());
  return AckCmd(cmd, result);
}

// Handles a single packet for each call, so that OnRun can look at its commands in between.
void CFFmpegStreamParser::read_frame_thread() {
  sp<AVPacket> packet = NewPacket();
  const int32_t result = packet ? ReadPacket(packet.get()) : AVERROR(ENOMEM);
  // No data yet is no failure: the state stays as it is, and OnRun tries again unless a command is
  // waiting.
  if (result == AVERROR(EAGAIN)) return;
  std::optional<CMediaSample> sample;
  if (result == 0) sample = MakeSample(std::move(packet));
  if (sample && IsInterrupted()) ZudLogPrint(LOG_INFO, kTag, "push into the frame list interrupt");

  const std::scoped_lock lock(mListLock);
  // Signalled before the change but under the lock, so a woken reader gets to look only once the
  // sample or the error is in place.
  mListChanged.Signal();
  if (!sample) {
    ZudLogPrint(LOG_INFO, kTag, "read_frame error: %d", result);
    mLastError = result;
    mState = STATE_ERROR;
    return;
  }
  mFrameList.push_back(std::move(*sample));
  // The count may reach 501: the sample that goes over the limit is kept, and reading pauses after
  // it.
  mbListFull = mFrameList.size() > kFrameListCapacity;
  if (mbListFull) SetPending(ETYPE_PENDING_WAITOUT);
}

int32_t CFFmpegStreamParser::ReadPacket(AVPacket* packet) {
  // Goes on until a packet may be handed out; each one skipped is released before the next is
  // read.
  for (; !IsInterrupted(); av_packet_unref(packet)) {
    const int32_t result = ZudReadFrame(mpFormat.get(), packet);
    // What the demuxer makes of an interrupt is no end of the period, and no whole packet.
    if (IsInterrupted()) break;
    if (result < 0) return CauseOfFailure(result);
    const int32_t index = packet->stream_index;
    // The checks run in this order so that mRepeated sees only packets of selected tracks; its
    // record of time stamps changes with the packets it is asked about.
    if (mpFormat->streams[index]->codecpar->codec_id == AV_CODEC_ID_H264 && HoldsOnlySei(*packet))
      ZudLogPrint(LOG_DEBUG, kTag, "video packet with sei only, just skip");
    else if (index < kSelectableTracks && (mSelected >> index & 1) &&
             mRepeated.Passes(*packet, *mpFormat->streams[index]))
      return 0;
  }
  ZudLogPrint(LOG_INFO, kTag, "interrupt read");
  return AVERROR_EXIT;
}

// Demuxers turn a failed download into an end of file, or into an error of their own.
int32_t CFFmpegStreamParser::CauseOfFailure(int32_t result) const {
  const AVIOContext& bytes = *mpFormat->pb;
  ZudLogReport(result == AVERROR_EOF ? LOG_INFO : LOG_ERROR, kTag,
               "av_read_frame return error: %d [%p], pb->error: %d, pb->eof: %d", result,
               static_cast<const void*>(this), bytes.error, bytes.eof_reached);
  // The most telling cause wins: first the result itself, then that of the last open, if either is
  // a cache error, and then the error kept in the byte stream. AVERROR(EAGAIN) there only means
  // that data was late, so the demuxer's result stands.
  for (const int32_t cause : {result, ZudFormatContextGetExtra(mpFormat.get())->lastOpenResult}) {
    if (IsCacheError(cause)) return cause;
  }
  return bytes.error < 0 && bytes.error != AVERROR(EAGAIN) ? bytes.error : result;
}

MediaType CFFmpegStreamParser::TypeOf(const AVStream& stream) {
  const AVMediaType type = stream.codecpar->codec_type;
  if (type == AVMEDIA_TYPE_VIDEO) return MEDIA_VIDEO;
  if (type == AVMEDIA_TYPE_AUDIO) return MEDIA_AUDIO;
  return type == AVMEDIA_TYPE_SUBTITLE ? MEDIA_SUBTITLE : MEDIA_NONE;
}

// Moves a time stamp from the stream's clock to the film's, in microseconds. With a period start
// of 60000 ms, a stream start of 1400000 and a time stamp of 3400000 once rescaled, the result is
// 60000000 + 2000000 = 62000000. Stamps before the stream's start count as its start, and a
// negative period start leaves the stream's own time.
int64_t CFFmpegStreamParser::FilmTime(int64_t timeStamp, const AVStream& stream) const {
  if (timeStamp == AV_NOPTS_VALUE) return timeStamp;
  const int64_t time = av_rescale_q(timeStamp, stream.time_base, {1, AV_TIME_BASE});
  const int64_t startMs = mpPeriod->GetStartMs();
  if (startMs < 0) return time;
  const int64_t origin = mpFormat->start_time == AV_NOPTS_VALUE ? 0 : mpFormat->start_time;
  return av_sat_add64(startMs * 1000, std::max<int64_t>(av_sat_sub64(time, origin), 0));
}

CMediaSample CFFmpegStreamParser::MakeSample(sp<AVPacket> packet) {
  const AVStream& stream = *mpFormat->streams[packet->stream_index];
  const int64_t durationUs = av_rescale_q(packet->duration, stream.time_base, {1, AV_TIME_BASE});
  // Braced initializers are evaluated in order, so the packet is still there for the time and the
  // size and is moved away last. Below this, only sample.packet may be used.
  CMediaSample sample{
      .type = TypeOf(stream),
      .pts = FilmTime(packet->pts != AV_NOPTS_VALUE ? packet->pts : packet->dts, stream),
      .duration = Saturated(durationUs / 1000),
      .size = packet->size,
      .packet = std::move(packet)};
  SetPacketOrigin(*sample.packet, {.segment = mReadingIndex, .gear = mGearIndex});
  if (mbSegmentBegins.exchange(false)) sample.packet->flags |= PACKET_FLAG_SLICE_BEGIN;
  if (sample.type != MEDIA_AUDIO && sample.type != MEDIA_VIDEO) return sample;

  SampleCount& counted = sample.type == MEDIA_AUDIO ? mAudio : mVideo;
  // Without any time stamp the sample takes the latest time known for its kind, but none before
  // the period's start, so it doesn't fall back behind its neighbours.
  if (sample.pts == AV_NOPTS_VALUE)
    sample.pts = std::max({counted.firstPts, counted.lastPts, mpPeriod->GetStartMs() * 1000});
  // Only the first sound of a following parser brings its parameters; later samples go without.
  if (sample.type == MEDIA_AUDIO && counted.count == 0 && mMode == PARSER_FOLLOWING)
    sample.codecContext = CodecContextOf(&stream);
  if (sample.type == MEDIA_VIDEO) {
    // Made once and shared by all video samples of this parser.
    if (!mpVideoCodec) mpVideoCodec = CodecContextOf(&stream);
    sample.codecContext = mpVideoCodec;
  }
  counted.Add(sample.pts);
  return sample;
}

void CFFmpegStreamParser::HandleSeekPlay() {
  std::unique_lock lock(mListLock);
  // Taken only once: a seek command that finds -1 here skips the jump and just lets reading go on.
  const int64_t target = std::exchange(mSeekTargetMs, -1);
  // Cleared again although Seek did so, since the halted thread may have stored AVERROR_EXIT in
  // the meantime.
  mLastError = 0;
  mbListFull = false;
  lock.unlock();
  // Cleared before the slow part: a Halt that comes meanwhile sets it again, and nothing below
  // undoes that.
  mbSeeking = false;
  if (!mbPrepared) return;
  if (target >= 0) {
    ZudLogPrint(LOG_INFO, kTag, "seek in period source, %ld ms", target);
    // Going back on purpose must not be taken for a segment that comes again.
    mRepeated.Reset();
    const int64_t result = mpPeriod->SeekTo(target);
    AVIOContext& bytes = *mpFormat->pb;
    // Empties FFmpeg's buffer, or the demuxer would get leftover bytes of the old place before
    // those of the new reader. The end and error marks go too, since a standing end would keep it
    // from asking for more.
    bytes.buf_ptr = bytes.buf_end = bytes.buffer;
    bytes.pos = bytes.error = bytes.eof_reached = 0;
    ZudLogPrint(LOG_INFO, kTag, "HandleSeekPlay() reset pb :%p", static_cast<void*>(&bytes));
    // Drops what the demuxer has gathered of unfinished packets, which the new bytes don't
    // continue.
    avformat_flush(mpFormat.get());
    ZudLogPrint(
        LOG_INFO, kTag,
        "HandleSeekPlay()deal with seek over %ld ms, %ld, pb->error: %d, pb->eof_reached: %d",
        target, result, bytes.error, bytes.eof_reached);
    // A failure is only logged here; a period left without its reader then fails the next read,
    // and the error reaches the caller that way.
    if (result < 0) ZudLogReport(LOG_ERROR, kTag, "seek error: %d, %ld", Saturated(result), target);
  }
  // Seek has emptied the list, so there is room again, and the running state also lifts an earlier
  // error.
  ClearPending(ETYPE_PENDING_WAITOUT);
  ClearAllPending();
  mState = STATE_RUNNING;
}
