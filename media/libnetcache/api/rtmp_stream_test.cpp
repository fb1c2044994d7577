// RTMP, as a player reads it. bench/timed_stream does the same with a real server and a real film.

#include <arpa/inet.h>
#include <librtmp/rtmp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <thread>
#include <utility>

#include "media/libnetcache/api/test_fixture.h"
#include "media/libnetcache/download/rtmp_transport.h"

using namespace std::string_literals;

namespace {
constexpr int kFrames = 20;  // one a second

// An AMF name: two bytes of length, high byte first, then the text. The high byte is fixed at 0,
// so the text may have 255 characters at most. The parentheses keep the two characters from being
// added as numbers.
std::string AmfName(const std::string& text) { return '\0' + (char(text.size()) + text); }
std::string AmfText(const std::string& text) { return char(AMF_STRING) + AmfName(text); }
// One byte for the type and eight for the double.
std::string AmfNumber(double value) {
  std::string bytes(9, '\0');
  AMF_EncodeNumber(bytes.data(), bytes.data() + bytes.size(), value);
  return bytes;
}

// Plays a recording to one client at a time. The codec's configuration comes at its beginning only.
class RtmpServer {
 public:
  // What happens on the first connection in place of frame `faultAt`.
  enum Fault { kNone, kHangUpInFrame, kSilence };

  explicit RtmpServer(Fault fault = kNone, int faultAt = 15) : mFault(fault), mFaultAt(faultAt) {
    socklen_t size = sizeof(mAddress);
    inet_pton(AF_INET, "127.0.0.2", &mAddress.sin_addr);
    mAddress.sin_family = AF_INET;
    EXPECT_EQ(bind(mListener, reinterpret_cast<sockaddr*>(&mAddress), size), 0);
    EXPECT_EQ(listen(mListener, 8), 0);
    // Bound to port 0, the socket got a free port from the system; url() needs the real one.
    // Listening starts before the thread does, so an early client waits in the queue.
    getsockname(mListener, reinterpret_cast<sockaddr*>(&mAddress), &size);
    mThread = std::thread([this] { run(); });
  }
  // After its clients.
  ~RtmpServer() {
    // Wakes the thread from accept, whose failure ends run(). The socket is closed only after the
    // join, as the thread still uses its number until then.
    shutdown(mListener, SHUT_RDWR);
    mThread.join();
    close(mListener);
  }

  std::string url() const {
    return "rtmp://127.0.0.2:" + std::to_string(ntohs(mAddress.sin_port)) + "/vod/film";
  }

 private:
  void run() {
    // Writing to a client that has gone would raise SIGPIPE and end the whole test program.
    // Blocked in this thread, it becomes a plain error.
    sigset_t pipe;
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
    for (int client; (client = accept(mListener, nullptr, nullptr)) >= 0;) {
      InitRtmp(&mRtmp);
      mRtmp.m_sb.sb_socket = client;
      if (RTMP_Serve(&mRtmp)) converse();
      RTMP_Close(&mRtmp);
    }
  }

  void converse() {
    RTMPPacket message{};
    while (RTMP_IsConnected(&mRtmp) && RTMP_ReadPacket(&mRtmp, &message)) {
      // RTMP_ReadPacket returns after each chunk; a message is complete only when its last chunk
      // is in.
      if (!RTMPPacket_IsReady(&message)) continue;
      if (AMFObject call; message.m_packetType == RTMP_PACKET_TYPE_INVOKE &&
                          AMF_Decode(&call, message.m_body, message.m_nBodySize, false) >= 0) {
        // The decoded values point into the message's body, so the answer comes before the packet
        // is freed.
        answer(call);
        AMF_Reset(&call);
      }
      RTMPPacket_Free(&message);
    }
  }

  void answer(AMFObject& call) {
    AVal name;
    AMFProp_GetString(AMF_GetProp(&call, nullptr, 0), &name);
    const std::string method(name.av_val, name.av_len);
    // Arguments by position: 0 is the method, 1 the call's number and, for "play", 4 the start in
    // milliseconds. A start of 17000 gives frame 17.
    const auto number = [&](int at) { return AMFProp_GetNumber(AMF_GetProp(&call, nullptr, at)); };
    if (method == "play") return play(static_cast<int>(number(4) / 1000));
    if (method != "connect" && method != "createStream") return;
    // The call's number is sent back because the client matches replies by it. The last number is
    // the stream id that createStream asks for; connect gets the same reply.
    send(RTMP_PACKET_TYPE_INVOKE, 0,
         AmfText("_result") + AmfNumber(number(1)) + char(AMF_NULL) + AmfNumber(1));
  }

  void play(int from) {
    // Taken once, so the next connection plays to the end.
    const Fault fault = std::exchange(mFault, kNone);
    sendStatus("NetStream.Play.Start");
    // The second byte tells a configuration (0) from a picture (1). The s suffix keeps the text
    // from ending at that zero.
    if (from == 0) send(RTMP_PACKET_TYPE_VIDEO, 0, "\x17\0configuration"s);
    for (int second = from; second < (fault == kNone ? kFrames : mFaultAt); ++second)
      send(RTMP_PACKET_TYPE_VIDEO, second * 1000, "\x17\1" + std::string(1000, 'a' + second));
    // With kSilence neither this message nor a hang-up follows: the connection stays open and idle
    // until the client leaves.
    if (fault == kNone) sendStatus("NetStream.Play.Complete");
    if (fault != kHangUpInFrame) return;
    // One and a half of the eight chunks of a picture.
    const std::string cut =
        "\5\0\0\0\0\4\0\x09\1\0\0\0"s + std::string(128, 'x') + '\xc5' + std::string(64, 'x');
    // Written past librtmp, which would send the message whole. The header announces 1024 bytes,
    // eight chunks of 128, and only 192 follow.
    EXPECT_EQ(write(RTMP_Socket(&mRtmp), cut.data(), cut.size()), std::ssize(cut));
    shutdown(RTMP_Socket(&mRtmp), SHUT_WR);
  }

