/*
 * Keeps a source's streams and the choice among them, binds output pipes to streams, and passes
 * source events up to the engine. The track table links track numbers, identities and pipes; per
 * media type, a choice under mChoiceLock holds the current, the specified and the enabled
 * identities. A stream must be in the table before it can be specified, enabled or bound.
 * RecordToMap uses up the specified identity and makes the bound one current, and the codec
 * lookups then search the media info for that current identity.
 */
#include "media/rezav/module/sourcer.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = "fw_base_sourcer";

// The last description of that stream.
template <class Info>
Info* FindStream(std::deque<Info>& infos, int32_t identity) {
  // The search runs backwards, so with streams 1, 2, 1 identity 1 gives the third entry. The
  // result points into the deque and lasts only as long as that element.
  const auto found = std::find_if(infos.rbegin(), infos.rend(),
                                  [&](const Info& info) { return info.stream == identity; });
  return found == infos.rend() ? nullptr : &*found;
}

int32_t RequireInt32(const AMessage& param, const char* name) {
  int32_t value = 0;
  // A missing key is a broken promise by the sender and trips the assertion; should that return,
  // the caller goes on with 0.
  if (!param.findInt32(name, &value))
    ZudAssert(false, AString::format("msg.param.findInt32(\"%s\", &param32)", name).c_str());
  return value;
}

int64_t RequireInt64(const AMessage& param, const char* name) {
  int64_t value = 0;
  if (!param.findInt64(name, &value))
    ZudAssert(false, AString::format("msg.param.findInt64(\"%s\", &param64)", name).c_str());
  return value;
}

int64_t EstimatedTime(const AMessage& param) {
  int64_t milliseconds = 0;
  // This key is optional: without it the logged time is 0 and nothing asserts.
  param.findInt64("estimate buffer time in ms", &milliseconds);
  return milliseconds;
}
}  // namespace

void* CModuleSourcer::QueryInterface(const InterfaceId& id) {
  // The sourcer's own interfaces are tried first; a miss goes on to the base, which answers for
  // IModule and IObject.
  void* answer = Answer<IModuleSourcer, IDataSourceListener>(this, id);
  return answer ? answer : CModule::QueryInterface(id);
}

std::optional<int32_t> CModuleSourcer::GetFirstEnabledTrack(MediaType type) {
  const std::vector<int32_t> tracks = GetEnabledTracks(type);
  // First means enabled earliest, not lowest in number.
  return tracks.empty() ? std::nullopt : std::optional(tracks.front());
}

std::optional<int32_t> CModuleSourcer::GetCurVideoCodecType() {
  const VideoTrackInfo* video = GetCurVideoInfo();
  return video ? std::optional(video->codec.codecType) : std::nullopt;
}

std::optional<int32_t> CModuleSourcer::QueryNetAdaptor(AMessage* query) {
  // Neither this class nor its base answers for INetAdaptor, so a derived class has to. An empty
  // result means there is no adaptor, as distinct from an error code that an adaptor returned.
  auto* adaptor = Query<INetAdaptor>(this);
  return adaptor ? std::optional(adaptor->QueryAdaptorParam(query)) : std::nullopt;
}

sp<SMediaInfo> CModuleSourcer::GetMediaInfo() {
  return mpConfig ? mpConfig->GetMediaInfo(this) : nullptr;
}

AudioTrackInfo* CModuleSourcer::GetCurAudioInfo() {
  const sp<SMediaInfo> info = GetMediaInfo();
  if (!info) return nullptr;
  const int32_t current = GetCurIdentities().audio;
  // This loop only logs the candidates; the lookup follows it.
  for (const AudioTrackInfo& track : info->audio)
    ZudLogPrint(LOG_VERBOSE, kTag, "GetCurAudioInfo, identity(%d), cur%d", track.stream, current);
  return FindStream(info->audio, current);
}

VideoTrackInfo* CModuleSourcer::GetCurVideoInfo() {
  const sp<SMediaInfo> info = GetMediaInfo();
  // The local reference ends with this call, so the returned pointer is good only while something
  // else keeps the media info alive.
  return info ? FindStream(info->video, GetCurIdentities().video) : nullptr;
}

