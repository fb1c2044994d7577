/*
 * Finds the routers on the way to a host and grades the connection. Run resolves the name and
 * hands the address to a Tracer, which sends probes with differing times to live, matches replies
 * to them by sequence number and condenses them into one record for each hop. The number of hops
 * shrinks once the destination has answered, so later cycles send fewer probes. Start does this on
 * a thread of its own and leaves the outcome in a result object guarded by a lock.
 */
#include "media/rezav/utils/traceroute.h"

#include <netdb.h>

#include <algorithm>
#include <cstdarg>
#include <ctime>

#include "common/osal/osal.h"
#include "common/osal/zud_log.h"
#include "media/rezav/utils/probe_network.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* kTag = "Traceroute";
constexpr size_t kMaxHostLength = 1023;
constexpr int32_t kMaxHops = 32;
constexpr auto kCycleTime = 1000ms;
// An upper limit: a reply that arrives earlier ends the wait, and the next probe goes out sooner.
constexpr auto kProbeGap = 10ms;

constexpr float kNoLoss = 0.01f, kLittleLoss = 0.03f, kSomeLoss = 0.06f;
constexpr float kShortDelayMs = 250, kLongDelayMs = 500;

std::optional<in_addr> Resolve(const std::string& host) {
  addrinfo wanted{};
  wanted.ai_family = AF_INET;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) return std::nullopt;
  // The address is copied out before the list that holds it is freed. The first one found is
  // taken.
  const in_addr address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
  freeaddrinfo(found);
  return address;
}

// 10 sent and 7 answered give 0.3. The caller must rule out a hop with nothing sent, which would
// divide zero by zero.
float LossOf(const HopRecord& hop) { return static_cast<float>(hop.sent - hop.replies) / hop.sent; }

// When even the best hop loses over 3 % or takes over 250 ms, the trouble begins at the start;
// otherwise it arises on the way. With a clean first hop and a last one at 5 % loss and 300 ms,
// the result is TRACE_BAD_ON_THE_WAY + 10 + 1. The last hop must have been probed, which Finish
// ensures by trimming.
int32_t Grade(const std::vector<HopRecord>& hops) {
  if (hops.empty()) return TRACE_NO_ANSWER;
  const HopRecord& last = hops.back();
  float leastLoss = LossOf(last), leastDelay = last.average;
  for (const HopRecord& hop : hops) {
    if (hop.sent == 0) continue;
    leastLoss = std::min(leastLoss, LossOf(hop));
    leastDelay = std::min(leastDelay, hop.average);
  }
  const bool badFromTheStart = leastLoss > kLittleLoss || leastDelay > kShortDelayMs;
  const float loss = badFromTheStart ? leastLoss : LossOf(last);
  if (loss < kNoLoss && last.average <= kShortDelayMs) return TRACE_GOOD;

  const int32_t lossPart = loss <= kLittleLoss ? 0 : loss <= kSomeLoss ? 10 : 20;
  const int32_t delayPart = last.average <= kShortDelayMs  ? 0
                            : last.average <= kLongDelayMs ? 1
                                                           : 2;
  return (badFromTheStart ? TRACE_BAD_FROM_THE_START : TRACE_BAD_ON_THE_WAY) + lossPart + delayPart;
}

[[gnu::format(printf, 2, 3)]] void Print(const Traceroute::Printer& printer, const char* format,
                                         ...) {
  // A longer line is cut off at 1023 characters.
  char line[1024];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(line, sizeof(line), format, arguments);
  va_end(arguments);
  printer.print(line);
}

// The probes of one run and what became of them.
class Tracer {
 public:
  Tracer(in_addr destination, const Traceroute::Plan& plan, IProbeNetwork& network)
      : mDestination(destination), mPlan(plan), mNetwork(network), mProbes(plan.cycles) {}

