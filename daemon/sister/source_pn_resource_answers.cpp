// The sister service's description of an item, and its list of segments.

#include <algorithm>
#include <cstdlib>

#include "common/xo/util/text.h"
#include "daemon/sister/source_pn_resource.h"
#include "daemon/source/json_members.h"
#include "daemon/source/source_log.h"

namespace mxget {
namespace {

using xo::utils::from_string;

struct quality_choice {
  int quality = 0;  // 0: none
  const cJSON* segments = nullptr;
};

// Of two that are equally near, the later.
quality_choice nearest_quality(const cJSON* list, int wanted) {
  quality_choice choice;
  int64_t nearest = 100;
  for (const cJSON* offer = list->child; offer; offer = offer->next) {
    if (!offer->string) continue;
    const int quality = from_string<int>(offer->string);
    const int64_t distance = std::abs(int64_t{quality} - wanted);
    if (distance > nearest) continue;
    nearest = distance;
    choice = {quality, offer};
  }
  return choice;
}

// In the order of the answer, without the elements that lack something.
std::vector<mvpn_video_info_ext::file> listed_segments(const quality_choice& choice) {
  const std::string prefix = flvsvc_f_uri_prefix();
  std::vector<mvpn_video_info_ext::file> files;
  for (const cJSON* element : json::elements(choice.segments)) {
    const std::string key = json::text(element, "k");
    mvpn_video_info_ext::file file;
    file.no =
        static_cast<int>(std::clamp<int64_t>(json::integer(element, "no", -1), -1, INT32_MAX));
    file.size = json::integer(element, "size");
    const int64_t milliseconds = json::integer(element, "seconds");  // in spite of its name
    // A film's last segment may be very short, and still belongs to it.
    file.seconds = milliseconds > 0 ? std::max<int64_t>(milliseconds / 1000, 1) : 0;
    file.fileId = json::text(element, "xid");
    file.url =
        prefix + "id=" + query_value(key) + "&sid=91001&hd=" + std::to_string(choice.quality);
    if (file.no >= 0 && file.seconds > 0 && file.size > 0 && !key.empty()) files.push_back(file);
  }
  return files;
}

void fill_record(std::vector<mvpn_video_info_ext::file> files, mvpn_video_info_ext& video) {
  video.files.clear();
  double seconds = 0;
  int64_t bytes = 0;
  for (mvpn_video_info_ext::file& file : files) {
    file.start = seconds;
    file.offset = bytes;
    seconds += static_cast<double>(file.seconds);
    bytes += file.size;
    video.file_info_at(file.no) = file;
  }
  video.totalSize = bytes;
  video.duration = static_cast<float>(seconds);
}

}  // namespace

int source_pn_resource::parse_pellano_video_info(const answer_ptr& answer,
                                                 mvpn_video_info_ext& video) {
  if (!answer) return -1;
  const auto root = json::parse(answer);
  const auto items =
      json::elements(json::member(json::member(root.get(), "multiResult"), "results"));
  if (items.empty()) return 0;

  const std::scoped_lock lock(mLock);
  video.title = json::text(items.front(), "title");
  video.duration = from_string<float>(json::text(items.front(), "totalTime")) / 1000;
  video.vid = mEvid;
  return 0;
}

int source_pn_resource::parse_pellano_video_segs_info(const answer_ptr& answer,
                                                      mvpn_video_info_ext& video) {
  const auto root = json::parse(answer);
  if (!root) return -1;
  logger().log(LM_RAW, "ID_PN_SEGS_INFO: %s\n", BlankSecrets(answer->view()).c_str());
  const quality_choice choice = nearest_quality(root.get(), from_string<int>(desired_quality()));
  if (choice.quality == 0) return -1;
  logger().log(LM_RAW, "ID_QUALITY: %d\n", choice.quality);

  const std::vector<segment_record> files = listed_segments(choice);
  std::vector<segment_record> sorted = files;
  std::sort(sorted.begin(), sorted.end());

  const std::scoped_lock lock(mLock);
  const bool whole = is_whole_list(sorted);
  if (whole) fill_record(files, video);
  if (!whole || !adopt_segments(video)) {
    fail_task(kUnusableAnswer, "get_pellano_video_segs_info failed");
    return -1;
  }
  logger().log(LM_RAW, "ID_DURATION: %.1f seconds.\n", video.duration);
  publish_segments(video);
  return 0;
}

bool source_pn_resource::adopt_segments(const mvpn_video_info_ext& video) {
  clear_cache(kAllSegments);
  return std::ranges::all_of(video.files, [this](const segment_record& file) {
    set_cache_range(file.no, 0, file.size - 1);
    // Without an xid the file is named later, from the segment's real address.
    return file.fileId.empty() || prepare_tmp_file(file.no, file.fileId) == 0;
  });
}

int source_pn_resource::prepare_tmp_file(int segment, const std::string& name) {
  return attach_segment_file(segment, name);
}

}  // namespace mxget
