/*
 * Translates the engine's states and end codes into the numbers that the view records and the
 * error page work with. Both functions depend on their arguments alone. For the error page, the
 * play code is settled first, and the page is then looked up from the settled code.
 */
#include "app/PlayCenter/manager/play_codes.h"

#include "app/PlayCenter/error_page/error_page.h"
#include "player/playerengine/base/engine_codes.h"

namespace {

using namespace page_codes;

constexpr std::pair<int, int> kPageCodes[] = {
    {0, kFinished},
    {kEndCompleted, kFinished},
    {kEndStopped, kFinished},
    {10000, kFinished},
    {kEndRequestFailed, kNetwork},
    {1005, kNetwork},
    {1008, kNetwork},
    {-2004, kSubscribersOnly},
    {-308, kChannelMembersOnly},
    {-3008, kChannelMembersOnly},
    {kEndTrialLimit, kPayment},
    {kEndMustBeBought, kPayment},
    {-3007, kPayment},
    {-3006, kAccount},
    {-3009, kAccount},
    {-4002, kNoRights},
};

constexpr int kEndedInAdvertisement = -995;
constexpr int kFailedWhileLoading = -996;
constexpr int kStoppedWhileLoading = -997;
constexpr int kEndedWhileRequesting = -998;

// A code without a row, such as 1006, gets the general page.
int pageCodeOf(int64_t playerCode) {
  for (const auto& [code, page] : kPageCodes) {
    if (code == playerCode) return page;
  }
  return kGeneral;
}

}  // namespace

// The order counts: once the feature plays, the state before no longer matters. Otherwise the
// state that is left decides, and the error code only tells a stop from a failure while loading.
// Any other state gives 0.
int playCodeFromOldState(const QString& from, const QString& to, int64_t errorCode) {
  if (to == kStateVideoPlaying) return kFeatureStarted;
  if (from == kStateAdvPlaying) return kEndedInAdvertisement;
  if (from == kStateRequesting) return kEndedWhileRequesting;
  if (from != kStateVideoInfoReady && from != kStateAssetReady) return 0;
  return errorCode == kEndStopped ? kStoppedWhileLoading : kFailedWhileLoading;
}

OPError endPlayCode(int64_t playerCode, int64_t level2ErrorCode, const QString& message,
                    bool hasTrial) {
  OPError error;
  // This must come before the lookup of the page: a completed trial becomes kEndTrialLimit and so
  // leads to kPayment, where kEndCompleted would lead to kFinished.
  error.playerCode = playerCode == kEndCompleted && hasTrial ? kEndTrialLimit : playerCode;
  error.code = pageCodeOf(error.playerCode);
  error.level2ErrorCode = level2ErrorCode;
  error.message = message;
  return error;
}
