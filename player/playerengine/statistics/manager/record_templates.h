/*
 * Builds, for the events of a play, maps that already hold the keys of an event's list, so a
 * record that learns only part of its values still carries the rest. Dimensions are filled by
 * unknownDimensions() and measures by unknownMeasures(), and some maps then pass through
 * versioned(). The functions are static and return a fresh map, so they share no state and need no
 * order of calls. The manager inherits them and inserts what it knows over the placeholders, as
 * its onePlayMeasures() does.
 */
#pragma once

#include <QVariant>

#include "player/playerengine/statistics/monitor/statistics_model.h"

// The empty record of each event: every key of its list, with the value of what is not known.
struct StatisticsTemplates {
  using Keys = StatisticsKeys;

  static QVariantMap onePlayExtraInfo() {
    return versioned(unknownDimensions(Keys::onePlayDimKeys()));
  }
  static QVariantMap onePlayMeasuresInfo() { return unknownMeasures(Keys::onePlayValKeys()); }
  static QVariantMap beforePlayExtraInfo() {
    return versioned(unknownDimensions(Keys::beforePlayDimKeys()));
  }
  static QVariantMap beforePlayMeasuresInfo() { return unknownMeasures(Keys::beforePlayValKeys()); }
  static QVariantMap playingExtraInfo() {
    return versioned(unknownDimensions(Keys::playingDimKeys()));
  }
  static QVariantMap playingMeasuresInfo() { return unknownMeasures(Keys::playingValKeys()); }
  static QVariantMap impairExtraInfo() {
    return versioned(unknownDimensions(Keys::impairmentDimKeys()));
  }
  // Filled from value keys and so with the placeholders of measures, yet versioned like a
  // dimension map; the other measure maps here carry no version.
  static QVariantMap impairIndicatorExtraInfo() {
    return versioned(unknownMeasures(Keys::impairmentValKeys()));
  }
  static QVariantMap startLoadingDimensionInfo() {
    return unknownDimensions(Keys::startLoadingDimKeys());
  }
  static QVariantMap startLoadingMeasureInfo() {
    return unknownMeasures(Keys::startLoadingValKeys());
  }
  static QVariantMap oneChangeDimensionInfo() {
    return versioned(unknownDimensions(Keys::oneChangeDimKeys()));
  }
  static QVariantMap oneChangeMeasureInfo() { return unknownMeasures(Keys::oneChangeValKeys()); }
  static QVariantMap oneEventDimensionInfo() { return unknownDimensions(Keys::oneEventDimKeys()); }
  static QVariantMap oneEventMeasureInfo() { return unknownMeasures(Keys::oneEventValKeys()); }
  static QVariantMap adPlayDimensionInfo() { return unknownDimensions(Keys::adPlayDimKeys()); }
  static QVariantMap adPlayMeasureInfo() { return unknownMeasures(Keys::adPlayValKeys()); }
  static QVariantMap adErrorDimensionInfo() { return unknownDimensions(Keys::adErrorDimKeys()); }
  static QVariantMap adErrorMeasureInfo() { return unknownMeasures(Keys::adErrorValKeys()); }
  static QVariantMap adImpairmentDimensionInfo() {
    return unknownDimensions(Keys::adImpairmentDimKeys());
  }
  static QVariantMap adImpairmentMeasureInfo() {
    return unknownMeasures(Keys::adImpairmentValKeys());
  }
  static QVariantMap playVipOpSceneDimensionInfo() {
    return unknownDimensions(Keys::playVipOpSceneDimKeys());
  }
  static QVariantMap playVipOpSceneMeasureInfo() {
    return unknownMeasures(Keys::playVipOpSceneValKeys());
  }
  static QVariantMap subtitleEventDimensionInfo() {
    return unknownDimensions(Keys::subtitleEventDimKeys());
  }
  static QVariantMap subtitleEventMeasureInfo() {
    return unknownMeasures(Keys::subtitleEventValKeys());
  }

  // Works on its own copy, so the caller's map stays as it was. An entry already under this key is
  // replaced. Manager::commonExtraInfo() passes through here too, so inserting its result also
  // gives the version to a record whose template has none.
  static QVariantMap versioned(QVariantMap values) {
    values["vpmVersion"] = "2.0";
    return values;
  }
};