  // False when the cycle gets no socket.
  bool RunCycle(int32_t cycle) {
    if (!mNetwork.OpenSocket(cycle)) return false;
    // A further pass replaces the probes of this cycle, so the figures cover the latest round of
    // each cycle, not the sum of the passes.
    mProbes[cycle].clear();
    const auto end = mNetwork.Now() + kCycleTime;
    for (int32_t ttl = mMaxHops; ttl >= 1; --ttl) SendProbe(cycle, ttl);
    // The loop above has already sent one probe to the farthest hop, so these bring it to the
    // planned number.
    for (int32_t i = 1; i < mPlan.probes; ++i) SendProbe(cycle, mMaxHops);
    // Rounding up keeps a rest of less than a millisecond from becoming a timeout of zero, which
    // would spin until the end.
    for (auto now = mNetwork.Now(); now < end; now = mNetwork.Now())
      Listen(std::chrono::ceil<std::chrono::milliseconds>(end - now));

    // The first hop that bears the destination's address counts, as probes with more time to live
    // reach it too. Found at index 8, it sets the limit to 9; not found, the limit stays.
    const auto arrived = std::find(mNames, mNames + mMaxHops, DottedAddress(mDestination));
    mMaxHops = std::min(mMaxHops, static_cast<int32_t>(arrived - mNames) + 1);
    return true;
  }

  void PrintTable(const Traceroute::Printer& printer, const std::string& host) const {
    printer.begin();
    Print(printer, "traceroute to %s(%s), %d hops max.\n", host.c_str(),
          DottedAddress(mDestination).c_str(), kMaxHops);
    Print(printer, "Hop %-15s  Sent  Loss  Last  Max  Min\n", "Dst");
    for (int32_t ttl = 1; ttl <= mMaxHops; ++ttl) PrintHop(printer, ttl, Summarise(ttl));
  }

  Traceroute::Route Finish() const {
    std::vector<HopRecord> hops;
    for (int32_t ttl = 1; ttl <= mMaxHops; ++ttl) hops.push_back(Summarise(ttl));
    while (!hops.empty() && hops.back().sent == 0) hops.pop_back();
    // A stray reply outweighs the grade, but the hops are still handed back. The trimming above
    // makes the last of them the farthest that answered.
    return {mbStrayReply ? TRACE_STRAY_REPLY : Grade(hops), hops};
  }

 private:
  struct Probe {
    int32_t ttl;
    uint16_t sequence;
    std::chrono::microseconds sendTime;
    std::optional<std::chrono::microseconds> replyTime{};
  };

  void SendProbe(int32_t cycle, int32_t ttl) {
    // The probe is noted before it is sent, so that a reply finds its entry. One that could not be
    // sent stays unanswered and counts as lost.
    mProbes[cycle].push_back({ttl, ++mSequence, mNetwork.Now()});
    mNetwork.Send(cycle, mDestination, ttl, mSequence);
    Listen(kProbeGap);
  }

  void Listen(std::chrono::milliseconds timeout) {
    for (const ProbeReply& reply : mNetwork.Poll(timeout)) Match(reply);
  }

  // The search is confined to the probes of the cycle whose socket got the reply. A second reply
  // to the same probe overwrites the first, and an unknown sequence other than 0 is ignored.
  void Match(const ProbeReply& reply) {
    std::vector<Probe>& probes = mProbes[reply.cycle];
    const auto probe = std::ranges::find(probes, reply.sequence, &Probe::sequence);
    if (probe != probes.end()) {
      probe->replyTime = reply.time;
      mNames[probe->ttl - 1] = reply.address;
    } else if (reply.sequence == 0) {
      ZudLogReport(LOG_ALWAYS, kTag,
                   "Trace route recv pkt with seq 0,  ip addr:%s, type:%d, code:%d, check:%d, id: "
                   "%d, seq: %d, data: %s",
                   reply.address.c_str(), reply.type, reply.code, reply.checksum, reply.identifier,
                   reply.sequence, reply.data.c_str());
      mbStrayReply = true;
    }
  }