SubtitleCodecInfo* CModuleSourcer::GetCurSubtitleInfo() {
  const sp<SMediaInfo> info = GetMediaInfo();
  return info ? FindStream(info->subtitle, GetCurIdentities().subtitle) : nullptr;
}

size_t CModuleSourcer::Slot(MediaType type) {
  // Video and every type other than audio and subtitle share slot 0. The subtraction needs audio
  // and subtitle to be numbered above video and within the size of mChoices.
  return type == MEDIA_AUDIO || type == MEDIA_SUBTITLE ? type - MEDIA_VIDEO : 0;
}

CModuleSourcer::Choice CModuleSourcer::GetChoice(MediaType type) const {
  const std::scoped_lock lock(mChoiceLock);
  return mChoices[Slot(type)];
}

CurIdentities CModuleSourcer::GetCurIdentities() const {
  // One lock covers all three reads, so the result is a single moment's state and not a mix of
  // before and after a change.
  const std::scoped_lock lock(mChoiceLock);
  return {.audio = mChoices[Slot(MEDIA_AUDIO)].current,
          .video = mChoices[Slot(MEDIA_VIDEO)].current,
          .subtitle = mChoices[Slot(MEDIA_SUBTITLE)].current};
}

void CModuleSourcer::SetCurIdentity(int32_t identity, MediaType type) {
  const std::scoped_lock lock(mChoiceLock);
  mChoices[Slot(type)].current = identity;
}

int32_t CModuleSourcer::SetSpecifiedIdentity(int32_t track, MediaType type) {
  // The table is searched before mChoiceLock is taken, as elsewhere in this class. An unknown
  // track is stored as kNoTrack, which also wipes an earlier wish.
  const int32_t identity = FindIdentity(track, type);
  const std::scoped_lock lock(mChoiceLock);
  mChoices[Slot(type)].specified = identity;
  return identity == kNoTrack ? ME_NOT_EXIST : ME_OK;
}

int32_t CModuleSourcer::AddTrackRecord(int32_t identity, int32_t track, MediaType type) {
  mTracks.Add({.mediaType = type, .track = track, .identity = identity});
  return ME_OK;
}

int32_t CModuleSourcer::FindIdentity(int32_t track, MediaType type) const {
  // Takes the table's Last match, while the pipe lookups in CPipeAble take First, so the two can
  // differ for a track that was recorded twice.
  const auto found = mTracks.Last(
      [&](const TrackRecord& record) { return record.mediaType == type && record.track == track; });
  return found ? found->identity : kNoTrack;
}

int32_t CModuleSourcer::FindTrack(int32_t identity, MediaType type) const {
  const auto found = mTracks.Last([&](const TrackRecord& record) {
    return record.mediaType == type && record.identity == identity;
  });
  return found ? found->track : kNoTrack;
}

std::vector<int32_t> CModuleSourcer::GetEnabledIdentities(MediaType type) const {
  return GetChoice(type).enabled;
}

std::vector<int32_t> CModuleSourcer::GetEnabledTracks(MediaType type) const {
  std::vector<int32_t> tracks;
  // Walks a copy of the enabled list, so no lock is held during the lookups. Positions match that
  // list, and an identity without a record yields kNoTrack.
  for (const int32_t identity : GetEnabledIdentities(type))
    tracks.push_back(FindTrack(identity, type));
  return tracks;
}

template <class Change>
int32_t CModuleSourcer::ChangeEnabled(int32_t track, MediaType type, Change change) {
  const int32_t identity = FindIdentity(track, type);
  // An unknown track returns before the list is touched, so a failed call leaves the selection as
  // it was.
  if (identity == kNoTrack) return ME_NOT_EXIST;
  const std::scoped_lock lock(mChoiceLock);
  // The change runs with mChoiceLock held and must not call methods that take it again.
  change(mChoices[Slot(type)].enabled, identity);
  return ME_OK;
}

int32_t CModuleSourcer::EnableTrack(int32_t track, MediaType type) {
  return ChangeEnabled(track, type, [](auto& enabled, int32_t identity) {
    // Enabling a track twice keeps its first place and adds no second entry.
    if (std::ranges::count(enabled, identity) == 0) enabled.push_back(identity);
  });
}

