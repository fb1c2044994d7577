/*
 * Copies named tuning values from an AMessage into plain structs, one Read for each group. The
 * first name of a group decides: if it is missing, Read returns false at once and looks up nothing
 * else of that group. The results of the other lookups are ignored, so true means only that the
 * first name was found. Values are stored as they come, without being compared or converted. The
 * groups share no state and can be read in any order.
 */
#include "media/rezav/config/bitrate_tuning.h"

bool ZeruvidValue1::Read(const AMessage& params) {
  // A message with "zeruvid predict deviation" but without this name gives false, and the
  // deviation is not even looked up. A name put in front of this one would become the new
  // condition for the group.
  if (!params.findFloat("zeruvid qoe factor1", &qoeFactor1)) return false;
  params.findInt32("zeruvid predict deviation", &predictDeviation);
  params.findFloat("zeruvid qoe factor2", &qoeFactor2);
  params.findFloat("zeruvid qoe factor3", &qoeFactor3);
  return true;
}

bool ZeruvidValue2::Read(const AMessage& params) {
  if (!params.findFloat("zeruvid min up gear factor", &minUpGearFactor)) return false;
  params.findInt32("zeruvid max gear keep", &maxGearKeep);
  params.findInt32("zeruvid using fixed gear", &usingFixedGear);
  // Looked up whether or not "zeruvid using fixed gear" is on, so the index alone does not say
  // that it applies.
  params.findInt32("zeruvid fixed gear index", &fixedGearIndex);
  params.findInt32("zeruvid sd up gear need buffer", &sdUpGearNeedBuffer);
  params.findInt32("zeruvid hd up gear need buffer", &hdUpGearNeedBuffer);
  params.findFloat("zeruvid max up gear factor", &maxUpGearFactor);
  params.findFloat("zeruvid min down gear factor", &minDownGearFactor);
  params.findFloat("zeruvid max down gear factor", &maxDownGearFactor);
  // Behind the first lookup the order is free, since each name fills a field of its own. That is
  // why hd2 and hd3 can stand apart from sd and hd.
  params.findInt32("zeruvid hd2 up gear need buffer", &hd2UpGearNeedBuffer);
  params.findInt32("zeruvid hd3 up gear need buffer", &hd3UpGearNeedBuffer);
  return true;
}

bool ZeruvidValue3::Read(const AMessage& params) {
  if (!params.findInt32("zeruvid min safe buffer", &minSafeBuffer)) return false;
  params.findInt32("zeruvid max safe buffer", &maxSafeBuffer);
  // The spelling is part of the name: whoever fills the message has to write "disalbe" too. The
  // same goes for the capital in "Diff" below.
  params.findInt32("zeruvid disalbe adapt speed", &disableAdaptSpeed);
  params.findInt32("zeruvid adapt speed min safe buffer Diff", &adaptSpeedMinSafeBufferDiff);
  params.findInt32("zeruvid min safe buffer low value", &minSafeBufferLowValue);
  params.findInt32("zeruvid max min safe buffer diff", &maxMinSafeBufferDiff);
  params.findInt32("zeruvid segment speed calc count", &segmentSpeedCount);
  // The method and the three gear indexes are read independently, so the indexes are filled in
  // whatever the method is.
  params.findInt32("zeruvid buffer base adapt method", &bufferBaseAdaptMethod);
  params.findInt32("zeruvid buffer base adapt low gear index", &bufferBaseLowGearIndex);
  params.findInt32("zeruvid buffer base adapt safe gear index", &bufferBaseSafeGearIndex);
  params.findInt32("zeruvid buffer base adapt high gear index", &bufferBaseHighGearIndex);
  // From here on the values are floats, unlike the rest of the group. The find call has to fit
  // both the member's type and the type under which the value was put in the message.
  params.findFloat("zeruvid adapt speed max safe buffer factor", &adaptSpeedMaxSafeBufferFactor);
  params.findFloat("zeruvid speed light shake variance value", &lightShakeVariance);
  params.findFloat("zeruvid speed serious shake variance value", &seriousShakeVariance);
  return true;
}

