/*
 * Moves the downloads to another variant of the stream and reports how that went. LoadGear takes
 * the variant's list from those already held or fetches it, and replaces mGear and the playlist
 * only once it has a usable one, so a failed load leaves the present gear in force. Outside a seek
 * a new fetch pass is then posted whatever the outcome, because the pass that asked for the switch
 * has ended. The listener gets the levels before and after, the time taken and the controller's
 * own figures, and the first switches of each kind are kept in mUpGearTime.
 */
#include "common/osal/clock_time.h"
#include "media/streams/bitrate/zeruvid_controller.h"
#include "media/streams/extractor/hls_extractor.h"

namespace {
// Reported when the controller knows no level for a gear. NoteFirstSwitches compares with it, so
// that an unknown start is not taken for a switch downwards.
constexpr int32_t kNoLevel = 9;

// What the report takes over from the controller.
void CopySwitchInfo(const AMessage& from, AMessage* to) {
  AMessage::ItemType type;
  for (size_t i = 0; i < from.countEntries(); ++i) {
    const std::string_view name = from.getEntryNameAt(i, &type);
    // This entry is the question that ReportSwitch put into the message, not part of the answer.
    if (name == "switch gear info") continue;
    // An entry is copied under the type by which it can be read; those that are none of these
    // three types are left out.
    if (int32_t value = 0; from.findInt32(name, &value)) to->setInt32(name, value);
    if (int64_t value = 0; from.findInt64(name, &value)) to->setInt64(name, value);
    if (float value = 0; from.findFloat(name, &value)) to->setFloat(name, value);
  }
}
}  // namespace

// The position stays: the variants of a stream number their segments alike.
void HlsExtractor::onChangeOtherPlaylist(int32_t gear, bool inSeeking) {
  const HlsTrace trace(this, __func__);
  const int64_t began = SteadyMs();
  const int32_t before = mGear;
  const bool done = LoadGear(gear, inSeeking);
  if (done && mpController && !inSeeking) {
    if (mAbrScheme != kModelScheme) updateSourceInfo(gear);
    mpController->UpdateGearSwitchResult(gear, true);
  }
  // Also after a failure, or the downloads would stand still. Without the adaptive check, the same
  // prediction cannot ask for the same switch again at once.
  if (!inSeeking) postFetchNextSeg(false);
  ZudLogPrint(LOG_INFO, kHlsTag,
              "HlsExtractor::onChangeOtherPlaylist finish_change, inseeking(%d) gear(%d,%d)",
              inSeeking, before, gear);
  if (inSeeking && mpController) mpController->SetSwitchMethod(METHOD_DURING_SEEK);
  // A seek that stays in its gear is no switch and is not reported.
  if (!inSeeking || gear != before) ReportSwitch(before, gear, done, inSeeking, SteadyMs() - began);
}

bool HlsExtractor::LoadGear(int32_t gear, bool inSeeking) {
  // std::ssize is signed, so the comparison holds for an empty list as well. Nothing has been
  // changed yet at this point.
  if (gear < 0 || gear >= std::ssize(mMediaPlaylists)) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "HlsExtractor::onChangeOtherPlaylist, bandindex is error.");
    return false;
  }
  // With a list that is held already, the present hash goes on to AcceptPlaylist; a fetch below
  // replaces the whole structure.
  Fetched fetched{.playlist = VariantPlaylist(gear), .hash = mPlaylistHash};
  if (fetched.playlist) {
    ZudLogPrint(
        LOG_INFO, kHlsTag,
        "HlsExtractor::onChangeOtherPlaylist, the m3u8 list is get already,switch directly[%d].",
        gear);
  } else {
    fetched = FetchWithRetries(mMediaPlaylists[gear].uri, Fetch::kPlain,
                               "onChangeOtherPlaylist fetchPlaylist", false, gear);
    if (!IsOtherMediaPlaylist(fetched)) {
      ZudLogPrint(LOG_WARNING, kHlsTag,
                  "HlsExtractor::onChangeOtherPlaylist, playlist is empty or no changed.");
      // The present gear plays on.
      if (mpController && !inSeeking) mpController->UpdateGearSwitchResult(gear, false);
      return false;
    }
  }
  // Set after the last return that can fail, so gear and playlist change together.
  mGear = gear;
  AcceptPlaylist(fetched);
  return true;
}

void HlsExtractor::ReportSwitch(int32_t from, int32_t to, bool done, bool inSeeking,
                                int64_t tookMs) {
  const auto level = [this](int32_t gear) {
    int32_t type = -1;
    return mpController && mpController->GetTypeIndexByGearIndex(gear, &type) == ME_OK ? type
                                                                                       : kNoLevel;
  };
  SMsg report(MSG_GEAR_SWITCH_REPORT);
  report.param.setInt32("switch_success", done);
  report.param.setInt32("current_download_chunk_id", mSeqNumber);
  report.param.setInt32("gear_before_switch", level(from));
  report.param.setInt32("gear_after_switch", level(to));
  report.param.setInt32("abrDownLoadM3u8Time", tookMs);
  if (mpController) {
    AMessage info;
    info.setInt32("switch gear info", 0);
    mpController->QueryInfo(&info);
    CopySwitchInfo(info, &report.param);
    // Follows CopySwitchInfo, so that during a seek this value is the one that remains.
    if (inSeeking) report.param.setInt32("abrSwitchMethod", METHOD_DURING_SEEK);
    report.param.setInt32("abr_scheme", mAbrScheme);
    // A buffer level that the controller did not give is noted as -1.
    NoteFirstSwitches(level(from), level(to), Item(info, "current_buffer_in_ms", -1));
  }
  NotifyListener(report);
}

void HlsExtractor::NoteFirstSwitches(int32_t before, int32_t after, int32_t buffer) {
  // Indexed by level, so the order has to match the QUALITY values.
  static const std::string kNames[] = {"ld", "sd", "hd", "hd2", "hd3"};
  if (after > QUALITY_HD3) return;
  const std::scoped_lock lock(mPlaylistLock);
  const auto note = [this](const std::string& name, int32_t value) {
    // try_emplace leaves an existing entry alone, so only the first switch of each kind is kept.
    if (mUpGearTime.try_emplace(name, value).second)
      ZudLogPrint(LOG_INFO, kHlsTag, "mUpGearTime: %s:%d", name.c_str(), value);
  };
  // Counts from the active period's first segment up to the next one to download: first 10 and
  // mSeqNumber 14 give 6. Without a period it is 2.
  const int32_t segments =
      mSeqNumber - (mPeriodSource ? mPeriodSource->GetFirstSegment() : mSeqNumber.load()) + 2;
  // A jump over several levels is noted for each one reached: from sd to hd2 it fills the entries
  // of both hd2 and hd.
  for (int32_t type = after; after > before && type >= QUALITY_HD; --type) {
    note(kNames[type] + "upBuffer", buffer);
    note(kNames[type] + "upTs", segments);
  }
  // Downwards only the level arrived at is noted: from hd3 to sd, just "sddownBuffer".
  if (before != kNoLevel && after < before && after >= QUALITY_SD && after <= QUALITY_HD2)
    note(kNames[after] + "downBuffer", buffer);
}
