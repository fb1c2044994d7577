#include "player/playerengine/items/core_player_item.h"

#include <QUrl>
#include <QUrlQuery>

#include <algorithm>

#include "player/playercore/contracts/player_codes.h"
#include "player/playerengine/playinfo/play_model.h"

namespace {

// A start so close to the end of the trial would show next to nothing.
constexpr double kShortestTrialRest = 10;

// By the core's number.
constexpr const char* kQualityNames[] = {"3gphd",
                                         "flv",
                                         "mp4",
                                         "hd2",
                                         "hd3",
                                         "mp5hd4",
                                         "db",
                                         "sdr",
                                         "hls4hd2_sdr",
                                         "hls4hd3_sdr",
                                         "hls4hd4_sdr",
                                         "hls4hd2_sdr_hfr",
                                         "hls4hd3_sdr_hfr",
                                         "hls5hd2_sdr",
                                         "hls5hd3_sdr",
                                         "hls5hd4_sdr",
                                         "hls5hd2_sdr_hfr",
                                         "hls5hd3_sdr_hfr",
                                         "hls4hd2_pwsdr",
                                         "hls4hd3_pwsdr",
                                         "hls4hd2_pwsdr_hfr",
                                         "hls4hd3_pwsdr_hfr",
                                         "hls5hd2_pwsdr",
                                         "hls5hd3_pwsdr",
                                         "hls5hd2_pwsdr_hfr",
                                         "hls5hd3_pwsdr_hfr",
                                         "auto"};

}  // namespace

MXCorePlayerItemImp::MXCorePlayerItemImp(const MXEMirvoPlayModel& model, double from) {
  for (const QString& name : model.offeredQualities()) {
    const MXEUpsNodeStreamModel* stream = model.streamOf(name);
    mURLs[coreQuality(name)] = stream->urlItems();
    if (stream->stream_type.startsWith("mp5")) mH265Qualities << coreQuality(name);
  }
  quality = coreQuality(model.quality());
  videoURLs = mURLs.value(quality);
  if (const QString url = model.subtitleUrl(); !url.isNull()) subtitleUrls = {url};

  isLive = model.isLive();
  isLocalPlay = model.isLocalPlay;
  const bool isPastTheTrial = model.trialTime > 0 && from > model.trialTime - kShortestTrialRest;
  startTime = isLive || isPastTheTrial ? 0 : from;
  head = model.head;
  tail = model.tail;
  videoInfo = {{"videoId", model.vid}, {"name", model.title()}};
  extraParams = {{"upsNetCost", qint64{model.requestMilliseconds}}};
}

QString MXCorePlayerItemImp::engineQuality(uint64_t number) {
  return kQualityNames[number < std::size(kQualityNames) ? number : kQualityFlv];
}

uint64_t MXCorePlayerItemImp::coreQuality(const QString& name) {
  const auto found = std::find(std::begin(kQualityNames), std::end(kQualityNames), name);
  return found == std::end(kQualityNames) ? kQualityFlv : found - kQualityNames;
}

MXCoreURLItems MXCorePlayerItemImp::videoURLsWithQuality(uint64_t number) const {
  return mURLs.value(number);
}

// No slice of ours is one of the credits, so there is none to leave out.
MXCoreURLItems MXCorePlayerItemImp::topVideoURLsWithQuality(uint64_t number) const {
  return mURLs.value(kQualityHd3, mURLs.value(kQualityHd2, mURLs.value(number)));
}

bool MXEngineVideoURLProcess::p_isM3u8UrlHasParamsm(const QString& url) {
  return QUrlQuery(QUrl(url)).allQueryItemValues("sm").contains("1");
}
