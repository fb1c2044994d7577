/*
 * Runs traces against a scripted route whose clock moves by itself, so that twenty cycles of a
 * second each finish at once. Send queues the answer a hop would give, Poll moves the clock on and
 * hands over what is queued, and the tests compare the code or the printed table that results. Two
 * tests do without the scripted route: one starts a real thread with a shared result, the other
 * looks at the raw bytes of a probe.
 */
#include "media/rezav/utils/traceroute.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <utility>

#include "media/rezav/utils/probe_network.h"
#include "tests/support/wait_until.h"

namespace {

using namespace std::chrono_literals;

struct Hop {
  std::chrono::milliseconds delay;
  // 0 loses nothing and 1 loses each probe, since any count divides by 1. With 5, the probes 5,
  // 10, 15 and 20 to this hop stay unanswered.
  int losesEvery = 0;  // probes
};

// The last hop is the destination, 10.0.0.99. Time passes only in Poll.
struct FakeNetwork : IProbeNetwork {
  explicit FakeNetwork(std::vector<Hop> route) : hops(route), seen(route.size()) {}

  std::chrono::microseconds Now() override { return now; }
  bool OpenSocket(int32_t cycle) override { return cycle != forbiddenCycle; }
  bool Send(int32_t cycle, in_addr, int32_t ttl, uint16_t sequence) override {
    lastTtl = ttl;
    // A ttl beyond the route ends at the destination: with three hops, ttl 7 gives index 2. The
    // ttl has to be at least 1, as 0 would wrap around below the first index.
    const size_t hop = std::min<size_t>(ttl, hops.size()) - 1;
    // A lost probe still returns true, because sending it worked and just the answer is missing.
    if (hops[hop].losesEvery != 0 && ++seen[hop] % hops[hop].losesEvery == 0) return true;
    const std::string address = "10.0.0." + std::to_string(hop + 1 == hops.size() ? 99 : hop + 1);
    // The arrival time is fixed here, so the delay comes out right whenever Poll hands the reply
    // over.
    replies.push_back(
        {.cycle = cycle, .time = now + hops[hop].delay, .address = address, .sequence = sequence});
    return true;
  }
  std::vector<ProbeReply> Poll(std::chrono::milliseconds timeout) override {
    now += timeout;
    return std::exchange(replies, {});
  }

  std::vector<Hop> hops;
  std::vector<int> seen;
  std::vector<ProbeReply> replies;
  std::chrono::microseconds now = 0us;
  int32_t forbiddenCycle = -1;
  int32_t lastTtl = 0;
};

int32_t CodeOf(FakeNetwork& network) {
  return Traceroute::Run("10.0.0.99", {}, nullptr, network).code;
}

TEST(Traceroute, GradesTheRoute) {
  // 52012 is 52000 for trouble behind a good hop, 10 for one probe in twenty lost and 2 for 600
  // ms. The last two cases differ in the destination: if it is silent too there is no answer at
  // all, but a silent hop before one that answers does not spoil the grade.
  const struct {
    std::vector<Hop> hops;
    int32_t code;
  } cases[] = {
      {{{5ms}, {120ms}}, 50000},     {{{260ms}, {300ms}}, 51001},    {{{5ms}, {300ms}}, 52001},
      {{{5ms}, {600ms, 20}}, 52012}, {{{5ms, 5}, {9ms, 10}}, 51020}, {{{5ms, 1}, {9ms, 1}}, 50010},
      {{{5ms, 1}, {9ms}}, 50000},
  };
  for (const auto& c : cases) {
    FakeNetwork network(c.hops);
    EXPECT_EQ(CodeOf(network), c.code);
  }
}

TEST(Traceroute, TellsOfSocketsThatFailAndRepliesToNothing) {
  FakeNetwork forbidden({{5ms}}), stray({{5ms}});
  forbidden.forbiddenCycle = 3;
  // Queued before the run begins, so the first Poll delivers an answer that no probe asked for.
  stray.replies.push_back({.address = "10.0.0.7"});
  EXPECT_EQ(CodeOf(forbidden), TRACE_SOCKET_FAILED);
  EXPECT_EQ(CodeOf(stray), TRACE_STRAY_REPLY);
}

TEST(Traceroute, ListsTheHopsUpToTheDestination) {
  FakeNetwork network({{5ms}, {7ms, 1}, {20ms}});
  std::vector<std::string> lines;
  const Traceroute::Printer printer{[] {}, [&](const char* line) { lines.push_back(line); }};
  Traceroute::Run("10.0.0.99", {}, &printer, network);
  // The last hop's 476 probes are 1 + 19 x 25: one in the first cycle and the full number in the
  // other nineteen. The silent second hop keeps its line, as a star.
  EXPECT_THAT(lines, testing::ElementsAre(
                         "traceroute to 10.0.0.99(10.0.0.99), 32 hops max.\n",
                         "Hop Dst              Sent  Loss  Last  Max  Min\n",
                         "01: 10.0.0.1        20 0.0% 5.00ms 5.00ms 5.00ms 5.00ms\n", "02: *\n",
                         "03: 10.0.0.99       476 0.0% 20.00ms 20.00ms 20.00ms 20.00ms\n"));
  EXPECT_EQ(network.lastTtl, 3);
  EXPECT_EQ(network.now, 20s);
}

TEST(Traceroute, StoresItsResultFromItsOwnThread) {
  const auto result = std::make_shared<TracerouteResult>();
  ASSERT_EQ(Traceroute::Start("", result), 0);
  // The run holds a share of the result, so a count of 1 means that its thread has let go and the
  // values are final.
  ASSERT_TRUE(support::waitUntil([&] { return result.use_count() == 1; }));
  EXPECT_EQ(result->Get().code, TRACE_RESOLVE_FAILED);
  EXPECT_GT(result->Get().time, 0);
}

TEST(Traceroute, ProbesCarrySocketSequenceAndChecksum) {
  const auto packet = MakeProbePacket(7, 2);
  // The checksum is the inverted sum of the 16-bit words: 0x0800 + 0x07FD + 0x0002 = 0x0FFF, which
  // inverts to 0xF000.
  EXPECT_THAT(std::vector(&packet[0], &packet[8]),
              testing::ElementsAre(8, 0, 0xF0, 0, 7, 0xFD, 0, 2));
}

}  // namespace
