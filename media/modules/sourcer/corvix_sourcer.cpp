/*
 * Turns m3u8 streams into buffers for the output pipes. Create() builds the module and already
 * loads the stream: an extractor delivers samples, a packet queue holds them, and an optional
 * bitrate controller deals with the gears. While the base class's loop runs, CoverToCGBuffer()
 * fills the current buffer from a sample and BeforePost() comes just before it is sent on. Times
 * and counts that queries also read sit behind mStatisticsLock, which is let go before the
 * extractor, the queue or the controller is called. Delete() stops these parts before it frees the
 * first.
 */
#include "media/modules/sourcer/corvix_sourcer.h"

extern "C" {
#include <libavcodec/packet.h>
}

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "common/osal/saturated.h"
#include "common/osal/zud_log.h"
#include "media/modules/sourcer/ffmpeg_queue_sourcer.h"
#include "media/modules/sourcer/hal_sourcer_corvix_queue.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/media_packet.h"
#include "media/rezav/module/registry.h"
#include "media/rezav/utils/bitstream.h"
#include "media/rezav/utils/codec_tables.h"

namespace {
constexpr const char* kTag = "module_corvix_sourcer";
constexpr int32_t kScore = 100;
constexpr int32_t kRefusal = -90;
constexpr int32_t kShortestLoadTimeoutMs = 20000;

std::string RealUrl(const std::string& url) {
  if (!url.starts_with("DS://")) return url;
  const sp<CDataSource> source = CDataSourceManager::GetInstance()->GetDataSourceByUrl(url);
  return source ? source->GetUrl() : "";
}
}  // namespace

const CQueueSourcer::Names CModuleCorvixSourcer::kNames{
    .thread = "ModCorvixSourcer",
    .className = "CModuleCorvixSourcer",
    .tag = kTag,
    .description = "Corvix Sourcer Module ffmpeg",
    .noSubtitleText = "Don't find subtitle or disabled"};

int32_t CModuleCorvixSourcer::ParseSource(const ModuleRequest& request) {
  ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer::ParseSource enter.\n");
  if (!request.source) return kRefusal;
  const AMessage& options = request.source->options;
  // Both the option and an m3u8 address are needed; the option alone isn't enough.
  const bool wanted = Int32Or(options, "source select type") != 0 &&
                      RealUrl(request.source->url).find("m3u8") != std::string::npos;
  const int32_t score = wanted ? kScore : kRefusal;
  ZudLogPrint(LOG_INFO, kTag,
              "CModuleCorvixSourcer::ParseSource done, score = %d, FMP4 in the HLS = %d\n", score,
              Int32Or(options, "fmp4_in_hls"));
  return score;
}

int32_t CModuleCorvixSourcer::ClearParser() {
  ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer ClearParser");
  return ME_OK;
}

// Construct() loads the stream too, so this can block for the whole load timeout. ME_NO_MODULE
// means that the other sourcer has to take the stream; any other error ends the attempt with null.
Owned<IModule> CModuleCorvixSourcer::Create(const ModuleRequest& request) {
  Owned<CModuleCorvixSourcer> module(new CModuleCorvixSourcer(request));
  const int32_t result = module->Construct();
  if (result == ME_OK) return module;
  // Lets go of the extractor and the queue before a second module opens the same source.
  module.reset();
  if (result != ME_NO_MODULE) return nullptr;
  // With 0 here ParseSource() would refuse this source from now on.
  request.source->options.setInt32("source select type", 0);
  return CreateModule<CModuleFFMpegQueueSourcer>(request);
}

CModuleCorvixSourcer::~CModuleCorvixSourcer() {
  ZudLogPrint(LOG_INFO, kTag, "~CModuleCorvixSourcer done.");
}

