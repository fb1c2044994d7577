// The play-info service's answer.

#include <algorithm>

#include "common/osal/number_text.h"
#include "daemon/source/json_members.h"
#include "daemon/source/play_info_errors.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mv_resource.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

using json::member;
using json::text;

void read_description(const cJSON* data, mvpn_video_info_ext& video) {
  const cJSON* const about = member(data, "video");
  video.logo = text(about, "logo");
  video.category = text(about, "category_id");
  video.ownerId = text(about, "userid", "-");
  video.language = text(about, "lang", "-");

  const cJSON* const ups = member(data, "ups");
  video.clientAddress = text(ups, "ups_client_netip");
  video.psid = text(ups, "psid");

  const cJSON* const show = member(data, "show");
  video.showId = text(show, "id", "-");
  video.copyright = text(show, "copyright", "-");
  video.videoType = text(show, "video_type", "-");
  video.stage = text(show, "stage", "-");
}

int64_t rounded_seconds(const cJSON* segment) {
  int64_t milliseconds = json::integer(segment, "total_milliseconds_video");
  if (milliseconds == 0) milliseconds = json::integer(segment, "total_milliseconds_audio");
  if (milliseconds > 0 && milliseconds < 1000) return 1;  // a film's last segment may be very short
  return milliseconds / 1000 + (milliseconds % 1000 >= 500 ? 1 : 0);
}

}  // namespace

int source_mv_resource::page_parsevideoinfo_new_play_service(const answer_ptr& answer,
                                                             mvpn_video_info_ext& video) {
  if (!answer) return kNoAnswer;
  const int64_t requestMilliseconds = request_milliseconds();
  const auto root = json::parse(answer);
  cJSON* const data = member(root.get(), "data");
  if (!data) {
    log_answer_lines(std::string(beginning_of(answer->view())), video);
    return kNotJson;
  }
  retain_buffer(mAnswer, answer);

  const viewing_rights rights = read_rights(data, video);
  int code = LeadingInt32(text(member(root.get(), "e"), "code"));
  if (const auto owner = task(); owner && code < 0) {
    owner->error_class(ups_return_error_code);
    owner->report_ups_error(ups_return_error_code, code, "");
  }
  if (code < 0) code = translate_code(map_new_to_old_errorcode, code, kOldCodeUnknown);

  const bool hadDvd = member(data, "dvd");
  const int result = refuse(rights, code) ? kParsed : read_video(data, video, requestMilliseconds);
  const bool amended = !hadDvd && member(data, "dvd");
  log_answer_lines(amended ? json::minified(root.get()) : std::string(answer->view()), video);
  return result;
}

auto source_mv_resource::read_rights(const cJSON* data, mvpn_video_info_ext& video) const
    -> viewing_rights {
  const cJSON* const user = member(data, "user");
  const cJSON* const show = member(data, "show");
  const auto payTypes = json::elements(member(show, "pay_type"));
  const auto sold_as = [&](const char* type) {
    return std::ranges::any_of(payTypes, [&](const cJSON* each) { return text(each) == type; });
  };

  viewing_rights rights;
  rights.loggedIn = text(user, "uid", "0") != "0";
  rights.vip = text(user, "vip") == "1";
  rights.paidShow = text(show, "pay") == "1";
  rights.trialAllowed = text(member(data, "trial"), "type") != "cannot";
  rights.perVideo = sold_as("vod");
  if (rights.paidShow) rights.payType = sold_as("mon") ? L"mon" : L"vod";

  const std::scoped_lock lock(mLock);
  video.downloadPermission = text(member(data, "controller"), "download_disable") == "1" ? 1 : 3;
  video.uid = text(user, "uid");
  video.vip = rights.vip ? "1" : "0";
  return rights;
}

int source_mv_resource::read_video(cJSON* data, mvpn_video_info_ext& video,
                                   int64_t requestMilliseconds) {
  const std::scoped_lock lock(mLock);
  if (cJSON* dvd = nullptr; !member(data, "dvd") && cJSON_IsObject(data)) {
    if (npcommon::read_into_json_tree(mDvd, &dvd) == 0) cJSON_AddItemToObject(data, "dvd", dvd);
  }
  read_dvd(member(data, "dvd"), "langcode", video);

  video.bestDefinition = "flv";
  video.destinationDefinition.clear();
  const cJSON* const streams = member(data, "stream");
  if (!streams) return kNoStreams;
  const stream_list kept = choose_streams(streams, video);
  if (kept.empty()) return kBadSegments;

  const cJSON* const about = member(data, "video");
  name_video(text(data, "id"), text(about, "title"),
             npcommon::get_cjson_item_double(about, "seconds", 0), video);
  read_description(data, video);

  video.files.clear();
  video.totalSize = 0;
  int64_t total = 0;
  for (const segments_streamtype_index& stream : kept) {
    const int result = get_dest_stream_files(streams, stream.index, total, video);
    if (result != kStreamAdded) return result;
  }
  return adopt_segments(video, requestMilliseconds);
}

int source_mv_resource::get_dest_stream_files(const cJSON* streams, int index, int64_t& total,
                                              mvpn_video_info_ext& video) {
  const cJSON* const stream = cJSON_GetArrayItem(streams, index);
  if (!stream) return kNotJson;
  const bool overHttp = text(stream, "transfer_mode", "http") == "http";
  if (!overHttp || text(stream, "drm_type", "default") != "default") {
    fail_task(overHttp ? kProtectedByDrm : kNotHttp, "rtmp or drm not support");
    return kParsed;
  }

  const std::scoped_lock lock(mLock);
  const int64_t size =
      std::clamp<int64_t>(json::integer(stream, "size"), 0, kMaxSegmentSize * kMaxSegmentNumber);
  total += size;
  video.totalSize += size;
  if (total == 0) return kNoSize;
  log_total_size(video);

  for (const cJSON* segment : json::elements(member(stream, "segs"))) {
    segment_record file;
    file.no = static_cast<int>(video.files.size());
    file.seconds = rounded_seconds(segment);
    file.size = json::integer(segment, "size");
    file.fileId = text(segment, "fileid");
    file.url = text(segment, "cdn_url");
    if (!append_segment(file, video)) return kBadSegments;
    suffix(mStreamType == "mp4" ? "mp4" : "flv");
    video.firstFileId = video.files.front().fileId;
  }
  return kStreamAdded;
}

int source_mv_resource::page_parseUPSerrorInfo(const answer_ptr& answer, std::string& note) {
  const auto root = json::parse(answer);
  const cJSON* const data = member(root.get(), "data");
  if (!data) return kNotJson;
  const cJSON* const error = member(data, "error");
  if (const cJSON* given = member(error, "note"); cJSON_IsString(given)) note = text(given);
  const cJSON* const code = member(error, "code");
  return cJSON_IsNumber(code) ? code->valueint : 0;
}

}  // namespace mxget
