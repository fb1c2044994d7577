#pragma once

#include "tests/desktop/picture.h"

// Where things are in the windows, at the sizes in which they open.
namespace desktop {

namespace main_window {
constexpr char kTitle[] = "Mirvo";
constexpr Area kFrame{100, 60, 1256, 785};  // on the screen
constexpr Area kChannels{20, 110, 60, 500};
constexpr Point kSearchField{700, 30};
// Within these buttons before and after the sign-in, which moves them.
constexpr Point kDownloads{1038, 31};
constexpr Point kHistory{1082, 31};
constexpr Point kRefresh{1112, 31};  // while nobody is signed in
constexpr Point kSignIn{1185, 31};
constexpr Point kSignOut{1212, 195};
constexpr Area kAvatar{1176, 23, 16, 16};
constexpr Point kHomeChannel{45, 79};  // the first
constexpr int kChannelHeight = 38;
constexpr Point kOwnChannel{45, 117};
constexpr Point kFilmChannel{45, 194};
constexpr Point kDiscoverChannel{45, 345};
constexpr Point kAllFilms{272, 86};
constexpr Point kEmptyCorner{60, 700};

constexpr Area kHomePosters[] = {{200, 120, 600, 200},
                                 {150, 470, 320, 160},
                                 {510, 465, 150, 70},
                                 {880, 465, 120, 70},
                                 {1065, 625, 150, 70}};
constexpr Point kFirstSlideTitle{207, 376};
constexpr Area kFirstOfRecentShows{992, 115, 90, 48};  // on the home page
constexpr Area kChannelPosters[] = {{140, 670, 150, 60}, {695, 520, 150, 200}};
constexpr Area kFirstOwnPoster{150, 510, 140, 120};
constexpr Area kFilterRows{700, 160, 250, 160};
constexpr Area kFilterPosters[] = {{140, 400, 150, 180}, {695, 400, 150, 180}};
constexpr Area kFirstSearchHit{165, 230, 140, 120};
constexpr Area kFirstInHistory{930, 96, 100, 18};
constexpr Area kFirstDownload{160, 176, 190, 60};
}  // namespace main_window

namespace play_window {
constexpr Area kFrame{200, 120, 960, 540};
constexpr Point kDownload{788, 20};
constexpr Point kCast{878, 20};
constexpr Point kNextEpisode{56, 520};
constexpr Point kComments{242, 520};
constexpr Point kWriteComment{280, 520};
constexpr Point kLanguage{725, 520};  // of a film with subtitles and no list of episodes
constexpr Point kQuality{788, 520};
constexpr Point kSubtitles{851, 520};  // of a local file
constexpr Point kFullScreen{936, 520};
constexpr Area kProgressBar{9, 496, 942, 1};
constexpr Point onProgressBar(double share) {
  return {kProgressBar.x + static_cast<int>(kProgressBar.width * share), kProgressBar.y};
}
constexpr Area kCommentBand{0, 42, 960, 40};
constexpr Area kLandscape{40, 300, 240, 120};
constexpr Area kSubtitleBand{280, 425, 380, 60};
constexpr Point kFirstRenderer{480, 229};
constexpr Point kLeaveCast{480, 302};
// After a refusal.
constexpr Area kCastAlert{352, 222, 24, 24};
constexpr Point kRetryCast{409, 302};

// In their popovers.
constexpr Point kBestQuality{787, 408};
constexpr Point kSecondLanguage{725, 477};
constexpr Point kAddSubtitles{906, 390};
}  // namespace play_window

namespace sign_in_window {
constexpr char kTitle[] = "登录";
constexpr Area kButton{230, 320, 60, 20};
constexpr Point kName{345, 244};
}  // namespace sign_in_window

namespace download_window {
constexpr char kTitle[] = "下载";
constexpr Area kFirstEpisode{24, 54, 10, 26};
constexpr Point kStart{488, 324};
}  // namespace download_window

namespace downloaded_show_window {
constexpr Area kFirstEpisode{40, 30, 190, 60};
}

}  // namespace desktop