bool ZeruvidValue4::Read(const AMessage& params) {
  // Differs from "zeruvid segment speed calc count" of ZeruvidValue3 by one word only. They are
  // two settings with two fields.
  if (!params.findInt32("zeruvid next segment speed calc count", &nextSegmentSpeedCount))
    return false;
  params.findInt32("zeruvid next download speed calc count", &nextDownloadSpeedCount);
  params.findInt32("zeruvid start play gear index", &startPlayGearIndex);
  params.findInt32("zeruvid seek gear index", &seekGearIndex);
  // Each of the four steps has its own name, and none is derived from another when it is missing.
  params.findFloat("zeruvid sd loading factor step", &sdLoadingFactorStep);
  params.findFloat("zeruvid hd loading factor step", &hdLoadingFactorStep);
  params.findFloat("zeruvid hd2 loading factor step", &hd2LoadingFactorStep);
  params.findFloat("zeruvid hd3 loading factor step", &hd3LoadingFactorStep);
  return true;
}

bool ZeruvidValue5::Read(const AMessage& params) {
  // The factor is the condition here, not the switch: a message that turns on "zeruvid using
  // timeout logic" without giving the factor returns false, and the switch stays unread.
  if (!params.findFloat("zeruvid download timeout factor", &downloadTimeoutFactor)) return false;
  params.findInt32("zeruvid using timeout logic", &usingTimeoutLogic);
  params.findInt32("zeruvid timeout logic keep count", &timeoutLogicKeepCount);
  params.findInt32("zeruvid max duration in start", &maxDurationInStart);
  params.findFloat("zeruvid last speed factor", &lastSpeedFactor);
  return true;
}

bool ZeruvidValue6::Read(const AMessage& params) {
  // The name says "then" where the member says Than. Only the string has to match the message, so
  // the member can be renamed freely and the string can't.
  if (!params.findInt32("zeruvid using timeout less then cur buffer", &usingTimeoutLessThanBuffer))
    return false;
  params.findInt32("zeruvid timeout less then cur buffer diff", &timeoutLessThanBufferDiff);
  params.findInt32("zeruvid using down gear punish", &usingDownGearPunish);
  params.findInt32("zeruvid seek keep max count", &seekKeepMaxCount);
  params.findInt32("zeruvid seek gear select when gear keep", &seekGearSelectWhenGearKeep);
  return true;
}

bool ZeruvidValue7::Read(const AMessage& params) {
  // What counts is that the name is there, not its value: with 0 the rest is still read and the
  // result is true. A caller that wants to know whether the logic is on has to look at the member.
  if (!params.findInt32("zeruvid using fast download from ext cache logic",
                        &usingFastDownloadFromExtCache))
    return false;
  // Here "extcache" is one word, while the name above has "ext cache".
  params.findInt32("zeruvid fast download from extcache logic max count", &fastDownloadMaxCount);
  params.findInt32("zeruvid lowest gear index", &lowestGearIndex);
  params.findInt32("zeruvid using netcache buffer state", &usingNetCacheBufferState);
  params.findFloat("zeruvid segment mean duration", &segmentMeanDuration);
  return true;
}

bool ZeruvidValue8::Read(const AMessage& params) {
  // A text is the condition of this group. It is stored unparsed, so a malformed one is not
  // noticed here and the result is still true.
  if (!params.findString("zeruvid higest gear control str", &highestGearControl)) return false;
  params.findInt32("zeruvid buffer monitor safe buffer", &bufferMonitorSafeBuffer);
  return true;
}

bool ZeruvidValue9::Read(const AMessage& params) {
  if (!params.findInt32("zeruvid vv gear continue", &gearContinue)) return false;
  params.findInt32("zeruvid fast start playing", &fastStartPlaying);
  params.findInt32("zeruvid fast start playing max count", &fastStartPlayingMaxCount);
  params.findInt32("zeruvid fast change gear", &fastChangeGear);
  params.findInt32("zeruvid fast change gear safe buffer", &fastChangeGearSafeBuffer);
  params.findInt32("zeruvid fast change gear diff buffer", &fastChangeGearDiffBuffer);
  params.findInt32("zeruvid fast start in netcache", &fastStartInNetCache);
  // The words are in another order than in "zeruvid fast change gear" above, so the one name can't
  // be built from the other.
  params.findInt32("zeruvid fast gear change in netcache", &fastGearChangeInNetCache);
  return true;
}