int32_t CModuleSourcer::DisableTrack(int32_t track, MediaType type) {
  return ChangeEnabled(track, type,
                       [](auto& enabled, int32_t identity) { std::erase(enabled, identity); });
}

int32_t CModuleSourcer::EnableOnlyTrack(int32_t track, MediaType type) {
  // The whole list is replaced: with identities 4 and 5 enabled, choosing the track of 7 leaves
  // just 7.
  return ChangeEnabled(track, type, [](auto& enabled, int32_t identity) { enabled = {identity}; });
}

int32_t CModuleSourcer::CheckIdentityEnabled(int32_t identity) const {
  // Enabled under any one media type is enough.
  return GetIdentityMediaKind(identity) == MEDIA_NONE ? ME_FAILED : ME_OK;
}

MediaType CModuleSourcer::GetIdentityMediaKind(int32_t identity) const {
  const std::scoped_lock lock(mChoiceLock);
  // The order decides when the same identity is enabled under several types: subtitle comes before
  // video, and video before audio.
  for (const MediaType type : {MEDIA_SUBTITLE, MEDIA_VIDEO, MEDIA_AUDIO}) {
    if (std::ranges::count(mChoices[Slot(type)].enabled, identity) > 0) return type;
  }
  return MEDIA_NONE;
}

int32_t CModuleSourcer::RecordToMap(const sp<IPipe>& pipe, MediaType type) {
  const int32_t specified = GetChoice(type).specified;
  ZudLogPrint(LOG_VERBOSE, kTag, "RecordToMap, mActiveIdentity(%d), size(%ld)", specified,
              std::ssize(mTracks.All()));
  DumpTrackMap();

  // The specified identity is tried first, whatever type its record has and even if that record
  // already has a pipe. Only then does a record of the requested type without a pipe serve. With
  // nothing specified and audio identities 4 and 5 unbound, a first pipe gets one, a second the
  // other, and a third ME_NOT_EXIST.
  auto bound =
      mTracks.Bind(pipe, [&](const TrackRecord& record) { return record.identity == specified; });
  if (!bound) {
    ZudLogPrint(LOG_VERBOSE, kTag,
                "No map for mSpecifiedIdentity, map outpipe to the first identity");
    bound = mTracks.Bind(
        pipe, [&](const TrackRecord& record) { return !record.pipe && record.mediaType == type; });
  }
  // A failure leaves both the current and the specified identity unchanged, so the wish still
  // holds for the next attempt.
  if (!bound) {
    ZudLogPrint(LOG_ERROR, kTag, "All Track has output pipe, Record Failed!");
    return ME_NOT_EXIST;
  }
  {
    const std::scoped_lock lock(mChoiceLock);
    // The record may be of another type than requested, as the first match went by identity alone,
    // so its own type picks the slot for current. The wish was read from the requested type and is
    // cleared there.
    mChoices[Slot(bound->mediaType)].current = bound->identity;
    mChoices[Slot(type)].specified = kNoTrack;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "RecordToMap Done!");
  DumpTrackMap();
  return ME_OK;
}

void CModuleSourcer::DumpTrackMap() const {
  const CurIdentities current = GetCurIdentities();
  ZudLogPrint(LOG_VERBOSE, kTag, "DumpTrackMap %p, cur(a%d, v%d, s%d)",
              static_cast<const void*>(&mTracks), current.audio, current.video, current.subtitle);
  int position = 0;
  for (const TrackRecord& record : mTracks.All()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "DumpTrackMap(%d), track:%d, identity:%d, type:%s, pipe:%p",
                position++, record.track, record.identity, MediaTypeName(record.mediaType),
                static_cast<void*>(record.pipe.get()));
  }
}

int64_t CModuleSourcer::ConvertTimestamp(int64_t timeStamp, int32_t identity) const {
  const auto* timeStamps = Query<IConfigTimeStamp>(mpConfig);
  // Without a time stamp service the value passes through unconverted, whereas setting a time base
  // then fails.
  return timeStamps ? timeStamps->ConvertPtsUnit(this, timeStamp, identity) : timeStamp;
}

int32_t CModuleSourcer::SetTrackTimeBase(int32_t num, int32_t den, MediaType type,
                                         int32_t identity) {
  auto* timeStamps = Query<IConfigTimeStamp>(mpConfig);
  return timeStamps ? timeStamps->SetTimeStampUnit(this, num, den, type, identity) : ME_FAILED;
}

