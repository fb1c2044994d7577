/*
 * Runs playableAddress over a table of addresses, each once as a local play and once as an address
 * from the service, where nullptr stands for a refused one.
 */
#include "player/playerengine/playinfo/stream_model.h"

#include <gtest/gtest.h>

TEST(PlayableAddress, IsWhatTheViewerOrTheServiceMayName) {
  const struct {
    const char *address, *local, *fromService;
  } cases[] = {
      {"https://h/a.mp4", "https://h/a.mp4", "https://h/a.mp4"},
      {"rtmp://h/live/1", "rtmp://h/live/1", nullptr},
      {"rtmpe://h/live/1", "rtmpe://h/live/1", nullptr},
      {"rtsp://u:p@h:554/1", "rtsp://u:p@h:554/1", nullptr},
      {"rtmp://h/live/1\nhttp://h/2", nullptr, nullptr},
      {"/films/a.mp4", "/films/a.mp4", nullptr},
      {"HTTP://H/A.mp4", "http://H/A.mp4", "http://H/A.mp4"},
      {"Rtmp://h/live/1", "rtmp://h/live/1", nullptr},
  };
  for (const auto& c : cases) {
    // The address is added to the message because the rows share these two lines, so a failure
    // would not otherwise show its row.
    EXPECT_EQ(playableAddress(c.address, true), QString(c.local)) << c.address;
    EXPECT_EQ(playableAddress(c.address, false), QString(c.fromService)) << c.address;
  }
}