bool ZeruvidValue10::Read(const AMessage& params) {
  // As with the other switches that lead a group, 0 still gives true and the costs are read as
  // well.
  if (!params.findInt32("zeruvid enable ups cost", &enableUpsCost)) return false;
  params.findInt32("zeruvid ups cost for hd3", &upsCostForHd3);
  params.findInt32("zeruvid ups cost for hd2", &upsCostForHd2);
  params.findInt32("zeruvid ups cost for hd", &upsCostForHd);
  return true;
}

bool ZeruvidValue11::Read(const AMessage& params) {
  // Written "time out" in this group, but "timeout" in the names of ZeruvidValue5 and
  // ZeruvidValue6.
  if (!params.findFloat("zeruvid start and seek time out factor", &startAndSeekTimeoutFactor))
    return false;
  params.findInt32("zeruvid time out safe buffer", &timeoutSafeBuffer);
  params.findInt32("zeruvid gear max down gear count", &maxDownGearCount);
  params.findInt32("zeruvid down gear when buffer less", &downGearWhenBufferLess);
  params.findFloat("zeruvid fast mode speed factor", &fastModeSpeedFactor);
  return true;
}

bool ZeruvidValue12::Read(const AMessage& params) {
  if (!params.findInt32("zeruvid preload select start", &preloadSelectStart)) return false;
  // Start and seek each have a low and a mid value. A missing one is not filled in from its
  // counterpart.
  params.findInt32("zeruvid start need low buffer", &startNeedLowBuffer);
  params.findInt32("zeruvid start need mid buffer", &startNeedMidBuffer);
  params.findInt32("zeruvid seek need low buffer", &seekNeedLowBuffer);
  params.findInt32("zeruvid seek need mid buffer", &seekNeedMidBuffer);
  return true;
}

bool AIBitRateConfig::Read(const AMessage& params) {
  if (!params.findInt32("aibased abr timeout scheme", &timeoutScheme)) return false;
  params.findInt32("aibased abr lowest timeout", &lowestTimeout);
  params.findInt32("aibased abr base timeout", &baseTimeout);
  // The name ends with a blank.
  params.findInt32("aibased abr buffer timeout protection ", &bufferTimeoutProtection);
  params.findInt32("aibased abr lowest gear", &lowestGear);
  // From here some names begin with "aibased" alone and others with "aibased abr", so the prefix
  // has to be checked name by name.
  params.findInt32("aibased assigned timeout", &assignedTimeout);
  params.findInt32("aibased has no timeout case", &hasNoTimeoutCase);
  params.findInt32("aibased timeout effect scheme", &timeoutEffectScheme);
  params.findInt32("aibased using netcache state", &usingNetCacheState);
  params.findFloat("aibased abr timeout factor", &timeoutFactor);
  // Separate from "zeruvid segment mean duration" of ZeruvidValue7, which has its own field and
  // another order of words.
  params.findFloat("aibased mean segment duration", &meanSegmentDuration);
  return true;
}

bool ABRImpairmentConfig::Read(const AMessage& params) {
  // True says that the setting was given, not that collection is on: a value of 0 gives true too,
  // and the thresholds are read all the same.
  if (!params.findInt32("abr impairment info collection enable", &collectionEnable)) return false;
  params.findInt32("abr impairment threshold after start", &thresholdAfterStart);
  params.findInt32("abr impairment threshold after seek", &thresholdAfterSeek);
  params.findInt32("abr impairment segs count threshold", &segmentCountThreshold);
  params.findInt32("abr impairment buffer threshold", &bufferThreshold);
  // A second count of segments, not to be confused with the threshold above: the names part only
  // after "segs count".
  params.findInt32("abr impairment segs count for avg speed", &segmentCountForAvgSpeed);
  params.findInt32("abr impairment using trace route", &usingTraceRoute);
  return true;
}
