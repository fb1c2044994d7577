/*
 * Starts a traceroute towards a player's host when its buffer runs short, and carries the outcome
 * through messages into a report. StartIfDue hands the shared result object to the trace, and
 * Answer writes whatever that object holds at the time. RouteReport::Read takes the items out
 * again by the same names, so the two must change together. Write uses other names for the code
 * and replaces the end time by an age.
 */
#include "media/modules/sourcer/route_trace.h"

#include <arpa/inet.h>

#include <cstdlib>

#include "common/osal/service_settings.h"
#include "common/osal/zud_log.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/modules/sourcer/source_values.h"
#include "media/rezav/utils/component_utils.h"

namespace {
constexpr int64_t kIntervalMs = 60000;
constexpr int64_t kAmpleBufferMs = 25000;

// Prefers the host that the cache knows for this player and falls back to the configured one,
// which may be empty.
std::string HostOf(int32_t playerId, const char* tag) {
  char* name = nullptr;
  mvcache_get_info_by_player_id(playerId, MV_PLAYER_HOST_NAME, &name);
  // The cache's string belongs to the caller and is released with free on every return; the
  // returned std::string is a copy made before that.
  const std::unique_ptr<char, decltype(&std::free)> owned(name, std::free);
  if (!name || !*name) return ValueOf(service_keys::kTraceRouteHost);
  ZudLogPrint(LOG_INFO, tag, "host name: %s", name);
  return name;
}
}  // namespace

void RouteTrace::StartIfDue(int32_t playerId, int64_t bufferedMs, const char* tag) {
  const int64_t now = SteadyMs();
  // With a last start at 100,000 ms a call at 159,999 is refused and one at 160,000 goes on. The
  // host is looked up after this test, which spares the lookup for most calls while the buffer is
  // ample.
  if (bufferedMs >= kAmpleBufferMs || (mLastStart && now - *mLastStart < kIntervalMs)) return;
  const std::string host = HostOf(playerId, tag);
  // Without any host it is not asked for again with every packet.
  if (host.empty() || Traceroute::Start(host, mResult) == 0) mLastStart = now;
}

void RouteTrace::Answer(AMessage* query) const {
  // Taken once, so that all items below come from the same reading.
  const TracerouteResult::Values values = mResult->Get();
  in_addr address{};
  // Text that is no IPv4 address leaves the zeroed address, and the answer is 0. A valid one is
  // passed on in network byte order.
  inet_pton(AF_INET, values.hop.address.c_str(), &address);
  query->setInt32("trace route info", values.code);
  query->setInt32("trace route ip", static_cast<int32_t>(address.s_addr));
  query->setInt32("trace route sent", values.hop.sent);
  query->setInt32("trace route ack", values.hop.replies);
  query->setFloat("trace route maxrtt", values.hop.maximum);
  query->setFloat("trace route minrtt", values.hop.minimum);
  query->setFloat("trace route avgrtt", values.hop.average);
  query->setInt32("trace route timestamp", values.time);
}

RouteReport RouteReport::Read(const AMessage& answer) {
  RouteReport report;
  answer.findInt32("trace route info", &report.code);
  answer.findInt32("trace route ip", &report.ip);
  answer.findInt32("trace route sent", &report.sent);
  answer.findInt32("trace route ack", &report.acknowledged);
  answer.findFloat("trace route maxrtt", &report.maxRtt);
  answer.findFloat("trace route minrtt", &report.minRtt);
  answer.findFloat("trace route avgrtt", &report.averageRtt);
  const int64_t ended = Int32Or(answer, "trace route timestamp");
  const int64_t now = GetTimeMs() / 1000;
  // The end time is in seconds of the wall clock. If it is missing, zero or in the future, as
  // after the clock was set back, the age stays -1.
  if (ended > 0 && ended <= now) report.ageSeconds = Saturated(now - ended);
  return report;
}

void RouteReport::Write(AMessage* report) const {
  report->setInt32("trace route code", code);
  report->setInt32("trace route ip", ip);
  report->setInt32("trace route sent", sent);
  report->setInt32("trace route ack", acknowledged);
  report->setFloat("trace route maxrtt", maxRtt);
  report->setFloat("trace route minrtt", minRtt);
  report->setFloat("trace route avgrtt", averageRtt);
  report->setInt32("trace route delta secs", ageSeconds);
}
