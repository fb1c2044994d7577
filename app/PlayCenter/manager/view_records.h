#pragma once

#include <QVariant>

class MXEnginePlayer;
class PlayerModel;

// What the records of a play's start and end are made of.
struct ViewedPlay {
  const QVariantMap& request;  // at the end with "duration", in seconds
  const MXEnginePlayer& engine;
  const PlayerModel& model;
  int playCodes;
  bool isRetry;
  bool fullScreen;
};

// Both hand their record to the analytics. `LUCSessionID` marks a chain of plays that began with
// one choice of the viewer: such a choice renews it, and the plays that follow by themselves carry
// it.
QVariantMap creatVVStartLogParam(const ViewedPlay& play, QString& LUCSessionID);
QVariantMap creatVVEndLogParam(const ViewedPlay& play, const QString& LUCSessionID);