int32_t CModuleSourcer::MsgProc(SMsg& msg) {
  if (msg.cp_extra || msg.p_extra) {
    ZudLogPrint(LOG_WARNING, kTag, "Datasource MSG should not use the cp_extra %p or p_extra %p",
                static_cast<void*>(msg.cp_extra), static_cast<void*>(msg.p_extra));
  }
  // Whatever the source put in cp_extra is replaced after the warning, so a receiver finds this
  // sourcer there; p_extra travels on unchanged.
  msg.cp_extra = this;
  // Logging comes before sending, because direct delivery gives the sink this very message and the
  // sink could alter it.
  LogSourceEvent(msg);
  // State and info messages are handled on the source's own thread before this returns; the others
  // are posted as copies.
  const bool direct = msg.code == MSG_DATASOURCE_STATE || msg.code == MSG_DATASOURCE_INFO;
  return direct ? NotifyEngineDirect(msg) : NotifyEngine(msg);
}

void CModuleSourcer::LogSourceState(const AMessage& param) const {
  const char* const name = GetObjectName();
  int32_t value = 0;
  // This kind and the next need not carry the buffer pool values, so they must return before the
  // required keys are read.
  if (param.findInt32("abnormal info", &value)) {
    ZudLogPrintId(LOG_VERBOSE, name, GetId(), "MSG_DATASOURCE_STATE, interal error:%d", value);
    return;
  }
  if (param.findInt32("ts segment info", &value)) {
    ZudLogPrintId(LOG_VERBOSE, name, GetId(), "MSG_DATASOURCE_STATE, ts segment info");
    return;
  }
  const int32_t ratio = RequireInt32(param, "bufferpool ratio");
  const int64_t speed = RequireInt64(param, "speed");
  int64_t duration = 0;
  // The byte figure is required only when the one in milliseconds is absent.
  if (!param.findInt64("bufferpool duration in ms", &duration))
    duration = RequireInt64(param, "bufferpool duration in byte");
  ZudLogPrintId(LOG_VERBOSE, name, GetId(),
                "MSG_DATASOURCE_STATE, bufferpool duration in byte:%ld, speed:%ld, ratio:%d, "
                "buffer state:%d",
                duration, speed, ratio, 0);
}

void CModuleSourcer::LogSourceEvent(const SMsg& msg) const {
  const char* const name = GetObjectName();
  // Codes without a case, MSG_DATASOURCE_INFO among them, are passed on without a log line.
  switch (msg.code) {
    case MSG_DATASOURCE_STATE:
      return LogSourceState(msg.param);
    case MSG_DATASOURCE_UNDERFLOW:
      return ZudLogPrintId(LOG_VERBOSE, name, GetId(),
                           "MSG_DATASOURCE_UNDERFLOW, estimate buffer time in ms:%ld",
                           EstimatedTime(msg.param));
    case MSG_DATASOURCE_BUFFERDONE:
      return ZudLogPrintId(LOG_VERBOSE, name, GetId(),
                           "MSG_DATASOURCE_BUFFERDONE, estimate play time in ms:%ld",
                           EstimatedTime(msg.param));
    case MSG_DATASOURCE_NETADAPTION:
      return ZudLogPrintId(LOG_VERBOSE, name, GetId(), "MSG_DATASOURCE_NETADAPTION, raise rate:%d",
                           RequireInt32(msg.param, "raise rate"));
    case MSG_DATASOURCE_NETWORKLOST:
      // Called just for its check that the key is present; the value is dropped.
      RequireInt32(msg.param, "network lost");
      return ZudLogPrintId(
          LOG_VERBOSE, name, GetId(),
          "MSG_DATASOURCE_NETWORKLOST, network lost, we may not call DoSeek in source module.");
    case MSG_DATASOURCE_SERVERRESPONSE:
      return ZudLogPrintId(LOG_VERBOSE, name, GetId(),
                           "MSG_DATASOURCE_SERVERRESPONSE, network error, we need notify the error "
                           "status(%d) to apk.",
                           RequireInt32(msg.param, "server status"));
  }
}