int32_t CModuleCorvixSourcer::Construct() {
  ZudLogReport(LOG_INFO, kTag, "CModuleCorvixSourcer Construct enter!\n");
  if (const int32_t error = CActiveObject::Construct()) {
    ZudLogReport(LOG_ERROR, kTag, "CModuleCorvixSourcer inherited Construct failed!");
    return error;
  }
  if (const int32_t error = CreateExtractor()) return error;
  Owned<CHalSourcerCorvixQueue> queue = CHalSourcerCorvixQueue::Create(this, mpConfig, mOptions);
  if (!ZudCheck(queue != nullptr, "CHECK (mpSourcerHal != NULL) failed!")) return ME_FAILED;
  // A plain pointer: the queue must go before the extractor does, as Delete() sees to.
  queue->SetSource(mpExtractor.get());
  mpSourcerHal = std::move(queue);
  // Comes after extractor and queue, since it links both to the controller, and before
  // LoadSource(), which starts the extractor.
  CreateController();

  FillModuleSpec(0);
  if (const int32_t error = LoadSource()) {
    ZudLogReport(LOG_ERROR, kTag, "CModuleCorvixSourcer LoadSource failed!");
    return error;
  }
  ZudLogReport(LOG_INFO, kTag, "Construct done.");
  if (const auto group = mpEnv->GetABRImpairmentConfig()) {
    ZudLogPrint(LOG_INFO, kTag, "GetABRImpairmentConfigValue %d,%d,%d,%d,%d",
                group->collectionEnable, group->thresholdAfterStart, group->thresholdAfterSeek,
                group->segmentCountThreshold, group->bufferThreshold);
  }
  return ME_OK;
}

int32_t CModuleCorvixSourcer::CreateExtractor() {
  ZudLogPrint(LOG_INFO, kTag, "Construct Extractor FMP4 in the HLS: %d",
              Int32Or(mOptions, "fmp4_in_hls"));
  const int32_t id = mpConfig->GetInt32("data source id");
  ZudLogPrint(LOG_INFO, kTag, "Construct Extractor: %d", id);
  mpExtractor = CExtractorFactory::GetInstance()->Create(
      CDataSourceManager::GetInstance()->GetDataSource(id));
  if (!mpExtractor) {
    ZudLogReport(LOG_ERROR, kTag, "CModuleCorvixSourcer create extractor failed!");
    // With fmp4_in_hls set, the failure makes Create() try the other sourcer; otherwise it is
    // final.
    return Int32Or(mOptions, "fmp4_in_hls") != 0 ? ME_NO_MODULE : ME_NO_MEMORY;
  }
  mpExtractor->SetListener(this);
  mpExtractor->SetInterruptCallback(this);
  mpExtractor->SetOwner(mpConfig);
  return ME_OK;
}

void CModuleCorvixSourcer::CreateController() {
  const int32_t cost = Int32Or(mOptions, "zplayer ups net cost", -1);
  const int32_t startGear = Int32Or(mOptions, "zplayer ups start gear", -1);
  ZudLogPrint(LOG_INFO, kTag,
              "get config in corvix data sourcer zplayer ups net cost (%d), ups start gear(%d)",
              cost, startGear);
  const int32_t type = Int32Or(mOptions, "source adaptive type");
  if (type <= 0) ZudLogPrint(LOG_INFO, kTag, "ZeruvidController adaptiveType is 0.");
  mpZeruvid = CreateBitrateController(type, mpSourcerHal.get(), mpConfig);
  // The controller may be null; extractor and queue are told so all the same.
  mpExtractor->SetBitrateController(mpZeruvid.get());
  mpExtractor->SetAbrScheme(type);
  mpSourcerHal->SetZeruvidController(mpZeruvid.get());
  if (!mpZeruvid) return;
  mpZeruvid->UpdateUPSCost(cost);
  mpZeruvid->UpdateUPSStartGear(startGear);
}

// The order counts: headers and environment are set before the extractor starts, tracks are looked
// up only when it is ready, and the queue starts last, when the tracks have been chosen.
int32_t CModuleCorvixSourcer::LoadSource() {
  HandleCommonHeaders();
  mpExtractor->SetEnvironment(GetMediaInfo(), mpConfig);
  if (AString text; mOptions.findString("datasource_start_time_ms", &text)) {
    const int64_t start = LeadingInteger(text);
    ZudLogPrint(LOG_INFO, kTag, "ParserStartTime:%s, value64:%ld", text.c_str(), start);
    // Before Start(), so that loading begins at the wanted position; for 0, a negative number or a
    // missing option no seek is made.
    if (start > 0) mpExtractor->Seek(start, 0);
  }
  mpExtractor->Start();
  if (const int32_t error = WaitForExtractor()) return error;

  FindMediaStream();
  const int32_t video = FindIdentity(0, MEDIA_VIDEO);
  const int32_t audio = FindIdentity(0, MEDIA_AUDIO);
  // One of the two is enough: sound alone or pictures alone can play.
  if (video == kNoTrack && audio == kNoTrack) {
    ZudLogReport(LOG_ERROR, kTag, "No video, no audio, Check me!\n");
    SetErrorStatistic("statis error prepared unsupported");
    return ME_FAILED;
  }
  ChooseTracks(video, audio);
  ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer::LoadSource, mDuration (%ld)",
              mpExtractor->GetDuration());
  RecordSourceStatistics();
  ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer::LoadSourc, source (%s)",
              LogText(mUrl).c_str());
  if (mpSourcerHal->Start() != ME_OK) return ME_FAILED;
  FetchStartPlayTimes();
  return ME_OK;
}

