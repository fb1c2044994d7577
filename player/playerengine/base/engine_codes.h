#pragma once

#include <QString>

// The names and numbers that the engine reports.

inline const QString kStateInitial = "StateInitial";
inline const QString kStateRequesting = "StateRequesting";
inline const QString kStateVideoInfoReady = "StateVideoInfoReady";
inline const QString kStateAssetReady = "StateAssetReady";
inline const QString kStatePrepared = "StatePrepared";
inline const QString kStateVideoPlaying = "StateVideoPlaying";
inline const QString kStateAdvPlaying = "StateAdvPlaying";
inline const QString kStateQualitySwitching = "StateQualitySwitching";    // also of the language
inline const QString kStateLanguageSwitching = "StateLanguageSwitching";  // never sent

inline const QString kPlaybackStateStoped = "PlaybackStateStoped";
inline const QString kPlaybackStatePlaying = "PlaybackStatePlaying";
inline const QString kPlaybackStatePausing = "PlaybackStatePausing";
inline const QString kPlaybackStateLoadingNextPlay = "PlaybackStateLoadingNextPlay";
inline const QString kPlaybackStateLoadingNextPause = "PlaybackStateLoadingNextPause";

// The "ErrorCode" of an end. Other negative ones are refusals of the service, and other positive
// ones errors of the core.
inline constexpr int kEndCompleted = 100;
inline constexpr int kEndStopped = 101;
inline constexpr int kEndTrialLimit = 102;
inline constexpr int kEndEpisodeTrial = 103;  // never sent
inline constexpr int kEndRequestFailed = 400;
inline constexpr int kEndIsNoEnd = 999;  // never sent
inline constexpr int kEndMustBeBought = -3001;
inline constexpr int kEndNoUsableStream = -4006;

// The pieces of a play, as the modules hear of them.
enum MXEngineShowType {
  kEngineShowFeature = 0,
  kEngineShowPreAd = 70,
  kEngineShowPostAd = 71,
  kEngineShowMidAd = 80,
  kEngineShowVipPreAd = 170,
  kEngineShowVipPostAd = 171,
  kEngineShowStandardAd = 300,
};
