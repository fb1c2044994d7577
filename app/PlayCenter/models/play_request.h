#pragma once

// A play request is a QVariantMap, and asks for one play. All its keys:
//
//   vid              text    the video's id, or a show's
//   type             text    "showid" when vid is a show's id
//   fid, f           text    the playlist that the video is in
//   showid           text    the show that a downloaded file is in
//   filepath         text    a file's path or "file://" URL, or a stream's address, in place of vid
//   title            text    the video's name, which is shown until the service tells it
//   point            number  where to begin, in milliseconds; the history's position replaces it
//   langcode         text    the language's code
//   lang             text    the language's name or code, for a request without langcode
//   filmSound        texts   the sound track that the viewer chose before: its name, its language
//   filmSubtitles    texts   the same for the subtitles
//   subtitlesOff     number  1 when the viewer has switched them off, 0 when on
//   password         text    what the viewer has typed for the video; never stored
//   dataSourceType   text    one of data_sources
//   vvSource         text    who asks: one of play_sources, or a page
//   pageSource       text    "playlist" leaves the episodes open
//   spm-url, spm-cnt, scm, pagename, track_info, casue   where it was clicked, for the statistics
//
// One for an item of a list also has what else the list tells of it, such as "seq".
// command_keys has those that other areas write.

// Its "dataSourceType": the kind of list that the video belongs to.
namespace data_sources {
inline constexpr char kKey[] = "dataSourceType";
inline constexpr char kShow[] = "showVideos";
inline constexpr char kPlaylist[] = "fidVideos";
inline constexpr char kDownloads[] = "downloadVideos";
}  // namespace data_sources

// Its "vvSource", where the play window itself asks.
namespace play_sources {
inline constexpr char kMediaList[] = "mac_play_rightlist";
inline constexpr char kNextButton[] = "mac_play_nextbtn";
inline constexpr char kAutoShow[] = "mac_play_autorun_show";
inline constexpr char kAutoPlaylist[] = "mac_play_autorun_fid";
inline constexpr char kAutoDownload[] = "mac_play_autorun_download";
inline constexpr char kReplay[] = "mac_playerror_replay";
inline constexpr char kUserLogin[] = "mac_play_user_login";
}  // namespace play_sources

// What the viewer chose in the episode before, or before a replay.
inline constexpr char kFilmSound[] = "filmSound";
inline constexpr char kFilmSubtitles[] = "filmSubtitles";
inline constexpr char kSubtitlesOff[] = "subtitlesOff";

// A request's "point" counts in milliseconds, the history and the controls in seconds.
inline constexpr int kMillisecondsPerSecond = 1000;

// 2 and 3 count as online too, but nothing starts them.
enum class PlayType { None = 0, Online = 1, Downloaded = 4, LocalFile = 5 };

enum class PlayState { Stopped = 0, Playing = 1, Paused = 2 };
