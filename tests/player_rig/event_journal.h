/*
 * Turns the callbacks of a player into short text entries that a test can compare or wait for.
 * Each callback goes through note, which appends the entry and then tells onEvent, if one is set.
 * Playing times go to a list of their own, as they would swamp the events. The numbers in an entry
 * are the raw codes from the callback.
 */
#pragma once

#include <QObject>
#include <QStringList>

#include <functional>

#include "player/playercore/contracts/core_player_delegate.h"

namespace support {

// Writes down the turning points of a facade's plays, such as "start 2" or "stop 100".
class EventJournal : public QObject, public MXCorePlayerDelegate {
 public:
  QStringList events;
  QList<double> positions;
  std::function<void(const QString& entry)> onEvent;

  // Those that begin with one of the words, joined by ", ".
  std::string only(const QStringList& words) const {
    QStringList chosen;
    for (const QString& entry : events) {
      // Compares the first word alone, so "start" picks "start 2" but not "adStop 1". Asking for
      // "start" and "stop" may give "start 2, stop 100", in the order of the events and not of the
      // words.
      if (words.contains(entry.section(' ', 0, 0))) chosen << entry;
    }
    return chosen.join(", ").toStdString();
  }

 private:
  using Core = MXCorePlayer*;

  void note(QString entry, std::initializer_list<uint64_t> numbers = {}) {
    for (const uint64_t number : numbers) entry += ' ' + QString::number(number);
    // Stored before onEvent runs, so that the callback finds its own entry in events already.
    // Quality 3 with type 1 becomes "will 3 1".
    events << entry;
    if (onEvent) onEvent(entry);
  }

  void corePlayerPrepareDone(Core) override { note("prepared"); }
  void corePlayerSeekDone(Core) override { note("sought"); }
  void corePlayerBeginLoading(Core, uint64_t type) override { note("loading", {type}); }
  void corePlayerEndLoading(Core) override { note("loaded"); }
  void corePlayerStartPlayVideoWithType(Core, uint64_t type, int64_t) override {
    note("start", {type});
  }
  void corePlayerFinishPlayVideoWithType(Core, uint64_t type, int64_t) override {
    note("finish", {type});
  }
  void corePlayerStopWithErrorCode(Core, uint64_t code, const QVariantList&) override {
    note("stop", {code});
  }
  void corePlayerStopAdWithType(Core, uint64_t type, int64_t, uint64_t,
                                const QVariantList&) override {
    note("adStop", {type});
  }
  void corePlayerWillSwitchToQuality(Core, uint64_t quality, uint64_t type) override {
    note("will", {quality, type});
  }
  void corePlayerDidSwitchToQuality(Core, uint64_t quality, uint64_t type) override {
    note("did", {quality, type});
  }
  void corePlayerFailSwitchToQuality(Core, uint64_t quality, uint64_t type) override {
    note("failed", {quality, type});
  }
  // The flag is written as a number: "cast 1" for success, "cast 0" for failure.
  void corePlayerAirPlayPlaySuccess(Core, bool success) override { note("cast", {success}); }
  void corePlayerUpdateVideoCurrentTime(Core, double time, double) override { positions << time; }
};

}  // namespace support
