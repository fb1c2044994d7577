// An instance alone, with the conversion that its listeners' lists come from.

#include <gmock/gmock.h>

#include <mutex>

#include "common/osal/number_text.h"
#include "media/player_types/parcel.h"
#include "media/player_types/player_notify.h"
#include "player/corvaplayer/facade/events/parcel_layouts.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "tests/fake_modules/fake_film.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

using namespace std::chrono_literals;

namespace {
using Value = std::variant<int32_t, int64_t, float, const char*>;

SMsg Message(int32_t code, const std::vector<std::pair<const char*, Value>>& items) {
  SMsg message(code);
  for (const auto& [name, value] : items) {
    if (auto* number = std::get_if<int32_t>(&value)) message.param.setInt32(name, *number);
    if (auto* number = std::get_if<int64_t>(&value)) message.param.setInt64(name, *number);
    if (auto* number = std::get_if<float>(&value)) message.param.setFloat(name, *number);
    if (auto* text = std::get_if<const char*>(&value)) message.param.setString(name, *text);
  }
  return message;
}

std::string ItemText(const Param& items, int32_t index) {
  switch (items.getType(index)) {
    case Param::kInt32:
      return std::to_string(items.getInt32(index));
    case Param::kInt64:
      return std::to_string(items.getInt64(index)) + "L";
    case Param::kFloat:
      return GeneralText(items.getFloat(index)) + "f";
    default:
      return TextOrNull(items.getString(index));
  }
}

class InstanceTest : public testing::Test, public IPlayerNotify {
 protected:
  void SetUp() override { mInstance->setListener(this, 7); }
  void TearDown() override { mInstance = nullptr; }

  void notify(int32_t, int32_t msg, int32_t what, int32_t extra, Parcel* parcel) override {
    if (mbHoldInSeek && msg == MEDIA_EVENT_SEEK_COMPLETE) {
      mbHeld = true;
      CThread::Sleep(1h);
    }
    const std::scoped_lock lock(mLock);
    mEvents += AString::format("(%d %d %d)", msg, what, extra).c_str();
    if (!parcel || parcel->dataSize() == 0) return;
    const Param items = ParcelToParamNotify(msg, what, extra, *parcel);
    for (int32_t index = 0; index < items.getCount(); ++index)
      mEvents += " " + ItemText(items, index);
  }

