#pragma once

extern "C" {
#include <libavformat/avformat.h>
}

#include <map>
#include <optional>

#include "media/libnetcache/base/mv_retry_pause.h"
#include "media/player_types/renewable_address.h"
#include "media/streams/hls/hls_playlist.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/dictionary.h"
#include "media/streams/input/media_input.h"

namespace streams::hls {

constexpr AVRational kMicros{1, AV_TIME_BASE};

// A media playlist as it was loaded last, and the place in it. Times are in microseconds.
struct Playlist : MediaPlaylist {
  struct Place {
    int64_t seqNo;
    int64_t start;  // from the playlist's beginning
  };
  // The segment that plays so long after the beginning; the first or last for a time outside.
  Place PlaceOf(int64_t time) const;
  int64_t StartOf(int64_t seqNo) const;
  // From where the playlist was joined; nothing when the time stamps are those from there.
  std::optional<int64_t> StartBehindDiscontinuity(int64_t seqNo) const;
  int64_t Duration() const;
  // The current segment's number in a list from another address, which may count anew.
  int64_t CurrentIn(const MediaPlaylist& other) const;
  int64_t ReloadInterval() const {
    return default_reload_interval(*this, total_duration, reload_period);
  }

  int index = 0;  // among the stream's
  std::string url;
  int renewals = 0;             // of the stream's address, when the URL was found by it
  bool isOfNewAddress = false;  // which nothing has been loaded from
  Origin namedBy = Origin::kProgram;
  Origin origin = Origin::kNetwork;  // of its own text
  int64_t lastLoadTime = 0;          // on the steady clock
  int64_t total_duration = 0;
  int64_t reload_period = 0;
  int64_t curSeqNo = 0;
  // Before the place where it was joined; nothing for a live one, which loses its beginning.
  std::optional<int64_t> passedOver;
  bool needsNewDemuxer = false;  // the current segment's streams may be others
};

// By its server, through the cache or without.
bool IsRefused(int result);

// What the playlists of one input share, and how they reach their servers.
class HLSContext {
 public:
  HLSContext(AVFormatContext& context, const AVDictionary* options);

  // Reads the opened text, which came from `url`.
  int Parse(ByteStream& bytes, const std::string& url, ParsedPlaylist* parsed);
  void Adopt(Playlist& playlist, MediaPlaylist loaded, Origin origin) const;
  // A failure leaves the playlist's segments as they were.
  int Load(Playlist& playlist);
  // Opens a segment or an init section at its first byte.
  int open_input(const Playlist& playlist, Segment& segment, std::unique_ptr<URLContext>* opened);
  // It has been away for as long as is waited for.
  bool HasLostServer() const;
  // The stream's address has expired, and there is no new one.
  bool HasExpired() const { return mHasExpired; }
  bool IsInterrupted() const { return streams::IsInterrupted(outer.interrupt_callback); }

  AVFormatContext& outer;
  HlxFFmpegData& extra;
  const int32_t enable_netcache;
  const int32_t player_id;
  int64_t live_start_index;
  const int64_t max_reload;
  bool hasReadPacket = false;
  MVRetryPause outage;  // of the server, whichever of its files is asked for

 private:
  void ChooseLiveStart();
  int Fetch(const Playlist& playlist, ParsedPlaylist* parsed, Origin* origin);
  bool TakeNewAddress(Playlist& playlist);
  bool RenewStream();
  Dictionary OutlastingOptions() const;
  int TryOpen(const Playlist& playlist, Segment& segment, std::unique_ptr<URLContext>* opened);
  bool AwaitServer();
  int open_url(const std::string& url, Origin namedBy, Dictionary options,
               std::unique_ptr<URLContext>* opened);
  int OpenAt(int64_t offset, const std::string& url, Origin namedBy, const Dictionary& options,
             std::unique_ptr<URLContext>* opened);
  int OpenPlain(const Playlist& playlist, Segment& segment, const Dictionary& options,
                std::unique_ptr<URLContext>* opened);
  int OpenEncrypted(const Playlist& playlist, const Segment& segment, const Dictionary& options,
                    std::unique_ptr<URLContext>* opened);
  void KeepCookies(const std::string& cookies, const std::string& location);
  std::string CookiesFor(const std::string& host) const;
  void RegisterSlice(const Playlist& playlist, Segment& segment) const;
  int LoadKey(const std::string& url, Origin namedBy);

  StreamAddress mStream;                         // the whole, whatever it holds
  std::string mStreamUrl;                        // by which that is opened
  std::shared_ptr<SegmentSource> mStreamSource;  // behind the URL, once it was renewed
  int mRenewals = 0;
  bool mHasExpired = false;
  Dictionary mHttpOptions;  // for every request: user agent, headers, proxy
  // By host, or "." and domain, and by name.
  std::map<std::pair<std::string, std::string>, std::string> mCookies;
  std::string mKeyUrl;  // of mKey
  std::array<uint8_t, 16> mKey{};
};

}  // namespace streams::hls
