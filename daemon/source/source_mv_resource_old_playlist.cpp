// The old playlist service's answer. It names no addresses: they are put together from a session
// and a scrambled file id.

#include <algorithm>
#include <cstdio>

#include "common/osal/number_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/runtime/singleton.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/unicode.h"
#include "daemon/config/config.h"
#include "daemon/source/json_members.h"
#include "daemon/source/play_info_errors.h"
#include "daemon/source/playlist_codecs.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mv_resource.h"

namespace mxget {
namespace {

using json::member;
using json::text;

constexpr int kKeyType = 16;
constexpr size_t kBlockSize = 8;
constexpr size_t kNumberPosition = 8;  // of the segment's two digits in a file id

// Empty after a failure.
std::string through_des(decltype(des_encrypt)& cipher, int keySelector, const std::string& input) {
  char key[kBlockSize + 1];
  std::string output((input.size() + kBlockSize - 1) / kBlockSize * kBlockSize, '\0');
  const int result = cipher(input.data(), static_cast<int>(input.size()), output.data(),
                            mvpn_key(kKeyType, keySelector, key));
  return result < 0 ? "" : output;
}

bool read_session(const std::string& ep, mvpn_video_info_ext& video) {
  if (ep.empty()) return true;
  const std::string hidden = xo::utils::base64_decode(xo::utils::urldecode(ep, false));
  const std::string plain = through_des(des_decrypt, 0, hidden).c_str();
  const size_t mark = plain.find('_');
  if (mark == plain.npos || mark == 0 || mark + 1 == plain.size()) return false;
  video.sid = plain.substr(0, mark);
  video.token = plain.substr(mark + 1);
  video.ctype = std::to_string(kKeyType);
  video.ev = "1";
  return true;
}

void read_description(const cJSON* item, mvpn_video_info_ext& video) {
  video.logo = text(item, "logo");
  video.category = text(item, "categories");
  video.language = text(item, "lang", "-");
  video.ownerId = text(item, "userid", "-");

  const cJSON* const show = member(item, "show");
  video.showId = text(show, "showid", "-");
  video.copyright = text(show, "copyright", "-");
  video.videoType = text(show, "show_videotype", "-");
  video.stage = text(show, "stage", "-");
}

std::string segment_file_id(std::string videoFileId, int number) {
  char digits[16];
  std::snprintf(digits, sizeof digits, "%02X", number);
  return videoFileId.replace(kNumberPosition, 2, digits);
}

std::string flash_path_url(const std::string& base, const mvpn_video_info_ext& video,
                           const mvpn_video_info_ext::file& file, const std::string& streamWord,
                           const std::string& key) {
  const std::string proof =
      through_des(des_encrypt, 1, video.sid + "_" + file.fileId + "_" + video.token);
  return base + "/player/segment/sid/" + video.sid + (file.no < 10 ? "_0" : "_") +
         std::to_string(file.no) + "/st/" + streamWord + "/fileid/" + file.fileId + "?K=" + key +
         "&hd=" + std::to_string(stream_type_to_mv_definition(video.destinationDefinition)) +
         "&ts=" + std::to_string(file.seconds) + "&ypp=0&ctype=" + video.ctype + "&ev=" + video.ev +
         "&token=" + video.token + "&oip=" + video.clientIp +
         "&ep=" + xo::utils::urlencode(xo::utils::base64encode(proof, false), false);
}

}  // namespace

int source_mv_resource::page_parsevideoinfo_old_getplaylist(const answer_ptr& answer,
                                                            mvpn_video_info_ext& video) {
  if (!answer) return kNoAnswer;
  const int64_t requestMilliseconds = request_milliseconds();
  const auto root = json::parse(answer);
  if (root) retain_buffer(mAnswer, answer);
  const int result = root ? read_old_answer(root.get(), video, requestMilliseconds) : kNotJson;
  log_answer_lines(std::string(root ? answer->view() : beginning_of(answer->view())), video);
  return result;
}

auto source_mv_resource::read_old_rights(const cJSON* root, const cJSON* item) -> viewing_rights {
  const cJSON* const user = member(root, "user");
  const cJSON* const show = member(item, "show");
  viewing_rights rights;
  rights.loggedIn = text(user, "id", "0") != "0";
  rights.vip = text(user, "vip") == "1";
  rights.paidShow = text(show, "paid") == "1";
  rights.trialAllowed = text(member(item, "trial"), "type") != "cannot";
  rights.perVideo = member(root, "payInfo") &&
                    std::ranges::any_of(json::elements(member(root, "paytype")),
                                        [](const cJSON* type) { return text(type) == "vod"; });
  rights.payType = xo::utils::utf8_to_unicode(text(show, "paid_type"));
  return rights;
}

int source_mv_resource::read_old_answer(const cJSON* root, mvpn_video_info_ext& video,
                                        int64_t requestMilliseconds) {
  const std::scoped_lock lock(mLock);
  video.downloadPermission = text(member(root, "controller"), "download_disabled") == "1" ? 1 : 3;
  const auto items = json::elements(member(root, "data"));
  if (items.empty()) return kNoStreams;
  const cJSON* const item = items.back();

  if (const bool rtmp = text(item, "rtmp") == "1"; rtmp || text(item, "drm") == "1") {
    fail_task(rtmp ? kNotHttp : kProtectedByDrm, "rtmp or drm not support");
    return kParsed;
  }
  const int code = LeadingInt32(text(item, "error_code"));
  if (code == kAskAnotherHost && xo::common::Singleton<config>::instance()->play_info_host()) {
    return kAskAnotherHost;
  }
  if (refuse(read_old_rights(root, item), code)) return kParsed;

  video.clientIp = text(item, "ip");
  if (!read_session(text(item, "ep"), video)) return kBadSession;
  read_dvd(member(item, "dvd"), "langid", video);
  choose_old_definition(item, video);
  name_video(text(item, "vidEncoded"), text(item, "title"), LeadingReal(text(item, "seconds")),
             video);
  read_description(item, video);
  if (const int result = read_old_segments(item, video)) return result;
  return adopt_segments(video, requestMilliseconds);
}

void source_mv_resource::choose_old_definition(const cJSON* item, mvpn_video_info_ext& video) {
  const std::string desired = desired_quality();
  std::string best = "flv";
  bool offered = false;
  for (const cJSON* type : json::elements(member(item, "streamtypes"))) {
    if (quality_ge(text(type), best) == AT_LEAST) best = text(type);
    offered = offered || (text(type) == desired && !desired.empty());
  }
  if (quality_ge(desired, best) == AT_LEAST) desired_quality(best);
  mBestDefinition = video.bestDefinition = best;
  choose_definition(offered ? desired : best, video);
}

int source_mv_resource::read_old_segments(const cJSON* item, mvpn_video_info_ext& video) {
  const char* const definition = video.destinationDefinition.c_str();
  const int64_t size = LeadingInteger(text(member(item, "streamsizes"), definition));
  video.totalSize = std::max<int64_t>(size, 0);
  video.decodedFileId = decrypt_fileid(get_cg_str(LeadingInt32(text(item, "seed"))),
                                       text(member(item, "streamfileids"), definition));
  if (video.totalSize == 0 || video.decodedFileId.size() < kNumberPosition + 2) return kNoSize;
  log_total_size(video);

  const std::string base = AddressOf(services::kOldFlashPath).base;
  const bool m5v = video.decodedFileId.starts_with("05");
  const std::string container = m5v || mStreamType == "mp4" ? "mp4" : "flv";
  video.files.clear();
  for (const cJSON* segment : json::elements(member(member(item, "segs"), definition))) {
    segment_record file;
    file.no = LeadingInt32(text(segment, "no"));
    file.seconds = LeadingInt32(text(segment, "seconds"));
    file.size = LeadingInteger(text(segment, "size"));
    file.fileId = segment_file_id(video.decodedFileId, file.no);
    const std::string key = text(segment, "k");
    file.url = flash_path_url(base, video, file, m5v ? "m5v" : container, key);
    if (key.empty() || !append_segment(file, video)) return kBadSegments;
    suffix(container);
  }
  return kParsed;
}

}  // namespace mxget
