/*
 * Finds the function that answers a request and calls it. readCall reduces the different ways of
 * asking, by plain path, open API action or gateway API, to one name with parameters, and routeTo
 * looks that name up in a single table. answerTo then fills in the question, has its signature
 * checked where the route asks for that, and passes it on. interfaceOf takes the same first two
 * steps but only reports the name.
 */
#include "service/routes.h"

#include <json/json.h>

#include "common/osal/ascii_text.h"
#include "common/osal/hex_text.h"
#include "service/signatures.h"
#include "service/texts.h"

namespace service {
namespace {

constexpr std::string_view kOpenApi = "/router/rest.json";
constexpr std::string_view kGateway = "/gw/";
// Under these paths the body is read as more parameters, joined to those of the query.
constexpr std::string_view kTakeForms[] = {kOpenApi, kGateway, "/playlog/", "/passport/"};

// A path that ends in "/" takes all below it, but for "/" itself.
constexpr struct Route {
  // Compared with Call::name as it is. Names of the gateway must be in lower case here, since
  // readCall lowers what it gets.
  std::string_view name;
  Interface* answer;
  // Null where no signature is asked for. A check runs after the question's parameters are filled
  // in, and a false result gives status 403.
  bool (*isSigned)(const Question&) = nullptr;
} kRoutes[] = {
    {"/ups/get.json", playInfo},
    {"/segment/", segmentAddress},
    {"/media/", media},
    {"/playlist/", playlistFile},
    {"/subtitle/", subtitleFile},
    {"/picture/", picture},
    {"/v3/gw", sisterItemInfo},
    {"/item/segments.json", sisterSegmentList},
    {"/f", sisterSegmentAddress},
    {"/check", onlineConfig},
    {"/columnbus", contentPage},
    {"/forcibly_screen", campaign},
    {"/playlog/open/get.json", listPlays, isSignedForPlayLog},
    {"/playlog/open/push.json", pushPlay, isSignedForPlayLog},
    {"/playlog/open/delete.json", deletePlay, isSignedForPlayLog},

    {"/mx/", sink},
    {"/pclog", sink},
    {"/upload", sink},
    {"/upload_records_from_client", sink},
    {"/ticket", sink},

    {"/", frontPage},
    {"/style.css", styleSheet},
    {"/passport/sign_in", signIn},
    {"/static-resources/html/blank.html", blankPage},
    {"/cross.htm", crossSignIn},
    {"/search/", searchPage},
    {"/u/nuvSubscribeListv2", subscribePage},
    {"/discover", webChannelPage},
    {"/live/ilproom", liveRoomPage},
    {"/nuv/", liveRoomPage},
    {"/v_page/", videoPage},
    {"/i/", userPage},
    {"/help/tp-mac", helpPage},
    {"/bwsvip/136/c5597b1a", feedbackPage},
    {"/feedback-web/", feedbackPage},

    {"mirvo.video.info.nuv", videoInfo, isSignedForOpenApi},
    {"mirvo.show.info.nuv", showInfo, isSignedForOpenApi},
    {"mirvo.show.video.list.nuv", showVideoList, isSignedForOpenApi},
    {"mirvo.content.video.byprogram.get.nuv", showVideos, isSignedForOpenApi},
    {"mirvo.playlists.show.nuv", playlistInfo, isSignedForOpenApi},
    {"mirvo.playlists.videos.nuv", playlistVideos, isSignedForOpenApi},
    {"mirvo.content.shows.by_category.mininuv.new", filterResults, isSignedForOpenApi},
    {"mirvo.user.authorize.stoken.accesstoken.exchange.nuv", exchangeTokens, isSignedForOpenApi},
    {"mirvo.user.authorize.verifycookie.nuv", verifyCookie, isSignedForOpenApi},
    {"mirvo.user.authorize.genauth.code", authCode, isSignedForOpenApi},
    {"mirvo.user.myinfo.nuv", myInfo, isSignedForOpenApi},
    {"mirvo.premiums.show.valid.member.nuv", membership, isSignedForOpenApi},
    {"mirvo.premiums.mytickets.nuv", tickets, isSignedForOpenApi},
    {"mirvo.videos.pay.info.get", payInfo, isSignedForPayInfo},

    {"kgate.mirvo.quilo.sdk.irank.rrv2", hotWords},
    {"kgate.mirvo.quilo.suggest.appsearch", suggestions},
    {"kgate.corvana.abird.user.feedback", gatewaySink},
    {"kgate.com.mirvo.aplatform.securyset", campaignAward},
    {"mopen.mirvo.danmu.profile", commentProfile, isSignedForComments},
    {"mopen.mirvo.danmu.list", listComments, isSignedForComments},
    {"mopen.mirvo.danmu.send", sendComment, isSignedForComments},
};

bool takesAllBelow(const Route& route) {
  // Without the test of the size, "/" would take every path, and an unknown one would get the
  // front page instead of "not found".
  return route.name.size() > 1 && route.name.ends_with('/');
}

const Route* routeTo(const std::string& name) {
  // The first match wins, so a row for a single path below a "/media/" kind of row has to stand
  // before it.
  for (const Route& route : kRoutes) {
    if (takesAllBelow(route) ? name.starts_with(route.name) : name == route.name) return &route;
  }
  return nullptr;
}

// A request reduced to what the table and the interfaces need. `system` is filled for the open API
// only.
struct Call {
  std::string name;
  Parameters query;
  Parameters system;
};

Call readCall(const HttpRequest& request) {
  const std::string path = request.path();
  const bool isForm =
      std::ranges::any_of(kTakeForms, [&](auto start) { return path.starts_with(start); });
  // Skips the path and the "?": for "/f?a=1" the path has 2 characters and the query starts at 3.
  // Without a "?" that would be one past the end, where substr throws, hence the minimum.
  std::string query = request.target.substr(std::min(path.size() + 1, request.target.size()));
  if (isForm) query += "&" + request.body;

  Call call{path, parseQuery(query, isForm), {}};
  if (path == kOpenApi) {
    call.system = parametersOf(jsonObject(call.query["opensysparams"]));
    // The open API's signature covers the system parameters and the query, each taken by itself.
    // Left in, this JSON would be signed as one more parameter and no signature would match.
    call.query.erase("opensysparams");
    // Without an action the name stays the path, which has no row in the table, so the request is
    // not found.
    if (call.system.contains("action")) call.name = call.system["action"];
  } else if (path.starts_with(kGateway)) {
    const std::string versioned = path.substr(kGateway.size());
    // "/gw/Mopen.Mirvo.Danmu.List/1.0" gives "mopen.mirvo.danmu.list". With no second "/" the
    // whole rest is the name.
    call.name = LowerCase(versioned.substr(0, versioned.find('/')));
    // From here on only the fields inside "data" count as parameters; those beside it are dropped.
    call.query = parametersOf(jsonObject(call.query["data"]));
  }
  return call;
}

}  // namespace

std::string interfaceOf(const HttpRequest& request) {
  const std::string name = readCall(request).name;
  const Route* route = routeTo(name);
  return route ? std::string(route->name) : name;
}

Answer answerTo(Question question) {
  Call call = readCall(question.request);
  const Route* route = routeTo(call.name);
  if (!route) {
    complain("nothing answers " + call.name);  // without the query, which may hold tokens
    return notFound();
  }
  // What follows the route's name: "/media/a%20b" gives "a b", and a route that matched in full
  // gives "". It is decoded only after the match, so an encoded "/" has no say in the choice of
  // route.
  question.rest = PercentDecoded(call.name.substr(route->name.size()));
  question.query = std::move(call.query);
  question.system = std::move(call.system);
  // The three fields above must be set by now, as the checks read the parameters from the
  // question.
  if (route->isSigned && !route->isSigned(question)) {
    complain("wrong signature for " + call.name);
    return {.status = 403};
  }
  return route->answer(question);
}

}  // namespace service
