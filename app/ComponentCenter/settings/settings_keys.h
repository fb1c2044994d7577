#pragma once

// What the application keeps in THDataManager.
namespace settings_keys {

inline constexpr char kPlayerVolume[] = "kPlayerVolume";  // 0 to 100
inline constexpr char kPlayerQuality[] = "kPlayerQuality";
inline constexpr char kPlayerLangcode[] = "kPlayerLangcode";
inline constexpr char kDownloadQuality[] = "kDownloadQuality";

// Window frames in points; y counts from the bottom of the screen.
inline constexpr char PlayWndX[] = "PlayWndX";
inline constexpr char PlayWndY[] = "PlayWndY";
inline constexpr char PlayWndWidth[] = "PlayWndWidth";
inline constexpr char PlayWndHeight[] = "PlayWndHeight";
inline constexpr char PlayWindowStype[] = "PlayWindowStype";  // 1: borderless
inline constexpr char MainWndX[] = "MainWndX";
inline constexpr char MainWndY[] = "MainWndY";
inline constexpr char MainWndWidth[] = "MainWndWidth";
inline constexpr char MainWndHeight[] = "MainWndHeight";

inline constexpr char BarrageSwitch[] = "BarrageSwitch";
inline constexpr char BarragePos[] = "BarragePos";
inline constexpr char BarrageColor[] = "BarrageColor";
inline constexpr char MVBarrageServerDifferenceTime[] = "MVBarrageServerDifferenceTime";
// How bullet comments are watched.
inline constexpr char isBarrageSwitchOn[] = "isBarrageSwitchOn";
inline constexpr char viewingAlpha[] = "viewingAlpha";
inline constexpr char displayArea[] = "displayArea";
inline constexpr char showDuration[] = "showDuration";
inline constexpr char isFilteringTopBarrage[] = "isFilteringTopBarrage";
inline constexpr char isFilteringBottomBarrage[] = "isFilteringBottomBarrage";
inline constexpr char isFilteringColorBarrage[] = "isFilteringColorBarrage";
// The filters' older form, which is only read.
inline constexpr char filteringPositionTypes[] = "filteringPositionTypes";
inline constexpr char textColorWhiteLists[] = "textColorWhiteLists";

// Set by hand only.
inline constexpr char kServiceDomain[] = "kServiceDomain";
inline constexpr char CMSPre[] = "CMSPre";
inline constexpr char DebugKey[] = "DebugKey";

// Texts that go to the keyring, never into the file.
inline constexpr char user_stoken[] = "user_stoken";
inline constexpr char user_ptoken[] = "user_ptoken";
inline constexpr char user_mvtk[] = "user_mvtk";

inline constexpr char user_id[] = "user_id";
inline constexpr char user_autoLogin[] = "user_autoLogin";
inline constexpr char user_remenber[] = "user_remenber";
inline constexpr char user_name[] = "user_name";  // bytes of UTF-8

}  // namespace settings_keys
