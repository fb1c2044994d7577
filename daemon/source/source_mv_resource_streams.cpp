// Which of a video's streams is downloaded.

#include <algorithm>
#include <array>

#include "daemon/source/json_members.h"
#include "daemon/source/source_mv_resource.h"

namespace mxget {
namespace {

constexpr std::array<std::string_view, 4> kDefinitions = {"flv", "mp4", "hd2", "hd3"};  // ascending
constexpr std::string_view kLastResort = "3gp";

constexpr struct {
  std::string_view streamType;
  std::string_view definition;
} kStreamTypes[] = {{"flvhd", "flv"},  {"mp4hd", "mp4"},      {"mp5hd", "mp4"},
                    {"mp4hd2", "hd2"}, {"mp5hd2", "hd2"},     {"mp4hd3", "hd3"},
                    {"mp5hd3", "hd3"}, {"3gphd", kLastResort}};

// The streams of this language whose type is known, in the order of the answer.
source_mv_resource::stream_list known_streams(const cJSON* streams, const std::string& language) {
  source_mv_resource::stream_list known;
  int index = -1;
  for (const cJSON* stream : json::elements(streams)) {
    ++index;
    if (!language.empty() && json::text(stream, "audio_lang") != language) continue;
    const std::string type = json::text(stream, "stream_type");
    for (const auto& row : kStreamTypes) {
      if (row.streamType == type) known.push_back({std::string(row.definition), index});
    }
  }
  return known;
}

// The wanted one, unless no stream has it: then that of the first, which the player takes too.
std::string offered_language(const cJSON* streams, const std::string& wanted) {
  const auto all = known_streams(streams, "");
  if (all.empty() || !known_streams(streams, wanted).empty()) return wanted;
  return json::text(cJSON_GetArrayItem(streams, all.front().index), "audio_lang");
}

int rank(const segments_streamtype_index& stream) {
  return stream_type_to_mv_definition(stream.definition);
}

}  // namespace

source::Comparison source_mv_resource::quality_ge(const std::string& a,
                                                  const std::string& b) const {
  if (a.empty() || b.empty()) return INCOMPARABLE;
  const auto placeOfA = std::ranges::find(kDefinitions, a);
  const bool above =
      placeOfA != kDefinitions.end() && placeOfA > std::ranges::find(kDefinitions, b);
  return a == b || above ? AT_LEAST : LOWER;
}

void source_mv_resource::choose_definition(const std::string& definition,
                                           mvpn_video_info_ext& video) {
  const std::scoped_lock lock(mLock);
  mStreamType = video.destinationDefinition = definition;
}

auto source_mv_resource::choose_streams(const cJSON* streams, mvpn_video_info_ext& video)
    -> stream_list {
  mLanguageCode = offered_language(streams, mLanguageCode);
  stream_list listed;
  std::string wanted = get_exsit_streams_from_json(streams, video, listed, mLanguageCode);
  if (wanted.empty()) wanted = video.bestDefinition;

  std::string definition;
  int destination = -1;
  get_dest_streams_by_quality(streams, video, definition, destination, listed, mLanguageCode,
                              wanted);
  desired_quality(wanted);
  mBestDefinition = video.bestDefinition;
  if (destination < 0) choose_definition(video.bestDefinition, video);
  process_stream_type(listed, destination);
  return listed;
}

std::string source_mv_resource::get_exsit_streams_from_json(const cJSON* streams,
                                                            mvpn_video_info_ext& video,
                                                            stream_list& listed,
                                                            const std::string& language) {
  const std::string desired = desired_quality();
  bool offered = false;
  for (const segments_streamtype_index& stream : known_streams(streams, language)) {
    if (quality_ge(stream.definition, video.bestDefinition) == AT_LEAST) {
      video.bestDefinition = stream.definition;
    }
    offered = offered || stream.definition == desired;
    listed.push_back(stream);
  }
  return offered ? desired : "";
}

void source_mv_resource::get_dest_streams_by_quality(
    const cJSON* streams, mvpn_video_info_ext& video, std::string& definition, int& index,
    const stream_list&, const std::string& language, const std::string& wanted) {
  for (const segments_streamtype_index& stream : known_streams(streams, language)) {
    if (stream.definition != wanted || stream.definition == kLastResort) continue;
    definition = wanted;
    index = stream.index;
    choose_definition(wanted, video);
  }
}

// Only one stream stays: two of one definition, joined, would play the film twice.
bool source_mv_resource::process_stream_type(stream_list& listed, int destination) const {
  const int highest = stream_type_to_mv_definition(desired_quality());
  listed.remove_if([&](const segments_streamtype_index& stream) {
    return destination >= 0 ? stream.index != destination : rank(stream) > highest;
  });
  if (listed.empty()) return false;
  listed = {*std::ranges::max_element(listed, {}, rank)};
  return true;
}

}  // namespace mxget