  const support::TempHome mHome;
  const FakeFilm mFilm{{.units = 2000}};
  std::mutex mLock;
  std::string mEvents;
  std::atomic<bool> mbHoldInSeek{false}, mbHeld{false};
  Owned<CorvaPlayerInterface> mInstance = CorvaPlayerInterface::create();
};

TEST_F(InstanceTest, EveryItemOfAMessageArrivesWithItsValueAndType) {
  const struct {
    int32_t code;
    std::vector<std::pair<const char*, Value>> items;
    const char* events;  // a pattern
  } cases[] = {
      {1,
       {{"position", 900000L}, {"index after seek", 3}, {"seek consumed time", 8L}},
       "(300 351 0) 0 0 3 0L 8L 0 0(4 10000 0)"},
      {12,
       {{"subtitle start time", -5}, {"subtitle track index", 1}, {"subtitle context", "ab"}},
       "(201 0 0) 0 1 -5L 0L 2 ab"},
      {16,
       {{"m3u8 download time", 4L},
        {"read first frame time", 10L},
        {"decode first frame time", 17L}},
       "(300 306 0) 0L 0L 4L 0L 0L 0L 0L 0L 0L 0L 0L 7L 1"},
      {165, {{"info_code", 40001}, {"info_extend_code", -5}}, "(300 320 14000) -5"},
      {165, {{"info_code", 40001}, {"info_extend_code", -541478725}}, ""},
      {165, {{"info_code", 11010}, {"info_extend_code", 9}}, "(300 320 11010) -1 -1 -1 9"},
      {165,
       {{"statis sei info", "a"}, {"cur display msg", "b"}},
       "(300 320 1011) a(300 320 1015) a(300 320 0)"},
      {165, {{"subtitle statistics", 2}, {"subtitle sts url", "u"}}, "(300 320 1030) 2 u"},
      {200, {{"abnormal info", 3}, {"ts segment info", 1}}, "(300 304 412) 304 412 3 0"},
      {200,
       {{"ts segment info", 1},
        {"ts_info_type", 0},
        {"ts_length", 6L},
        {"ts_cdn_ip_dec", 167772161}},
       "(300 304 414) 304 414 0 0 0L 0L 0L 0L 0L 6L 8 10.0.0.1"},
      {200,
       {{"ts segment info", 1}, {"ts_info_type", 1}, {"ts_bandwidth", 6L}},
       "(300 304 414) 304 414 1 0 0 0 0 6L"},
      {200, {{"ts segment info", 1}, {"ts_info_type", 5}}, ""},
      {200,
       {{"playlist hls slice end", 2}, {"playlist hls slice ccode", "c"}},
       "(300 304 423) 2 -1L  c"},
      {200, {{"speed", 5L}, {"bufferpool ratio", 6}}, "(300 304 402) 304 402 5L 6"},
      {201, {}, "(200 701 0) -1"},
      {301, {{"statis stop info", "x"}}, "(300 303 0) 303 409 1 x"},
      {302, {{"statis error io", 1}, {"statis error source", 9}}, "(100 300 9)"},
      {302, {{"statis error source", 100000}}, ""},
      {303, {{"statis network response", 404}}, "(300 301 411) 301 411 404"},
      {307, {{"switch type", 1}, {"switch time", 2L}}, "(300 320 1036) 1 0 0 0 0 2L"},
      {500, {{"hw decoder error type", 1}}, "(100 400 -880)"},
      {520,
       {{"player_monitor_msg_sample_rate", 8}, {"player_monitor_msg_avg_video_render_cost", 1.5f}},
       "(300 361 361) 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 8 0f 0f 0f 0f 1.5f"},
      {600,
       {{"abrGearSwitchUpFactor", 1.5f}, {"abrDurationFromStart", 4L}, {"abr_scheme", 2}},
       "(300 360 0) 0 0 0 0 0 0 0 0 0 0 0 0 0 [0-9]+ -1 0 1.5f 0f 0 0 0 0 0 4L 0 0 0L 0 0 0 2"},
      {700, {{"afterTargetBuffer", 3}, {"playDuration", 9L}}, "(300 352 0) 0 3 0 0 9L"},
      {9999, {}, ""},
  };
  for (const auto& c : cases) {
    SMsg message = Message(c.code, c.items);
    ProcessZudMsg(mInstance.get(), message);
    std::string pattern;
    for (const char letter : std::string_view(c.events))
      pattern.append(letter == '(' || letter == ')', '\\') += letter;
    EXPECT_THAT(std::exchange(mEvents, ""), testing::MatchesRegex(pattern)) << c.code;
  }
}

TEST_F(InstanceTest, WithTheEnginesThreadHeldAPauseCountsAsDoneAndAStopIsForcedAtOnce) {
  mInstance->SetDataSource(mFilm.Url().c_str(), nullptr);
  ASSERT_EQ(mInstance->prepare(), PLAYER_OK);
  ASSERT_EQ(mInstance->start(), PLAYER_OK);
  mbHoldInSeek = true;
  ASSERT_EQ(mInstance->seekTo(1000), PLAYER_OK);
  ASSERT_TRUE(support::waitUntil([&] { return mbHeld.load(); }));
  EXPECT_EQ(mInstance->pause(), PLAYER_OK);

  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(mInstance->stop(), PLAYER_OK);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 4500ms);
  EXPECT_EQ(mInstance->prepare(), PLAYER_INVALID_OPERATION);
  mInstance = nullptr;
  EXPECT_EQ(CThread::GetThreadCount(), 0);
}
}  // namespace
