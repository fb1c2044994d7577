// What reading the play-info service's answer and the old playlist service's have in common.

#include <algorithm>

#include "common/osal/number_text.h"
#include "common/osal/service_settings.h"
#include "daemon/config/stat_vars.h"
#include "daemon/source/json_members.h"
#include "daemon/source/play_info_errors.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mv_resource.h"

namespace mxget {
namespace {

const char* masked(const std::string& secret) { return secret.empty() ? "" : "***"; }

}  // namespace

int source_mv_resource::page_parsevideoinfo(const answer_ptr& answer, mvpn_video_info_ext& video) {
  return mUsePlayService ? page_parsevideoinfo_new_play_service(answer, video)
                         : page_parsevideoinfo_old_getplaylist(answer, video);
}

int source_mv_resource::dump_meta_vinfo(std::ostream& out) {
  const std::scoped_lock lock(mLock);
  out << "ID_PLAYLIST: \n";
  output_buffer(out, mAnswer);
  return 0;
}

// Notes the answer's time too.
int64_t source_mv_resource::request_milliseconds() {
  stat_vars& times = *xo::common::Singleton<stat_vars>::instance();
  const auto now = stat_vars::Clock::now();
  times.answer_time = now;
  const auto start = std::min(now, times.request_start_time.load());
  return std::chrono::duration_cast<std::chrono::milliseconds>(now - start).count();
}

int source_mv_resource::get_paid_video_exit_code(bool loggedIn, bool vip, int oldCode,
                                                 const std::wstring& /*payType*/,
                                                 bool /*perVideo*/) {
  if (!loggedIn) return kPaidNotLoggedIn;
  if (oldCode == kOldCodeUnpaid) return kMustBeBought;
  return vip ? kPaidMember : kPaidNoMember;
}

// True, and the task has failed, when the user may not have the video.
bool source_mv_resource::refuse(const viewing_rights& rights, int oldCode) {
  const int paidCode = get_paid_video_exit_code(rights.loggedIn, rights.vip, oldCode,
                                                rights.payType, rights.perVideo);
  if (oldCode < 0) {
    const bool unpaid = oldCode == kOldCodeUnpaid && rights.paidShow;
    fail_task(unpaid ? paidCode : translate_code(error_lut, oldCode, kVideoRefused),
              "getplaylist return errorcode");
    return true;
  }
  if (!rights.trialAllowed) fail_task(paidCode, "cannot trial");
  return !rights.trialAllowed;
}

void source_mv_resource::read_dvd(const cJSON* dvd, const char* languageMember,
                                  mvpn_video_info_ext& video) {
  if (!dvd) return;
  video.head = LeadingInt32(json::text(dvd, "head", "-1"));
  video.tail = LeadingInt32(json::text(dvd, "tail", "-1"));
  for (const cJSON* version : json::elements(json::member(dvd, "audiolang"))) {
    if (json::text(version, "vid") == wanted_vid()) {
      mLanguageCode = json::text(version, languageMember);
    }
  }
}

void source_mv_resource::name_video(const std::string& id, const std::string& title, double seconds,
                                    mvpn_video_info_ext& video) const {
  if (video.vid.empty()) video.vid = id;
  const std::string pagePrefix = AddressOf(services::kVideoPage).base + "/v_page/id_";
  if (!video.pageUrl.starts_with(pagePrefix)) video.pageUrl = pagePrefix + video.vid + ".html";
  video.title = title.empty() ? video.vid : title;
  seconds = seconds > 0 ? std::min<double>(seconds, UINT32_MAX) : 0;
  video.duration = static_cast<float>(seconds);
  video.durationText = std::to_string(static_cast<uint32_t>(seconds));
}

void source_mv_resource::log_total_size(const mvpn_video_info_ext& video) {
  logger().log(LM_INFO, "source_mv_resource::page_parsevideoinfo fsize %" PRIu64 " fid %s\n",
               video.totalSize, video.decodedFileId.c_str());
}

// False for a record that no video can have.
bool source_mv_resource::append_segment(segment_record file, mvpn_video_info_ext& video) {
  if (!is_plausible(file) || std::ssize(video.files) > kMaxSegmentNumber) return false;
  if (!video.files.empty()) file.offset = video.files.back().offset + video.files.back().size;
  video.files.push_back(std::move(file));
  return true;
}

// Gives each record its cache and its file.
int source_mv_resource::adopt_segments(mvpn_video_info_ext& video, int64_t requestMilliseconds) {
  std::sort(video.files.begin(), video.files.end());
  if (!is_whole_list(video.files)) return kBadSegments;

  clear_cache(kAllSegments);
  double start = 0;
  for (segment_record& file : video.files) {
    set_cache_range(file.no, 0, file.size - 1);
    if (attach_segment_file(file.no, file.fileId) < 0) return kBadSegments;
    file.start = start;
    start += static_cast<double>(file.seconds);
    if (mUsePlayService) continue;
    logger().log(LM_INFO,
                 "source_mv_resource::page_parsevideoinfo nth #%d dura %" PRId64
                 " st %.0f fsize %" PRId64 " fid %s url %s\n",
                 file.no, file.seconds, file.start, file.size, file.fileId.c_str(),
                 BlankSecrets(file.url).c_str());
  }
  publish_segments(video);

  logger().log(LM_RAW, "ID_VINFO: evid %s lang %s ct %s ev %s tk %s sid %s q %s segs %d du %.1fs\n",
               mEvid.c_str(), mLanguageCode.c_str(), video.ctype.c_str(), video.ev.c_str(),
               masked(video.token), video.sid.c_str(), video.destinationDefinition.c_str(),
               get_segments_n(), video.duration);
  logger().log(LM_RAW, "ID_PLIST_CTIME: evid %s t %" PRId64 " ms\n", mEvid.c_str(),
               requestMilliseconds);
  return kParsed;
}

void source_mv_resource::log_answer_lines(const std::string& answer,
                                          const mvpn_video_info_ext& video) const {
  if (answer.empty()) return;
  const std::scoped_lock lock(mLock);
  logger().log(LM_RAW, "ID_PLAYLIST: %s\n", BlankSecrets(answer).c_str());
  logger().log(LM_RAW, "ID_TOKEN: %s\n", masked(mToken));
  logger().log(LM_RAW, "ID_LANG: %s\n", mWantedLanguage.c_str());
  logger().log(LM_RAW, "ID_QUALITY: %s\n", video.destinationDefinition.c_str());
  logger().log(LM_RAW, "ID_DURATION: %.1f seconds.\n", video.duration);
}

}  // namespace mxget