// Waits up to 20 s at the least; the option can only lengthen that. "30000" gives 30000, while
// "5000" stays at 20000.
int32_t CModuleCorvixSourcer::WaitForExtractor() {
  int32_t timeout = kShortestLoadTimeoutMs;
  if (AString text; mOptions.findString("datasource_playlist_load_timeout_ms", &text)) {
    timeout = std::max(LeadingInt32(text), timeout);
    ZudLogPrint(LOG_INFO, kTag, "ParserPlaylistLoadTimeout:%s, value32:%d", text.c_str(), timeout);
  }
  if (const int32_t error = mpExtractor->WaitReady(timeout)) {
    const bool refused = error == ME_NO_MODULE;
    ZudLogReport(refused ? LOG_INFO : LOG_ERROR, kTag, "DDDD WaitReady failed, ret:%d", error);
    mpExtractor->Stop();
    // Not recorded as an error, because Create() goes on with the other sourcer.
    if (refused) return error;
    SetErrorStatistic("statis error source", error);
    return ME_FAILED;
  }
  ZudLogReport(LOG_INFO, kTag, "Module extractor loadsource prepare done.");
  // An interrupt may have come while the wait was succeeding; then loading ends here.
  return InterruptWrapper() ? ME_FAILED : ME_OK;
}

void CModuleCorvixSourcer::FindMediaStream() {
  const sp<SMediaInfo> info = GetMediaInfo();
  // Tracks are numbered from 0 within each type, apart from their stream numbers.
  for (int32_t track = 0; const AudioTrackInfo& audio : info->audio)
    AddTrackRecord(audio.stream, track++, MEDIA_AUDIO);
  for (int32_t track = 0; VideoTrackInfo & video : info->video) {
    AddTrackRecord(video.stream, track++, MEDIA_VIDEO);
    // Has to be a reference: annexB is written into the shared media info. Without extradata it
    // keeps the value it had.
    VideoCodecInfo& codec = video.codec;
    if (codec.codecType != ETYPE_VIDEO_CODEC_H264 && codec.codecType != ETYPE_VIDEO_CODEC_H265)
      continue;
    const ByteSpan extradata = SpanOf(codec.extradata, codec.extraSize);
    if (extradata.empty()) {
      ZudLogPrint(
          LOG_WARNING, kTag,
          "CModuleCorvixSourcer::FindMediaStream, warining !!! no sps and pps on h264/h265\n");
      continue;
    }
    codec.annexB = IsAnnexBStart(extradata);
    ZudLogPrint(LOG_INFO, kTag,
                "CModuleCorvixSourcer::FindMediaStream, source h264/h265 is annexb:%d",
                codec.annexB);
  }
}

void CModuleCorvixSourcer::FetchStartPlayTimes() {
  const StartPlayTimes times = mpExtractor->getStartPlayParam();
  const std::scoped_lock lock(mStatisticsLock);
  mStartPlayTimes = times;
}

bool CModuleCorvixSourcer::InterruptWrapper() {
  if (!CQueueSourcer::IsInterrupted()) return false;
  ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer::InterruptWrapper, Got Upper Interrupte");
  return true;
}

void CModuleCorvixSourcer::OnRun() {
  if (int32_t gear = -1; mpZeruvid && mpZeruvid->GetCurrentGear(&gear) == ME_OK)
    ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer OnRun, current gear:%d", gear);
  {
    const std::scoped_lock lock(mStatisticsLock);
    // Has to come first: the base class's OnRun() below returns only when its loop ends.
    mQualityTimes.Begin(SteadyMs());
  }
  CQueueSourcer::OnRun();
  ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer OnRun Exit.\n");
}

