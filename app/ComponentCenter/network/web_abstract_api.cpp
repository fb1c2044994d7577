/*
 * Gets a detail and a list of videos with two requests in a row. The second is sent from the
 * answer to the first, and withDetail() carries the detail along until the videos arrive. Both
 * requests get the same failure function, so the caller hears of an error in either step in one
 * place.
 */
#include "app/ComponentCenter/network/web_abstract_api.h"

#include "app/ComponentCenter/network/open_api.h"
#include "sdk/values/safe_value.h"

namespace {

// Copies both arguments, because the returned function runs after the caller's own have gone. An
// empty success function is allowed.
DictionarySuccess withDetail(const WebAbstractAPI::Success& success, const QVariantMap& detail) {
  return [=](const QVariantMap& videos) {
    if (success) success(videos, detail);
  };
}

}  // namespace

WebAbstractAPI* WebAbstractAPI::sharedClient() {
  static auto* shared = new WebAbstractAPI;
  return shared;
}

void WebAbstractAPI::videosInfoByShowid(const QString& showId, Success success,
                                        ServiceFailure failure) const {
  const auto askForVideos = [=](const QVariantMap& answer) {
    // The first result serves as the show's detail. first() needs a list with an element, so the
    // check for an empty one must stay before it.
    const QVariantList results = MVHD_arrayValueForKey(answer, "results").toList();
    if (results.isEmpty()) return;
    MirvoOpenApi_V3::sharedClient()->openapiShowsVideos(
        showId, "", MirvoOpenApi_V3::kFeatureVideoType, "1", "40",
        withDetail(success, results.first().toMap()), failure);
  };
  MirvoOpenApi_V3::sharedClient()->openapiShowDetailInfo(showId, askForVideos, failure);
}

void WebAbstractAPI::videosInfoByFid(const QString& playlistId, const QString& page,
                                     const QString& pageCount, Success success,
                                     ServiceFailure failure) const {
  const auto askForVideos = [=](const QVariantMap& detail) {
    MirvoOpenApi_V3::sharedClient()->openapiPlaylistsVidos(playlistId, page, pageCount,
                                                           withDetail(success, detail), failure);
  };
  MirvoOpenApi_V3::sharedClient()->openapiPlaylistsShow(playlistId, askForVideos, failure);
}
