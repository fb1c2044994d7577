#pragma once

#include <cstdint>

// The numbers that the engine, the facade and the scheme players share.

// Any value but the last plays on the native stack.
inline constexpr uint64_t kSchemeSoftwareDecoding = 0;
inline constexpr uint64_t kSchemeHardwareDecoding = 1;
inline constexpr uint64_t kSchemePlatformPlayer = 3;

// What is playing.
inline constexpr uint64_t kShowNothing = 0;
inline constexpr uint64_t kShowFeature = 1;
inline constexpr uint64_t kShowPreAd = 2;
inline constexpr uint64_t kShowVipPreAd = 3;
inline constexpr uint64_t kShowMidAd = 4;
inline constexpr uint64_t kShowPostAd = 5;
inline constexpr uint64_t kShowVipPostAd = 6;
inline constexpr uint64_t kShowStandardAd = 7;  // a mid-roll to the scheme players

// Why a play stopped.
inline constexpr uint64_t kStopCompleted = 100;
inline constexpr uint64_t kStopStopped = 101;
inline constexpr uint64_t kStopPlayError = 1002;
inline constexpr uint64_t kStopDataSourceError = 1006;
inline constexpr uint64_t kStopPrepareError = 1007;
inline constexpr uint64_t kStopNetworkError = 1008;
inline constexpr uint64_t kStopSeekError = 1009;
inline constexpr uint64_t kStopMidAdError = 2201;
inline constexpr uint64_t kStopCastFailed = 9000;
inline constexpr uint64_t kStopCastNeedsAuthentication = 9001;
inline constexpr uint64_t kStopCastAuthenticationFailed = 9002;

constexpr bool isErrorStop(uint64_t code) { return code > kStopStopped; }

// How the quality is switched.
inline constexpr uint64_t kSwitchImmediate = 0;
inline constexpr uint64_t kSwitchSmooth = 1;
inline constexpr uint64_t kSwitchWhileCasting = 2;

// The qualities that have rules of their own.
inline constexpr uint64_t kQualityFlv = 1;
inline constexpr uint64_t kQualityHd2 = 3;
inline constexpr uint64_t kQualityHd3 = 4;
inline constexpr uint64_t kQualityDolby = 6;
inline constexpr uint64_t kQualitySdr = 7;

constexpr bool isPictureEnhancedQuality(uint64_t quality) { return quality >= 18 && quality <= 25; }

// How a picture fills its view.
inline constexpr uint64_t kGravityStretch = 0;
inline constexpr uint64_t kGravityAspectFit = 2;
inline constexpr uint64_t kGravityAspectFill = 3;