void CModuleCorvixSourcer::CoverToCGBuffer(const CMediaSample& sample) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CoverToCGBuffer pts %ld.", sample.pts);
  // The extractor goes on delivering a media type that the player has switched off.
  if (!mSpec.inputs.contains(sample.type) && !GetOutputPipe(sample.type)) return mCurBuffer.Reset();

  int64_t pts = MicrosToTicks(sample.pts);
  if (sample.type == MEDIA_VIDEO) {
    // The packet gets the converted time even if it is negative. The buffer then takes the last
    // video time instead: after 9000, a negative one gives 9000 again and a logged difference of
    // 0.
    sample.packet->pts = pts;
    if (pts < 0) pts = mLastVideoPts;
    ZudLogPrintPts(LOG_VERBOSE, kTag, "[CorvixSourcer CoverToCGBuffer] PTS(Video): %ld, diff %ld",
                   pts, pts - mLastVideoPts);
    mLastVideoPts = pts;
    mCurBuffer.SetExtra(sample.codecContext);
    FollowVideo(sample);
  } else if (sample.type == MEDIA_AUDIO) {
    ZudLogPrintPts(LOG_VERBOSE, kTag, "[CorvixSourcer CoverToCGBuffer] PTS(Audio): %ld, diff %ld",
                   pts, pts - mLastAudioPts);
    mLastAudioPts = pts;
    // A context that comes with sound marks new parameters; video passes its context on each time,
    // without the flag being set here.
    if (sample.codecContext) {
      mCurBuffer.flags |= EFLAG_NEW_PARAMETERS;
      mCurBuffer.SetExtra(sample.codecContext);
    }
  }
  ZudLogPrintPts(LOG_VERBOSE, kTag, "DDDD sourcer, Diff av %ld", mLastAudioPts - mLastVideoPts);
  mCurBuffer.pts = pts;
  mCurOutPipe = GetOutputPipe(sample.type);
}

void CModuleCorvixSourcer::FollowVideo(const CMediaSample& sample) {
  const PacketOrigin origin = GetPacketOrigin(*sample.packet);
  // A jump is only logged. 64 bits keep the difference from overflowing when a segment number is
  // extreme.
  if (std::abs(int64_t{origin.segment} - mLastSegment) >= 2) {
    ZudLogPrint(LOG_INFO, kTag, "CModuleCorvixSourcer Ts number skip change more than one [%d,%d]!",
                mLastSegment, origin.segment);
  }
  mLastSegment = origin.segment;
  // -1 is a packet of unknown gear: the buffer's identity and the quality counts are left as they
  // are.
  if (origin.gear != -1) {
    mCurBuffer.identity = origin.gear;
    mpExtractor->SetRenderStreamType(origin.gear);
    if (mpZeruvid) CountQuality(origin.segment, origin.gear);
  }

  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleCorvixSourcer::CoverToCGBuffer is %skey Sample.pts:%ld",
              sample.IsKeyFrame() ? "" : "not ", sample.pts);
  // Only key frames move the playing segment on, and a queue that doesn't accept the time ends it
  // here without a warning.
  if (!sample.IsKeyFrame() || mpSourcerHal->SetPlayingSegmentPTS(sample.pts) != ME_OK) return;
  int32_t gear = 0;
  int32_t bandwidth = 0;
  int64_t bitrate = 0;
  if (mpSourcerHal->GetPlayingSegmentProperty(&gear, &bandwidth, &bitrate) != ME_OK)
    return ZudLogPrint(LOG_WARNING, kTag, "CModuleCorvixSourcer::CoverToCGBuffer failure()");
  ZudLogPrint(LOG_DEBUG, kTag, "playing segment: gear %d, bandwidth %d, bitrate %ld", gear,
              bandwidth, bitrate);
}

// Called for each video packet with a known gear, but packets of a segment already entered leave
// at the first test, so the controller is asked only when a new one begins. If it can't name the
// quality, the segment is still entered, with nothing in place of the number.
void CModuleCorvixSourcer::CountQuality(int32_t segment, int32_t gear) {
  std::unique_lock lock(mStatisticsLock);
  if (!mQualityTimes.IsNewSegment(segment)) return;
  lock.unlock();
  int32_t quality = 0;
  const bool known = mpZeruvid->GetTypeIndexByStreamType(gear, &quality) == ME_OK;
  lock.lock();
  mQualityTimes.EnterSegment(segment, gear, known ? std::optional(quality) : std::nullopt,
                             SteadyMs());
}

// The times taken at load may lack the parse time; video buffers then fetch them again until it is
// known.
void CModuleCorvixSourcer::BeforePost() {
  ZudLogPrint(LOG_VERBOSE, kTag, "Post to pipe, sample debug %d.", mCurBuffer.count);
  // No other thread writes them while this one runs.
  if (mStartPlayTimes.m3u8Parse == 0 && mCurBuffer.GetMediaType() == MEDIA_VIDEO)
    FetchStartPlayTimes();
}

