/*
 * Opens a URL as a demuxer input and hands its packets out as plain values, with a fixture that
 * supplies films, a folder and a server. The TestInput constructor opens and probes; Read and Seek
 * then go on from where the last call left the input. The fixture registers the formats before a
 * test and checks after it that no data source is left.
 */
#pragma once

extern "C" {
#include <libavformat/avformat.h>
}

#include <gtest/gtest.h>

#include <atomic>
#include <fstream>

#include "media/libnetcache/api/test_fixture.h"
#include "media/rezav/module/media_packet.h"
#include "media/streams/input/media_input.h"
#include "media/streams/interfaces/data_source.h"
#include "media/streams/setup/register_all.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"

// An input, opened as the sourcer opens it.
class TestInput {
 public:
  struct Packet {
    AVMediaType type;
    int64_t ms;
    int flags;
    std::string bytes;
    int stream;
  };

  explicit TestInput(const std::string& url, int flags = 0, std::atomic<bool>* stop = nullptr) {
    AVFormatContext* slot = ZudFormatContextAlloc();
    slot->flags |= flags;
    // A null stop means no interruption; otherwise the flag must outlive this input.
    slot->interrupt_callback = {
        [](void* flag) -> int { return flag && *static_cast<std::atomic<bool>*>(flag); }, stop};
    ZudFormatContextGetExtra(slot)->enableNetCache = 1;
    result = ZudFormatOpenInput(&slot, url.c_str(), nullptr, nullptr, &phase);
    // Takes over whatever the open left in slot, even after a failure. Read returns nothing for a
    // null context, but Seek needs one that is open.
    context.reset(slot);
    if (result >= 0) result = ZudFormatFindStreamInfo(slot);
  }

  // Until so many packets of that type have come, or `result` tells why not.
  std::vector<Packet> Read(AVMediaType type = AVMEDIA_TYPE_VIDEO, size_t count = SIZE_MAX) {
    std::vector<Packet> packets;
    AVPacket* packet = av_packet_alloc();
    while (context && packets.size() < count) {
      // Done at the top so that packets passed over by continue are released too.
      av_packet_unref(packet);
      result = ZudReadFrame(context.get(), packet);
      if (result < 0) break;
      const AVStream& stream = *context->streams[packet->stream_index];
      if (stream.codecpar->codec_type != type) continue;
      packets.push_back({type, av_rescale_q(packet->pts, stream.time_base, {1, 1000}),
                         packet->flags, std::string(packet->data, packet->data + packet->size),
                         packet->stream_index});
    }
    av_packet_free(&packet);
    return packets;
  }
  int Seek(int64_t ms) {
    // With stream -1 the time is in microseconds, here counted from the input's own start.
    // BACKWARD picks a key frame at or before it: 2500 ms lands on 2000 ms when there is one each
    // second.
    return ZudSeekFrame(context.get(), -1, context->start_time + ms * 1000, AVSEEK_FLAG_BACKWARD);
  }

  FormatContextPtr context;
  int result = 0;
  int32_t phase = 0;
};

// The real cache, a server, and a film of 75 pictures with a key frame each second.
class Streams : public CacheOverHttp {
 protected:
  Streams() { streams::av_register_all(); }
  ~Streams() override { EXPECT_EQ(manager().CountDataSources(), 0u); }

  static CDataSourceManager& manager() { return *CDataSourceManager::GetInstance(); }
  static std::string film(const std::string& container = "mp4") {
    // Without B-frames the packets come in display order, as rises() expects. No key frames are
    // added at scene changes, so seeks land on whole seconds.
    return support::mediaFile({.container = container, .more = "-g 25 -bf 0 -sc_threshold 0"});
  }
  // Runs ffmpeg on the film in the folder, and serves all files that are there then.
  void make(const std::string& arguments) {
    support::runShell("ffmpeg -v error -y -i " + film() + " " + arguments, mFolder.path());
    for (const auto& file : std::filesystem::directory_iterator(mFolder.path()))
      mServer.serve("/" + file.path().filename().string(), support::HttpReply{.file = file});
  }
  std::string write(const std::string& name, const std::string& text) {
    std::ofstream(mFolder / name) << text;
    serve("/" + name, {.body = text});
    return mFolder / name;
  }
  // Of that list, or of a master playlist which names it.
  std::string addressOf(const std::string& list, bool ofMaster) {
    // The list is named by a relative address, so from /m-list it leads to /list on the same
    // server.
    const std::string master = "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\n" + list + "\n";
    return ofMaster ? serve("/m-" + list, {.body = master}) : mServer.url("/" + list);
  }
  static bool rises(const std::vector<TestInput::Packet>& packets) {
    return std::ranges::is_sorted(packets, {}, &TestInput::Packet::ms);
  }

  support::TempFolder mFolder;
};
