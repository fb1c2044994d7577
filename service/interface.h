#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "common/http_server/http_request.h"
#include "service/films/film_library.h"
#include "service/viewer_store.h"

namespace Json {
class Value;
}

namespace service {

using Parameters = std::map<std::string, std::string>;

// What a client asks of an interface.
struct Question {
  FilmLibrary& films;
  ViewerStore& viewers;
  const HttpRequest& request;  // method, headers and body
  std::string baseAddress;     // the service's own, for the addresses in answers
  bool offersCampaign = false;
  std::string rest = {};   // of the path, behind the interface's; decoded
  Parameters query = {};   // decoded; of a gateway's API, the members of "data"
  Parameters system = {};  // the open API's "opensysparams"

  // Each is empty, or the fallback, when the request lacks it.
  std::string parameter(const std::string& name) const;
  int64_t number(const std::string& name, int64_t fallback) const;
  std::string header(const std::string& lowerCaseName) const;
  std::string cookie(const std::string& name) const;

  // The same one throughout the answer, so that entries stay valid.
  const Catalogue& catalogue() const;
  mutable std::shared_ptr<const Catalogue> heldCatalogue = {};

  // The user's films have had other ids. This has those of today, unless the film is away.
  Play present(Play play) const;
  // One for a video or show. The film may be away, as with its drive. One without a name is listed
  // only while all of the user's are away.
  std::vector<Play> plays(const std::string& viewer) const;
};

struct Answer {
  int status = 200;
  std::vector<std::string> headers = {};
  std::string body = {};
  // In place of the body. They are sent as one, whose ranges may be asked for.
  std::vector<std::filesystem::path> files = {};
};

Answer jsonAnswer(const Json::Value& value, const std::string& type = "application/json");
Answer gatewayAnswer(const Json::Value& data);
inline Answer notFound() { return {.status = 404}; }
inline Answer fileAnswer(const std::optional<std::filesystem::path>& file) {
  return file ? Answer{.files = {*file}} : notFound();
}

std::string percentEncoded(std::string_view text);
// In a form a "+" is a blank. Elsewhere it stays one: clients send names as they are.
Parameters parseQuery(std::string_view query, bool isForm);
// The members that are texts, numbers or flags.
Parameters parametersOf(const Json::Value& object);

// The items of one page, counted from 1; none past the end.
template <typename Item>
std::span<const Item> pageOf(const std::vector<Item>& items, int64_t page, int64_t count) {
  const auto total = std::ssize(items);
  count = std::min(count, total);
  if (page < 1 || page > total || count < 1 || (page - 1) * count >= total) return {};
  const std::span<const Item> rest = std::span(items).subspan((page - 1) * count);
  return rest.first(std::min(count, std::ssize(rest)));
}

// The interfaces, in the files of interfaces/ and with their paths and actions in routes.cpp. They
// run on the server's threads, several at a time, and may block.
using Interface = Answer(const Question&);
Interface playInfo, segmentAddress, media, playlistFile, subtitleFile, picture;
Interface sisterItemInfo, sisterSegmentList, sisterSegmentAddress;
Interface onlineConfig, contentPage, filterResults, hotWords, suggestions;
Interface videoInfo, showInfo, showVideoList, showVideos, playlistInfo, playlistVideos;
Interface exchangeTokens, verifyCookie, myInfo, membership, tickets, authCode, payInfo;
Interface listPlays, pushPlay, deletePlay;
Interface commentProfile, listComments, sendComment;
Interface campaign, campaignAward;
Interface frontPage, signIn, blankPage, crossSignIn;
Interface searchPage, subscribePage, webChannelPage, liveRoomPage, videoPage, userPage, helpPage,
    feedbackPage, styleSheet;
Interface sink, gatewaySink;

// How the play information refuses a film that is not there, or no longer.
inline constexpr int kNoSuchVideo = -1001;
inline constexpr const char* kNoSuchVideoNote = "该视频不存在或已被删除";

// The viewer that a device's guests are.
std::string guestOn(const std::string& device);

// Where `media` serves the segment of a segmentKey(); empty when there is no such segment.
std::string mediaAddress(const Question& question, const std::string& key);
inline constexpr std::string_view kWholeFilm = "/film";
// "NAME/NUMBER", not encoded.
std::string segmentKey(const Film& film, size_t number);
// Of a title or a video.
std::string pictureAddress(const Question& question, const std::string& id, const Shape& shape);
std::string markAddress(const Question& question);

}  // namespace service