std::optional<int32_t> CModuleCorvixSourcer::RunCommand(const SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleCorvixSourcer  begin::ProcessCmd %d", cmd.code);
  {
    const std::scoped_lock lock(mStatisticsLock);
    // Times are noted before the base class acts, so its own work doesn't shift them. A second
    // CMD_BEGIN_PLAYBACK keeps the first time.
    if (cmd.code == CMD_MODULE_PAUSE) mQualityTimes.Pause(SteadyMs());
    if (cmd.code == CMD_MODULE_RESUME) mQualityTimes.Resume(SteadyMs());
    if (cmd.code == CMD_BEGIN_PLAYBACK && !mBeginPlaybackTime) mBeginPlaybackTime = SteadyMs();
  }
  const std::optional<int32_t> result = CQueueSourcer::RunCommand(cmd);
  // This command is handled here, so the base class may well return nothing for it; that empty
  // result is passed on and isn't reported as a wrong command.
  if (cmd.code == CMD_DOWNLOAD_END_POSITION) {
    const int32_t position = Int32Or(cmd.param, "download data end position");
    if (position >= 1) mpExtractor->SetDownloadDataEndPosition(position);
  } else if (!ZudCheck(result.has_value(), "Should not be here.")) {
    ZudLogPrint(LOG_ERROR, kTag, "wrong cmd %d.\n", cmd.code);
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleCorvixSourcer  end::ProcessCmd %d", cmd.code);
  return result;
}

int32_t CModuleCorvixSourcer::DoSeek(const SCmd& cmd) {
  {
    const std::scoped_lock lock(mStatisticsLock);
    // Taken at the start of the seek, so a stall's distance from it includes the seek itself.
    mSeekTime = SteadyMs();
  }
  return CQueueSourcer::DoSeek(cmd);
}

void CModuleCorvixSourcer::DoStop() {
  CQueueSourcer::DoStop();
  mpExtractor->Stop();
  const std::scoped_lock lock(mStatisticsLock);
  mQualityTimes.Close(SteadyMs());
}

int32_t CModuleCorvixSourcer::MsgProc(SMsg& msg) {
  switch (msg.code) {
    case MSG_DATASOURCE_UNDERFLOW:
      // Done before the base class handles the report, so a query that follows it finds this stall
      // and not the one before.
      AnalyseImpairment();
      break;
    case MSG_DATASOURCE_URL_UPDATE_LATE:
      ZudLogPrint(LOG_WARNING, kTag, "wait too long");
      // Ends here; the base class isn't told, unlike with the other codes.
      return ME_OK;
    case MSG_SWITCH_IP_START_TIME:
      ConfigHal("notify_update_switch_ip_startTime", 1);
      break;
    case MSG_SLICE_BITRATE:
      ConfigHal("recent_slice_bitrate", Int32Or(msg.param, "bitrate"));
      break;
  }
  return CQueueSourcer::MsgProc(msg);
}

// The lambda locks for one read at a time, and gives nothing for an event that has not happened.
// Storing the finished result as a whole keeps a query from seeing half of it.
void CModuleCorvixSourcer::AnalyseImpairment() {
  const auto since = [this](const std::optional<int64_t>& time) {
    const std::scoped_lock lock(mStatisticsLock);
    return time ? std::optional(SteadyMs() - *time) : std::nullopt;
  };
  const AbrImpairment found = AbrImpairment::Analyse(
      mpEnv->GetABRImpairmentConfig().value_or(ABRImpairmentConfig()),
      {*mpSourcerHal, *mpExtractor, mpZeruvid.get(), mpConfig->GetInt32("data source id"),
       since(mBeginPlaybackTime), since(mSeekTime)});
  const std::scoped_lock lock(mStatisticsLock);
  mImpairment = found;
}

// The first that knows the question answers it; an empty result means that the next is asked. What
// nobody claims goes to the extractor, and the caller gets ME_OK even then.
int32_t CModuleCorvixSourcer::QueryModuleInfo(AMessage* query) {
  if (const auto result = AnswerFromCodec(query)) return *result;
  if (const auto result = AnswerFromDataSource(query)) return *result;
  if (const auto result = AnswerFromCounts(query)) return *result;
  if (const auto result = AnswerFromExtractor(query)) return *result;
  for (const char* name : {"buffer duration", "buffer state set", "source seek info"}) {
    if (Asks(*query, name)) return mpSourcerHal->GetParameter(query);
  }
  if (Asks(*query, "BA count info")) {
    AnswerQualityCounts(query);
  } else if (Asks(*query, "abr impairment info")) {
    const std::scoped_lock lock(mStatisticsLock);
    mImpairment.Answer(query);
  } else {
    mpExtractor->GetInfo(query);
  }
  return ME_OK;
}

std::optional<int32_t> CModuleCorvixSourcer::AnswerFromExtractor(AMessage* query) {
  // A duration of 0 counts as not known: the query falls through to the later questions and, if
  // none fits, to the extractor's GetInfo().
  if (const int64_t duration = Asks(*query, "duration") ? mpExtractor->GetDuration() : 0) {
    ZudLogPrint(LOG_DEBUG, kTag,
                "CModuleCorvixSourcer::QueryModuleInfo, begin to set duration (%ld)", duration);
    query->setInt64("duration", MicrosToTicks(duration));
  } else if (Asks(*query, "start position")) {
    query->setInt64("start position", 0);
  } else if (Asks(*query, "current bit rate")) {
    const int64_t bitrate = mpExtractor->GetAverageBitrate();
    ZudLogPrint(LOG_DEBUG, kTag, "bitrate from ffmpeg %ld bps", bitrate);
    query->setInt64("current bit rate", bitrate);
  } else if (Asks(*query, "seekable")) {
    query->setInt32("seekable", 1);
  } else if (Asks(*query, "prepare stage time")) {
    const std::scoped_lock lock(mStatisticsLock);
    AnswerStageTimes(mStartPlayTimes, query);
    query->setInt64("m3u8 download time", mStartPlayTimes.m3u8Download);
    query->setInt64("m3u8 parser time", mStartPlayTimes.m3u8Parse);
  } else {
    return std::nullopt;
  }
  return ME_OK;
}

void CModuleCorvixSourcer::AnswerQualityCounts(AMessage* query) {
  // Without a controller the query goes back unanswered.
  if (!mpZeruvid) {
    return ZudLogPrint(LOG_INFO, kTag, "BA COUNT INFO ERROR mLiveType = %d,mpZeruvid is null = %d",
                       Int32Or(mOptions, "datasource_live_type"), 1);
  }
  mpZeruvid->QueryInfo(query);
  query->setInt32("abr_scheme", Int32Or(mOptions, "source adaptive type"));
  query->setInt32("model_version", ABRM_getModelVersion());
  AMessage limits;
  // The key marks the question; the queue adds the byte limit to the same message.
  limits.setInt32("buffer full duration", 0);
  mpSourcerHal->GetParameter(&limits);
  int64_t maxBytes = 0;
  limits.findInt64("buffer full bytes", &maxBytes);
  query->setInt32("max_buffer_bytes", Saturated(maxBytes));

  AMessage switches = QualityTimes::SwitchQuery();
  mpExtractor->GetQoeInfo(&switches);
  const std::scoped_lock lock(mStatisticsLock);
  mQualityTimes.Answer(switches, query);
}

int32_t CModuleCorvixSourcer::ForceStop() {
  ZudLogReport(LOG_INFO, kTag, "CModuleCorvixSourcer::ForceStop enter.");
  CQueueSourcer::ForceStop();
  // Cuts the controller off from the queue, which it was given as a plain pointer, so that it
  // can't go on using it after a forced stop.
  if (mpZeruvid) mpZeruvid->SetHalSourcer(nullptr);
  return ME_OK;
}

// The extractor's threads, the queue's thread and the controller use each other: all come to rest
// before the first goes.
void CModuleCorvixSourcer::Delete() {
  ZudLogReport(LOG_INFO, kTag, "CModuleCorvixSourcer::Delete()");
  StopListening();
  if (mpZeruvid) mpZeruvid->SetHalSourcer(nullptr);
  // Parts may be missing when Construct() failed early, hence the tests.
  if (mpExtractor) mpExtractor->Stop();
  if (mpSourcerHal) mpSourcerHal->Stop();
  // The queue goes first, as it points at the extractor; the controller goes last, as both of
  // these were given a pointer to it.
  mpSourcerHal.reset();
  mpExtractor.reset();
  mpZeruvid.reset();
  CheckNoPipes();
  CActiveObject::Delete();
  ZudLogReport(LOG_INFO, kTag, "CModuleCorvixSourcer::Delete() done.");
}