  // An empty record for a hop that never answered.
  HopRecord Summarise(int32_t ttl) const {
    if (mNames[ttl - 1].empty()) return {};
    // Starts at the length of a whole pass, because a reply may still be read while later cycles
    // run.
    HopRecord hop{.minimum = static_cast<float>(mPlan.cycles * kCycleTime.count()),
                  .address = mNames[ttl - 1]};
    auto latest = std::chrono::microseconds::min();
    float sum = 0;
    for (const std::vector<Probe>& cycle : mProbes) {
      for (const Probe& probe : cycle) {
        hop.sent += probe.ttl == ttl;
        if (probe.ttl != ttl || !probe.replyTime) continue;
        const float delay = (*probe.replyTime - probe.sendTime) / 1.0ms;
        ++hop.replies;
        sum += delay;
        hop.maximum = std::max(hop.maximum, delay);
        hop.minimum = std::min(hop.minimum, delay);
        // Takes the delay of the reply that arrived last, which need not belong to the probe sent
        // last.
        if (*probe.replyTime > latest) hop.last = delay;
        latest = std::max(latest, *probe.replyTime);
      }
    }
    // The name may come from an earlier pass while the present probes have no reply, hence the
    // guard against zero.
    hop.average = sum / std::max(hop.replies, 1);
    return hop;
  }

  static void PrintHop(const Traceroute::Printer& printer, int32_t ttl, const HopRecord& hop) {
    // Must come first, since LossOf divides by the number sent.
    if (hop.sent == 0) return Print(printer, "%02d: *\n", ttl);
    Print(printer, "%02d: %-15s %d %.1f%% %.02fms %.02fms %.02fms %.02fms\n", ttl,
          hop.address.c_str(), hop.sent, 100 * LossOf(hop), hop.last, hop.maximum, hop.minimum,
          hop.average);
  }

  const in_addr mDestination;
  const Traceroute::Plan mPlan;
  IProbeNetwork& mNetwork;
  std::vector<std::vector<Probe>> mProbes;  // by cycle
  std::string mNames[kMaxHops];             // who answered for each hop
  int32_t mMaxHops = kMaxHops;              // shrinks to the destination's once that has answered
  // Incremented before use, so the first probe carries 2.
  uint16_t mSequence = 1;
  bool mbStrayReply = false;
};

}  // namespace

TracerouteResult::Values TracerouteResult::Get() const {
  const std::scoped_lock lock(mLock);
  return mValues;
}

void TracerouteResult::Store(int32_t code, const std::optional<HopRecord>& hop) {
  const std::scoped_lock lock(mLock);
  // A trace without hops keeps the hop of the one before; code and time are replaced in any case.
  mValues = {code, hop.value_or(mValues.hop), static_cast<int32_t>(time(nullptr))};
}

int32_t Traceroute::Start(const std::string& host, std::shared_ptr<TracerouteResult> result) {
  // The thread gets its own copy of the name and a share in the result, so the caller need not
  // outlive it.
  return CLightThread::Create(kTag, [name = host.substr(0, kMaxHostLength), result] {
    const Printer log{[] {}, [](const char* line) { ZudLogReport(LOG_ALWAYS, kTag, "%s", line); }};
    // The temporary network lives until this statement ends, so the reference Run takes stays
    // valid throughout.
    const Route route = Run(name, Plan(), &log, *CreateIcmpNetwork());
    result->Store(route.code, route.hops.empty() ? std::nullopt : std::optional(route.hops.back()));
  });
}

Traceroute::Route Traceroute::Run(const std::string& host, const Plan& plan, const Printer* printer,
                                  IProbeNetwork& network) {
  const std::optional<in_addr> destination = Resolve(host);
  if (!destination) return {TRACE_RESOLVE_FAILED};
  Tracer tracer(*destination, plan, network);
  // The tracer outlives the passes: names and the hop limit carry over from one to the next. A
  // cycle without a socket ends the run and discards what was gathered.
  for (int32_t pass = 0; pass < plan.passes; ++pass) {
    for (int32_t cycle = 0; cycle < plan.cycles; ++cycle)
      if (!tracer.RunCycle(cycle)) return {TRACE_SOCKET_FAILED};
    if (printer) tracer.PrintTable(*printer, host);
  }
  return tracer.Finish();
}