  void sendStatus(const std::string& code) {
    send(RTMP_PACKET_TYPE_INVOKE, 0,
         AmfText("onStatus") + AmfNumber(0) + char(AMF_NULL) + char(AMF_OBJECT) + AmfName("code") +
             AmfText(code) + AmfName("") + char(AMF_OBJECT_END));
  }

  void send(uint8_t type, uint32_t timestamp, const std::string& body) {
    // RTMP_SendPacket writes the chunk header into the bytes just before m_body, so room for it
    // must lie in front of the body.
    std::string room = std::string(RTMP_MAX_HEADER_SIZE, '\0') + body;
    RTMPPacket message{};
    message.m_packetType = type;
    message.m_nChannel = 4;
    message.m_nTimeStamp = timestamp;
    message.m_nBodySize = body.size();
    message.m_body = &room[RTMP_MAX_HEADER_SIZE];
    if (RTMP_IsConnected(&mRtmp)) RTMP_SendPacket(&mRtmp, &message, false);
  }

  const int mListener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in mAddress{};
  Fault mFault;
  const int mFaultAt;
  RTMP mRtmp{};
  std::thread mThread;
};

class RtmpStream : public CacheOverHttp {
 protected:
  static constexpr char kWholeFilm[] = "FLV+abcdefghijklmnopqrst";

  static std::string readAll(Reader& reader) {
    // Cleared so that the end met by an earlier readAll isn't taken for this one's.
    reader.error = 0;
    // More than the whole film, which is about 20 KB, so reading stops only at an error.
    const std::string bytes = reader.read(100'000);
    EXPECT_EQ(reader.error, MVERR_EOF);
    return framesOf(bytes);
  }

  // "FLV" for the file header, '+' for the configuration and a letter for each frame.
  static std::string framesOf(const std::string& bytes) {
    // The file header is 9 bytes and a 4-byte size of no previous tag. After a seek the bytes may
    // start with a tag at once.
    constexpr size_t kFileHeader = 13, kTagHeader = 11, kTrailer = 4;
    std::string film = bytes.starts_with("FLV") ? "FLV" : "";
    for (size_t tag = film.empty() ? 0 : kFileHeader; tag < bytes.size();
         tag += kTagHeader + AMF_DecodeInt24(&bytes[tag + 1]) + kTrailer) {
      // Byte 1 of the body is 0 for a configuration; otherwise byte 2 is the frame's letter. at()
      // throws if a tag is cut short.
      film += bytes.at(tag + kTagHeader + 1) == 0 ? '+' : bytes.at(tag + kTagHeader + 2);
    }
    return film;
  }
};

TEST_F(RtmpStream, ComesWholeAndOnce) {
  // Both faults come in place of frame 15, "p". The loader has to connect again and go on there,
  // without the half picture and without a frame twice.
  for (const auto fault : {RtmpServer::kNone, RtmpServer::kHangUpInFrame, RtmpServer::kSilence}) {
    const RtmpServer server(fault);
    Reader reader(server.url());
    EXPECT_EQ(readAll(reader), kWholeFilm) << fault;
  }
}

// Not every librtmp can encrypt, and nothing tells beforehand.
TEST_F(RtmpStream, ComesWholeOrEndsAtOnceWhenItIsEncrypted) {
  const RtmpServer server;
  Reader reader("rtmpe" + server.url().substr(4));
  const std::string bytes = reader.read(100'000);
  EXPECT_EQ(reader.error, bytes.empty() ? MVERR_ILLEGAL_URL : MVERR_EOF);
  EXPECT_EQ(framesOf(bytes), bytes.empty() ? "" : kWholeFilm);
}

TEST_F(RtmpStream, EndsWhenTheServerFallsSilentAtItsDuration) {
  // Frames "a" to "d" come, the last at 3000 ms. With a duration of 3 seconds the silence then
  // counts as the end and not as a fault.
  const RtmpServer server(RtmpServer::kSilence, 4);
  Reader reader(server.url());
  MVMessage parameters;
  parameters.setInt32("source_duration", 3);
  mvcache_get_source(reader.id)->config(parameters);
  EXPECT_EQ(readAll(reader), "FLV+abcd");
}

TEST_F(RtmpStream, BeginsWithAHeaderForEachNewReader) {
  const RtmpServer server;
  Reader reader(server.url());
  ASSERT_TRUE(support::waitUntil([&] { return !reader.heard->all(MV_NOTICE_COMPLETE).empty(); }));
  // Frame 17 is "r". The configuration is missing because the server sends it only from the start.
  mvcache_read_seek(reader.id, 17'000, 0, 0);
  EXPECT_EQ(readAll(reader), "FLVrst");
  mvcache_read_seek(reader.id, 15'000, 0, 0);
  // No "FLV" this time: the reader had the file header after its first seek. Only the restart
  // below brings it again, with the configuration.
  EXPECT_EQ(readAll(reader), "pqrst");

  MVMessage restartCommand(MV_CMD_RESTART);
  mvcache_get_source(reader.id)->config(restartCommand);
  EXPECT_EQ(readAll(reader), kWholeFilm);
}
}  // namespace
