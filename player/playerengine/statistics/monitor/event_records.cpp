/*
 * Translates error codes into the numbers and messages that the records carry. Setting a code on a
 * record also looks up its message, while request failures are first turned into a number by
 * parserError(). Codes that no table knows end in a general entry.
 */
#include "player/playerengine/statistics/monitor/event_records.h"

#include "player/playerengine/base/player_constant.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kOtherNetworkError = 27900;

// Both bounds are inclusive and the lower one is the more negative: {-1017, -1014} covers -1015
// and gives 20102. The search takes the first match, so a new row should not overlap another.
constexpr struct {
  int lowest;
  int highest;
  int number;
} kRequestErrors[] = {
    {-1001, -1001, 20101}, {-1017, -1014, 20102}, {-999, -999, 27909},   {-1000, -1000, 27001},
    {-1002, -1002, 27002}, {-1003, -1003, 27902}, {-1004, -1004, 27903}, {-1005, -1005, 27904},
    {-1006, -1006, 27006}, {-1007, -1007, 27007}, {-1008, -1008, 27008}, {-1009, -1009, 27901},
    {-1010, -1010, 27010}, {-1012, -1012, 27012}, {-1013, -1013, 27013}, {-1018, -1018, 27908},
    {-1019, -1019, 27301}, {-1020, -1020, 27907}, {-1021, -1021, 27302}, {-1022, -1022, 27022},
    {-1100, -1100, 27100}, {-1101, -1101, 27101}, {-1102, -1102, 27102}, {-1103, -1103, 27103},
    {-1201, -1200, 27905}, {-1206, -1203, 27905}, {-2000, -2000, 27905}, {-1202, -1202, 27906},
    {-3007, -3000, 27300}, {-997, -995, 27303},   {28109, 28109, 28109}, {28110, 28110, 28110},
    {29999, 29999, 29999},
};

}  // namespace

QString videoErrorMessage(const QString& code) {
  return MXEnginePlayerConstant::videoErrorInfo().value(code, "其它");
}

void NPNStatisticsPlayError::setErrorCode(const QString& code) {
  // An unchanged code returns early, so a message that was set by hand is kept.
  if (code == mErrorCode) return;
  mErrorCode = code;
  errorMsg = videoErrorMessage(code);
}

void NPNStatisticsPlayRequestError::setErrorCode(const QString& code) {
  if (code == mErrorCode) return;
  mErrorCode = code;
  errorMsg = MXEnginePlayerConstant::networkErrorMsgWithErrorCode(MVHD_asLongLong(code));
}

// A null error gives 400. A bad status is added to 20000, so 404 gives 20404, and a missing status
// counts as 0. Any other code goes through the table, and one outside its ranges, such as -1300,
// gives 27900.
int NPNStatisticsPlayRequestError::parserError(const http::Error* error) {
  if (!error) return 400;
  if (error->code == http::kBadStatus) return 20000 + error->userInfo.value("status").toInt();
  for (const auto& [lowest, highest, number] : kRequestErrors) {
    if (error->code >= lowest && error->code <= highest) return number;
  }
  return kOtherNetworkError;
}

bool NPNStatisticsPlayRequestError::isNeedReportBusinessErrorCode(int64_t code) {
  // Exactly these four codes count; a neighbour such as -6002 does not.
  return code == -6004 || code == -6003 || code == -6001 || code == -5001;
}
