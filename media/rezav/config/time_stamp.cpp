/*
 * Rescales stream time stamps to a common tick rate and holds the sync policy. A module registers
 * a unit for each of its tracks, ConvertPtsUnit looks it up by owner and identity, and the owner's
 * units are dropped together at the end. The policy and the jump marks are atomics apart from the
 * locked track map, so they can be read without waiting for it.
 */
#include "media/rezav/config/time_stamp.h"

#include <strings.h>

extern "C" {
#include <libavutil/mathematics.h>
}

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/rezav/config/playback_config_xml.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/rezav/utils/component_utils.h"

namespace {

// Separate bits, so that the marks add up in one integer: 1 | 2 is 3.
constexpr int32_t kAudioJumped = 1;
constexpr int32_t kVideoJumped = 2;
constexpr int32_t kBothJumped = kAudioJumped | kVideoJumped;

}  // namespace

Owned<CConfigTimeStamp> CConfigTimeStamp::Create(ZudGeneralConfig* owner) {
  return Owned<CConfigTimeStamp>(new CConfigTimeStamp(owner));
}

CConfigTimeStamp::CConfigTimeStamp(ZudGeneralConfig* owner)
    : mpOwner(owner), mAVSyncPolicy(POLICY_AGGRESSIVE) {}

CConfigTimeStamp::~CConfigTimeStamp() { ZudLogPrint(LOG_VERBOSE, kNoTag, "~CConfigTimeStamp"); }

void* CConfigTimeStamp::QueryInterface(const InterfaceId& id) {
  return Answer<IConfigTimeStamp, IObject>(this, id);
}

int32_t CConfigTimeStamp::SetupContext(const sp<AMessage>&) {
  // The names are compared without regard to case, which a lookup in the map would not do. Without
  // such an entry the policy stays as it was.
  for (const auto& [name, value] : mpOwner->GetPlaybackConfigXML()->GetParamConfig())
    if (strcasecmp(name.c_str(), "av sync policy") == 0) mAVSyncPolicy = GetPolicyByName(value);
  return ME_OK;
}

int32_t CConfigTimeStamp::SetTimeStampUnit(const IObject* owner, int32_t num, int32_t den,
                                           MediaType type, int32_t identity) {
  ZudLogPrint(LOG_VERBOSE, kNoTag, "CConfigTimeStamp SetTimeStampUnit(%s) num:%d, den:%d",
              MediaTypeName(type), num, den);
  Unit unit{1, 1};  // for a damaged file without a time base
  if (num > 0 && den > 0) {
    // For 1001/30000 and 90000 ticks a second this is 90090000/30000, which the common divisor
    // 30000 reduces to 3003/1.
    const int64_t ticks = num * kTicksPerSecond;
    const int64_t common = ComputeGcd(ticks, den);
    unit = {ticks / common, den / common};
  }

  std::unique_lock lock(mLock);
  Tracks& tracks = mTracks[owner];
  tracks.units.insert_or_assign(identity, unit);
  if (type != MEDIA_AUDIO) return ME_OK;
  if (!tracks.audioBase) {
    // Kept as given, neither reduced nor replaced by the 1/1 fallback.
    tracks.audioBase = ZudRational{num, den};
    return ME_OK;
  }
  // Logging needs no track data, so it does not hold up other threads.
  lock.unlock();
  ZudLogPrint(LOG_INFO, kNoTag, "More than one audio base, use the first.");
  return ME_OK;
}

ZudRational CConfigTimeStamp::GetAudioTimeBase(const IObject* owner, MediaType type) const {
  const std::scoped_lock lock(mLock);
  const auto tracks = mTracks.find(owner);
  if (type != MEDIA_AUDIO || tracks == mTracks.end()) return {};
  return tracks->second.audioBase.value_or(ZudRational{});
}

std::optional<CConfigTimeStamp::Unit> CConfigTimeStamp::FindUnit(const IObject* owner,
                                                                 int32_t identity) const {
  const std::scoped_lock lock(mLock);
  const auto tracks = mTracks.find(owner);
  if (tracks == mTracks.end()) return std::nullopt;
  const auto unit = tracks->second.units.find(identity);
  if (unit == tracks->second.units.end()) return std::nullopt;
  // A copy, since RemoveTimeStampUnits may erase the entry once the lock is released.
  return unit->second;
}

int64_t CConfigTimeStamp::ConvertPtsUnit(const IObject* owner, int64_t timeStamp,
                                         int32_t identity) const {
  const std::optional<Unit> unit = FindUnit(owner, identity);
  if (!unit) {
    ZudLogPrint(LOG_INFO, kNoTag, "Need UpdatePtsUnit first, ConvertPtsUnit keep unchanged.");
    return timeStamp;
  }
  // Rounds towards zero, and lets INT64_MIN, which marks a missing time stamp, and INT64_MAX
  // through unscaled. The rescaling also copes with products beyond 64 bits.
  const auto rounding = static_cast<AVRounding>(AV_ROUND_ZERO | AV_ROUND_PASS_MINMAX);
  return av_rescale_rnd(timeStamp, unit->multiplier, unit->divisor, rounding);
}

void CConfigTimeStamp::RemoveTimeStampUnits(const IObject* owner) {
  const std::scoped_lock lock(mLock);
  // The key is an address, so units left behind could be found by a later module at the same
  // place.
  mTracks.erase(owner);
}

int32_t CConfigTimeStamp::SetAVSyncPolicy(int32_t policy) {
  mAVSyncPolicy = policy;
  return ME_OK;
}

int32_t CConfigTimeStamp::MarkPtsJump(MediaType type) {
  if (type == MEDIA_AUDIO) mAVPtsJump |= kAudioJumped;
  if (type == MEDIA_VIDEO) mAVPtsJump |= kVideoJumped;
  return ME_OK;
}

int32_t CConfigTimeStamp::CheckTimeStampJump() {
  // Read once, so that the log and the decision agree.
  const int32_t jumped = mAVPtsJump;
  ZudLogPrint(LOG_INFO, kNoTag, "CheckTimeStampJump mAVPtsJump %d %d", jumped, kBothJumped);
  // No mark at all also counts as not both, and leads to appeasement.
  if (jumped == kBothJumped) return ME_OK;
  ZudLogPrint(LOG_INFO, kNoTag, "Pts has jumped, change av sync to appeasement");
  return SetAVSyncPolicy(POLICY_APPEASEMENT);
}

int32_t CConfigTimeStamp::ResetPtsJump() {
  // The policy is left alone.
  mAVPtsJump = 0;
  return ME_OK;
}
