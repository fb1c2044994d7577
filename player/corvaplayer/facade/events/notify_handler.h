#pragma once

#include <vector>

#include "media/player_types/player_notify.h"
#include "media/rezav/base/active_object.h"
#include "player/corvaplayer/facade/events/player_event.h"

class CorvaPlayer;

// A facade's notify thread: takes reports from any thread without waiting, and hands them to the
// facade's dispatch one at a time. Delete dispatches what is queued first.
class NotifyHandlerActive final : public CActiveObject, public IPlayerNotify {
 public:
  explicit NotifyHandlerActive(CorvaPlayer* player)
      : CActiveObject("NotifyHdlerAct"), mpPlayer(player) {}
  int32_t Construct();
  void Delete() override;

  void notify(int32_t id, int32_t msg, int32_t ext1, int32_t ext2, Parcel* parcel) override;
  // Writes no line that the application sees, so the log's sink may call it.
  void notifyEvent(PlayerEvent event);
  // For lines of the log, of which there are hundreds a second. They wait a moment for others or
  // for the next event, since waking the thread costs more than they do.
  void notifyLine(PlayerEvent line);

 private:
  void OnRun() override;
  void ProcessMsg(const SCmd& cmd);
  void HandOnLines();

  CorvaPlayer* const mpPlayer;
  CMutex mLineLock;
  std::vector<PlayerEvent> mLines;
};
