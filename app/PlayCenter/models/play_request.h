#pragma once

// The words of a play request, beside those of command_keys.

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

// A request's "point" counts in milliseconds, the history and the controls in seconds.
inline constexpr int kMillisecondsPerSecond = 1000;

// 2 and 3 count as online too, but nothing starts them.
enum class PlayType { None = 0, Online = 1, Downloaded = 4, LocalFile = 5 };

enum class PlayState { Stopped = 0, Playing = 1, Paused = 2 };
